#pragma once

#include <cstdio>
#include <memory>

#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class Message;

/// How the messages of one type are created and destroyed.
struct MessageAllocator {
    using Creator = Message* (*)(const UID& type);
    using Deleter = void (*)(Message* message);

    template <class T>
    static constexpr MessageAllocator Of()
    {
        return {[](const UID&) -> Message* { return new T; },
                [](Message* message) { delete static_cast<T*>(message); }};
    }

    Creator creator = nullptr;
    Deleter deleter = nullptr;
};

/// Creates messages by type ID and counts those that are alive. The library's own types are always
/// registered.
///
/// Thread-safe, and usable from static initialisers.
class MessageFactory {
public:
    /// Returns an empty message. Throws if the type is not registered.
    static std::shared_ptr<Message> CreateMessage(const UID& type);

    /// Registers a program's own message classes.
    template <class... Messages>
    static void Register()
    {
        (SetAllocator(Messages::TYPE(), MessageAllocator::Of<Messages>().creator,
                      MessageAllocator::Of<Messages>().deleter),
         ...);
    }

    /// Returns the type's previous allocator, which is null for a new type. Throws while messages
    /// of the type are alive.
    static MessageAllocator SetAllocator(const UID& type, MessageAllocator::Creator creator,
                                         MessageAllocator::Deleter deleter);

    static vector<UID> RegisteredTypes();
    /// Part of every statistics report.
    static void ReportStatistics(FILE* out);
};

template <class T>
std::shared_ptr<T> CreateMessage()
{
    return std::static_pointer_cast<T>(MessageFactory::CreateMessage(T::TYPE()));
}

}
