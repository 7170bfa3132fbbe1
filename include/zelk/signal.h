#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>

#include <zelk/lazy.h>
#include <zelk/lock.h>
#include <zelk/types.h>

namespace zelk {

/// Locking policies for signals and their receivers.
namespace ThreadPolicy {

/// No locking. Not thread-safe.
class SingleThreaded {
public:
    void Lock() const {}
    void Unlock() const {}
};

/// One mutex per object. Thread-safe.
class LocalThreaded {
public:
    LocalThreaded() = default;
    LocalThreaded(const LocalThreaded&) {}
    LocalThreaded& operator=(const LocalThreaded&) { return *this; }

    void Lock() const { m_Mutex.Enter(); }
    void Unlock() const { m_Mutex.Leave(); }

private:
    mutable CommonMutex<> m_Mutex;
};

/// One mutex for all objects with this policy. Thread-safe.
class GlobalThreaded {
public:
    void Lock() const { GetMutex().Enter(); }
    void Unlock() const { GetMutex().Leave(); }

private:
    static CommonMutex<>& GetMutex();
};

}

template <class Policy, class... Args>
class Signal;

/// Base class for objects whose member functions are connected to signals. A copy is connected to
/// the same signals as the original.
///
/// Thread-safe unless the policy is SingleThreaded. The destructor disconnects, but only after the
/// derived class has been destroyed, so a receiver that other threads may call must call
/// DisconnectAll at the start of its own destructor.
template <class Policy>
class HasSlots {
public:
    HasSlots() = default;
    HasSlots(const HasSlots& other) { CopyConnections(other); }
    HasSlots& operator=(const HasSlots& other)
    {
        if (this != &other) {
            DisconnectAll();
            CopyConnections(other);
        }
        return *this;
    }
    virtual ~HasSlots() { DisconnectAll(); }

    /// Waits for calls in progress on other threads. Afterwards no signal calls this object.
    void DisconnectAll()
    {
        while (const std::shared_ptr<Sender> sender = AnySender())
            sender->Drop(this);
    }

private:
    template <class P, class... Args>
    friend class Signal;

    /// The state that a signal shares with its receivers, so that either can be destroyed first.
    ///
    /// Lock order: sender, then receiver. A receiver therefore copies its list of senders and
    /// releases its own lock before it calls them.
    class Sender {
    public:
        virtual ~Sender() = default;
        /// Removes all connections to the receiver, and this sender from the receiver's list.
        virtual void Drop(HasSlots* receiver) = 0;
        /// Gives `copy` the connections of `source`.
        virtual void Duplicate(const HasSlots* source, HasSlots* copy) = 0;
    };

    struct Guard {
        explicit Guard(const Policy& policy) : m_Policy(policy) { m_Policy.Lock(); }
        ~Guard() { m_Policy.Unlock(); }
        Guard(const Guard&) = delete;
        Guard& operator=(const Guard&) = delete;

        const Policy& m_Policy;
    };

    std::shared_ptr<Sender> AnySender() const
    {
        Guard guard(m_Policy);
        return m_Senders.empty() ? nullptr : m_Senders.back();
    }

    vector<std::shared_ptr<Sender>> Senders() const
    {
        Guard guard(m_Policy);
        return m_Senders;
    }

    void CopyConnections(const HasSlots& other)
    {
        for (const std::shared_ptr<Sender>& sender : other.Senders())
            sender->Duplicate(&other, this);
    }

    /// Each sender is listed once, however many connections it has to this receiver.
    void AddSender(const std::shared_ptr<Sender>& sender)
    {
        Guard guard(m_Policy);
        if (std::find(m_Senders.begin(), m_Senders.end(), sender) == m_Senders.end())
            m_Senders.push_back(sender);
    }

    void RemoveSender(const Sender* sender)
    {
        Guard guard(m_Policy);
        std::erase_if(m_Senders, [&](const auto& held) { return held.get() == sender; });
    }

    Policy m_Policy;
    vector<std::shared_ptr<Sender>> m_Senders;
};

/// Calls member functions of its receivers in the order they were connected.
///
/// A receiver may connect and disconnect while it is being called; new connections take effect with
/// the next Emit. An exception from a receiver propagates out of Emit.
///
/// Thread-safe unless the policy is SingleThreaded. Emit holds the signal's lock while the
/// receivers run, so a connection is never called after Disconnect has removed it.
template <class Policy, class... Args>
class Signal {
public:
    using Receiver = HasSlots<Policy>;
    using Callback = std::function<void(Receiver*, Args&...)>;

    Signal() = default;
    /// The copy calls the same receivers.
    Signal(const Signal& other) : Signal()
    {
        if (const Owner* source = other.m_Owner.IfCreated())
            m_Owner->core->CopyFrom(*source->core);
    }
    Signal& operator=(const Signal&) = delete;

