#include <plonix/messagefactory.h>

#include <atomic>
#include <utility>

#include <plonix/errors.h>
#include <plonix/message.h>
#include <zelk/calltrace.h>
#include <zelk/exception.h>
#include <zelk/format.h>
#include <zelk/guarded.h>

#include "base/startup.h"
#include "messages/catalogue.h"

namespace plonix {
namespace {

struct RegisteredType {
    MessageAllocator allocator; // changes only while `inUse` is 0
    mutable std::atomic<unsigned> inUse = 0;
};

/// Never destroyed, and no type is ever removed, so a message can be released at any time and
/// without a lock.
struct MessageRegistry {
    MessageRegistry()
    {
        auto held = types.Lock();
        for (const CatalogueEntry& entry : MessageCatalogue())
            (*held)[entry.type].allocator = entry.allocator;
    }

    static MessageRegistry& Get()
    {
        static MessageRegistry& registry = *new MessageRegistry;
        return registry;
    }

    /// Counts one more message of the type. Returns null if the type is not registered.
    const RegisteredType* Acquire(const UID& type)
    {
        const auto held = types.Read();
        const auto found = held->find(type);
        if (found == held->end())
            return nullptr;
        ++found->second.inUse;
        return &found->second;
    }

    SharedGuarded<map<UID, RegisteredType>> types;
    std::atomic<unsigned> created = 0;
};

struct MessageDeleter {
    void operator()(Message* message) const noexcept
    {
        type->allocator.deleter(message);
        --type->inUse;
    }

    const RegisteredType* type;
};

Message* Construct(const RegisteredType& registered, const UID& type)
{
    try {
        return registered.allocator.creator(type);
    } catch (...) {
        --registered.inUse;
        throw;
    }
}

}

std::shared_ptr<Message> MessageFactory::CreateMessage(const UID& type)
{
    _CallEntry here;

    MessageRegistry& registry = MessageRegistry::Get();
    const RegisteredType* registered = registry.Acquire(type);
    if (!registered)
        Exception::Throw("MessageFactory", "Allocate", FarmErr::UnknownMessageType,
                         "MessageFactory could not find an allocator for type {" + type.ToString()
                             + "}");

    std::shared_ptr<Message> message(Construct(*registered, type), MessageDeleter{registered});
    ++registry.created;
    return message;
}

MessageAllocator MessageFactory::SetAllocator(const UID& type, MessageAllocator::Creator creator,
                                              MessageAllocator::Deleter deleter)
{
    unsigned inUse = 0;
    {
        auto types = MessageRegistry::Get().types.Lock();
        RegisteredType& registered = (*types)[type];
        inUse = registered.inUse;
        if (inUse == 0)
            return std::exchange(registered.allocator, {creator, deleter});
    }
    Exception::Throw("MessageFactory", "SetAllocator", Err::AlreadyExists,
                     SFormat("MessageFactory current allocator for type {%s} currently in use with "
                             "%u outstanding",
                             type.ToString().c_str(), inUse));
}

vector<UID> MessageFactory::RegisteredTypes()
{
    const auto types = MessageRegistry::Get().types.Read();
    vector<UID> ids;
    for (const auto& [id, registered] : *types)
        ids.push_back(id);
    return ids;
}

void MessageFactory::ReportStatistics(FILE* out)
{
    MessageRegistry& registry = MessageRegistry::Get();
    const unsigned outstanding = registry.types.With([](const auto& types) {
        unsigned sum = 0;
        for (const auto& [id, registered] : types)
            sum += registered.inUse;
        return sum;
    });
    _DoFTrace(out, "MessageFactory has %u outstanding of %u total messages allocated:\n\n",
              outstanding, registry.created.load());
}

void ReportMessages(FILE* out)
{
    MessageFactory::ReportStatistics(out);
}

}
