#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string_view>

#include <plonix/handlerlist.h>
#include <plonix/messagefactory.h>
#include <plonix/typeid.h>

namespace zelk {
class DynamicBuffer;
class InStream;
class OutStream;
}

namespace plonix {

class Wire;

/// The base of everything that programs and the master send each other.
///
/// Create a message with `CreateMessage<T>()` or `T::Create(...)` and fill it on one thread. From
/// then on it is read-only and can be shared: it is packed once, however many peers receive it, and
/// later changes do not reach the wire.
class Message : public std::enable_shared_from_this<Message> {
public:
    /// The handlers that are called for messages of every type.
    static inline constinit HandlerList<const std::shared_ptr<Message>> signal_GlobalHandlers;

    Message();
    virtual ~Message();

    virtual const UID& Type() const = 0;
    virtual const char* TypeName() const = 0;
    /// The version word that is sent with the body.
    virtual unsigned Version() const;

    const UID& MessageID() const { return m_MessageID; }
    void SetMessageID(const UID& id) { m_MessageID = id; }

    /// The job or engine that the message is about, or null. Packing calls ExtractSyncID to set it.
    const UID& SyncID() const { return m_SyncID; }
    void SetSyncID(const UID& id) { m_SyncID = id; }
    virtual void ExtractSyncID() {}

    /// A description for logs, with secrets masked. By default the type name.
    virtual String DisplayAsString() const;
    /// The description in a "pre" element, not escaped.
    String DisplayAsHTML() const;
    /// Names this one message, by its type and its ID.
    String GetName() const;

    /// Calls the handlers connected to the class's `s_Signal`. Returns false if there are none.
    virtual bool CallHandlers() = 0;
    /// The same for `signal_GlobalHandlers`.
    bool CallGlobalHandlers() const;

    /// Writes the body.
    virtual void Pack(OutStream& out) const;
    /// Reads the body that a sender of `version` wrote. Throws if it is malformed.
    virtual void Unpack(InStream& in, unsigned version);

    /// Returns the header and the body, which stay valid as long as the message. Only the first
    /// successful call packs; an exception from Pack leaves the message unpacked. Thread-safe.
    std::string_view DoPack();
    bool IsPacked() const;

    /// The size in bytes: of the packed form, or of the frame that the message arrived in.
    int64 Position() const { return m_Size; }
    void SetPosition(uint64 size) { m_Size = static_cast<unsigned>(size); }

protected:
    /// Passes the fields of the body to `wire`, in wire order. Serves both Pack and Unpack, and
    /// must change nothing while the wire is writing.
    virtual void Fields(Wire&) {}

private:
    UID m_MessageID;
    UID m_SyncID;
    std::atomic<unsigned> m_Size = 0;

    mutable std::mutex m_PackLock; // held while Pack reads the job or product that is carried
    std::unique_ptr<DynamicBuffer> m_Packed;
};

/// Gives the message class `Self` its type ID, its name and its own handlers:
///
///     class RenamePoolMsg : public MessageType<RenamePoolMsg, "4098f5da-...", IDMessage> {
///     public:
///         String m_Name;
///
///     protected:
///         void Fields(Wire& wire) override { wire(m_ID, m_Name); }
///     };
///
/// The type ID identifies the class on the wire and never changes. A program registers its own
/// classes with MessageFactory::Register.
template <class Self, TypeID id, class Base = Message>
class MessageType : public Base {
public:
    /// The handlers of exactly this class. They take a `const std::shared_ptr<Self>&`.
    static inline constinit HandlerList<const std::shared_ptr<Self>> s_Signal;

    static constexpr const UID& TYPE() { return k_Type; }
    static constexpr const char* TYPE_NAME() { return ClassName<Self>(); }

    /// Creates a message and passes the arguments, if there are any, to its `Fill`.
    template <class... Arguments>
    static std::shared_ptr<Self> Create(Arguments&&... arguments)
    {
        std::shared_ptr<Self> message = CreateMessage<Self>();
        if constexpr (sizeof...(arguments) > 0)
            message->Fill(std::forward<Arguments>(arguments)...);
        return message;
    }

    /// An unchecked cast: the caller must know the type.
    static std::shared_ptr<Self> From(const std::shared_ptr<Message>& message)
    {
        return std::static_pointer_cast<Self>(message);
    }

    const UID& Type() const override { return TYPE(); }
    const char* TypeName() const override { return TYPE_NAME(); }

    bool CallHandlers() override
    {
        if (s_Signal.Empty())
            return false;
        s_Signal.Emit(From(this->shared_from_this()));
        return true;
    }

private:
    static constexpr UID k_Type{id.bytes};
};

/// The base of the messages whose whole body is one ID.
class IDMessage : public Message {
public:
    void Fill(const UID& id) { m_ID = id; }

    UID m_ID;

protected:
    void Fields(Wire& wire) override;
};

}