    /// A receiver that is connected twice is called twice.
    template <class R, class Base>
    void Connect(R* receiver, void (Base::*method)(Args...))
    {
        Connect(receiver, Callback([method](Receiver* to, Args&... args) {
                    (static_cast<R*>(to)->*method)(args...);
                }));
    }

    /// Connects any function for the lifetime of `receiver`, which is its first argument.
    void Connect(Receiver* receiver, Callback callback)
    {
        if (receiver)
            m_Owner->core->Add({receiver, std::move(callback)});
    }

    /// Removes the receiver's oldest connection.
    void Disconnect(Receiver* receiver)
    {
        if (receiver)
            m_Owner->core->DropFirst(receiver);
    }

    void Emit(Args... args) const
    {
        const Owner* owner = m_Owner.IfCreated();
        if (!owner)
            return;

        // A receiver may destroy this signal.
        const std::shared_ptr<Core> core = owner->core;
        core->Emit(args...);
    }

    bool Empty() const { return !m_Owner.IfCreated() || m_Owner->core->Empty(); }

private:
    using Guard = typename Receiver::Guard;

    struct Connection {
        Receiver* receiver; // null once disconnected
        Callback call;
    };

    class Core final : public Receiver::Sender, public std::enable_shared_from_this<Core> {
    public:
        void Add(const Connection& connection)
        {
            Guard guard(m_Policy);
            connection.receiver->AddSender(this->shared_from_this());
            m_Connections.push_back(connection);
        }

        void Duplicate(const Receiver* source, Receiver* copy) override
        {
            ForEach([&](const Connection& connection) {
                if (connection.receiver == source)
                    Add({copy, connection.call});
            });
        }

        void CopyFrom(Core& other)
        {
            // The copy's lock comes first, as it does when a receiver of the copy uses the original.
            Guard guard(m_Policy);
            other.ForEach([this](const Connection& connection) { Add(connection); });
        }

        void DropFirst(Receiver* receiver)
        {
            Guard guard(m_Policy);
            if (Connection* first = FindFirst(receiver))
                first->receiver = nullptr;
            if (!FindFirst(receiver))
                receiver->RemoveSender(this);
            EraseDisconnected();
        }

        void Drop(Receiver* receiver) override
        {
            Guard guard(m_Policy);
            while (Connection* first = FindFirst(receiver))
                first->receiver = nullptr;
            // Must be the last use of the receiver, whose destructor can finish after this.
            receiver->RemoveSender(this);
            EraseDisconnected();
        }

        void DropAll()
        {
            ForEach([this](const Connection& connection) { Drop(connection.receiver); });
        }

        void Emit(Args&... args)
        {
            ForEach([&](const Connection& connection) {
                connection.call(connection.receiver, args...);
            });
        }

        bool Empty() const
        {
            Guard guard(m_Policy);
            return std::none_of(m_Connections.begin(), m_Connections.end(),
                                [](const Connection& connection) { return connection.receiver; });
        }

    private:
        /// Calls `visit` for each current connection, with the lock held. The visitor may connect
        /// and disconnect; disconnected entries are erased when the last iteration ends.
        template <class Visitor>
        void ForEach(Visitor visit)
        {
            Guard guard(m_Policy);
            const IterationScope scope(*this);
            auto connection = m_Connections.begin();
            for (size_t left = m_Connections.size(); left > 0; --left, ++connection) {
                if (connection->receiver)
                    visit(*connection);
            }
        }

        struct IterationScope {
            explicit IterationScope(Core& core) : m_Core(core) { ++m_Core.m_Iterations; }
            ~IterationScope()
            {
                --m_Core.m_Iterations;
                m_Core.EraseDisconnected();
            }

            Core& m_Core;
        };

        Connection* FindFirst(const Receiver* receiver)
        {
            for (Connection& connection : m_Connections) {
                if (connection.receiver == receiver)
                    return &connection;
            }
            return nullptr;
        }

        void EraseDisconnected()
        {
            if (m_Iterations == 0)
                m_Connections.remove_if([](const Connection& held) { return !held.receiver; });
        }

        Policy m_Policy;
        list<Connection> m_Connections;
        int m_Iterations = 0;
    };

    struct Owner {
        ~Owner() { core->DropAll(); }

        const std::shared_ptr<Core> core = std::make_shared<Core>();
    };

    Lazy<Owner> m_Owner; // many signals are never connected
};

template <class Policy = ThreadPolicy::LocalThreaded>
using Signal0 = Signal<Policy>;
template <class A, class Policy = ThreadPolicy::LocalThreaded>
using Signal1 = Signal<Policy, A>;
template <class A, class B, class Policy = ThreadPolicy::LocalThreaded>
using Signal2 = Signal<Policy, A, B>;

}
