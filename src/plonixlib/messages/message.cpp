#include <plonix/message.h>

#include <plonix/appqueries.h>
#include <plonix/wire.h>
#include <zelk/application.h>
#include <zelk/buffer.h>
#include <zelk/calltrace.h>

#include "messages/clientidentity.h"

namespace plonix {
namespace {

constexpr int k_InitialPackedSize = 128;

void PackHeader(const Message& message, OutStream& out)
{
    OutStream::Marker block(out, /*revision=*/0);
    out.Put(AppQueries::Current().IsTheMaster() ? UID::Null : OwnClientID());
    out.Put(message.Type());
    out.Put(message.MessageID());
    out.Put(message.SyncID());
    block.Reset();
    out.Put(message.Version());
}

}

Message::Message() : m_MessageID(/*generate=*/true) {}

Message::~Message() = default;

unsigned Message::Version() const
{
    return k_PlonixVersion;
}

String Message::DisplayAsString() const
{
    return TypeName();
}

String Message::DisplayAsHTML() const
{
    return "<pre>" + DisplayAsString() + "</pre>";
}

String Message::GetName() const
{
    return String(TypeName()) + " {" + m_MessageID.ToString() + "} buffer";
}

bool Message::CallGlobalHandlers() const
{
    if (signal_GlobalHandlers.Empty())
        return false;
    signal_GlobalHandlers.Emit(std::const_pointer_cast<Message>(shared_from_this()));
    return true;
}

void Message::Pack(OutStream& out) const
{
    Wire wire(out, Version());
    const_cast<Message*>(this)->Fields(wire); // a wire that writes changes no field
}

void Message::Unpack(InStream& in, unsigned version)
{
    Wire wire(in, version);
    Fields(wire);
}

std::string_view Message::DoPack()
{
    _CallEntry here;

    const std::lock_guard lock(m_PackLock);
    if (!m_Packed) {
        ExtractSyncID();

        auto packed = std::make_unique<DynamicBuffer>(k_InitialPackedSize);
        DynamicBufferStream out(packed.get());
        PackHeader(*this, out);
        Pack(out);
        out.Close();

        SetPosition(packed->Position());
        m_Packed = std::move(packed);
    }
    return {reinterpret_cast<const char*>(m_Packed->Address()),
            static_cast<size_t>(m_Packed->Position())};
}

bool Message::IsPacked() const
{
    const std::lock_guard lock(m_PackLock);
    return m_Packed != nullptr;
}

void IDMessage::Fields(Wire& wire)
{
    wire(m_ID);
}

}
