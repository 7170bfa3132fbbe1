#pragma once

#include <gmock/gmock.h>

#include <plonix/clientmessages.h>
#include <plonix/failures.h>
#include <plonix/frame.h>
#include <plonix/plonixapp.h>
#include <plonix/sequencedistributor.h>
#include <plonixlib/testjobs.h>
#include <support/application.h>
#include <support/print.h>
#include <support/sandbox.h>

#include "farmqueries.h"
#include "installhandlers.h"

/// A master's farm without a network or a main loop.
namespace test {

using plonix::Message; // GoogleTest has one too

/// Returns the message as a peer would receive it.
inline std::shared_ptr<Message> OverTheWire(Message& message)
{
    std::string frame(FrameSize(message), '\0');
    WriteFrame(message, frame.data());
    return ReadFrameBody(ReadFrameHeader(frame), frame);
}

/// Keeps what the master sends, for each client. Thread-safe.
class RecordingHost : public Host {
public:
    using Messages = vector<std::shared_ptr<Message>>;

    /// Makes a client known to the host, without any message to the master.
    Client AddClient(const String& name, int type = k_OrdinaryClient, const UID& id = UID(true))
    {
        const Client client = CreateMessage<ClientConnectMsg>();
        client->m_ID = id;
        client->m_Name = name;
        client->m_ClientType = type;
        m_Clients.Lock()->insert_or_assign(id, client);
        return client;
    }

    void RemoveClient(const Client& client) { m_Clients.Lock()->erase(client->ID()); }

    /// Removes and returns all that was sent to the client; with null, to the primary.
    Messages Take(const Client& client)
    {
        const auto sent = m_Sent.Lock();
        return std::exchange((*sent)[client ? client->ID() : UID::Null], {});
    }

    /// The same, but returns only the messages of one type.
    template <class Msg>
    vector<std::shared_ptr<Msg>> Take(const Client& client)
    {
        vector<std::shared_ptr<Msg>> matching;
        for (const auto& message : Take(client)) {
            if (message->Type() == Msg::TYPE())
                matching.push_back(Msg::From(message));
        }
        return matching;
    }

    Client FindClient(const UID& id) const override
    {
        const Client client = m_Clients.With([&](const auto& clients) {
            const auto found = clients.find(id);
            return found == clients.end() ? nullptr : found->second;
        });
        afterFind();
        return client;
    }

    bool IsClientAlive(const UID& id) const override { return clientsAlive && FindClient(id); }

    void SendTo(const Client& client, const std::shared_ptr<Message>& message) override
    {
        if (client)
            Record(client->ID(), *message);
    }

    void SendToAll(const std::shared_ptr<Message>& message, Audience audience) override
    {
        for (const auto& [id, client] : m_Clients.Copy()) {
            if (audience == Audience::Everyone || client->ClientType() != k_EngineClient)
                Record(id, *message);
        }
    }

    void SendToPrimary(const std::shared_ptr<Message>& message) override
    {
        Record(UID::Null, *message);
    }

    bool IsRunning() const override { return !stopRequested && !stopAfterLastClientRequested; }
    void RequestStop() override { stopRequested = true; }
    void RequestStopAfterLastClient() override { stopAfterLastClientRequested = true; }
    void RequestResignation() override { resignationRequested = true; }

    /// Runs before FindClient returns. Only tests with one thread may set it.
    std::function<void()> afterFind = [] {};
    std::atomic<bool> clientsAlive = true;
    std::atomic<bool> stopRequested = false;
    std::atomic<bool> stopAfterLastClientRequested = false;
    std::atomic<bool> resignationRequested = false;

private:
    void Record(const UID& client, Message& message)
    {
        std::shared_ptr<Message> received = OverTheWire(message);
        const auto sent = m_Sent.Lock();
        (*sent)[client].push_back(std::move(received));
    }

    Guarded<map<UID, Client>> m_Clients;
    Guarded<map<UID, Messages>> m_Sent;
};

/// A primary with an empty database and default options.
class TestFarm : public FarmQueries<AppQueries> {
public:
    TestFarm()
    {
        PlonixApp::GetOptions().ClearAll();
        directory.MakeDir();
        Failures::SetDatabase(directory);
        Start();
    }

    ~TestFarm() override { Stop(); }

    Farm& operator*() const { return *m_Farm; }
    Farm* operator->() const { return m_Farm.get(); }

    void Start(Role role = Role::Dispatching)
    {
        m_Farm = std::make_unique<Farm>(host, Database(directory, Database::Persistence::On));
        InstallHandlers(*m_Farm);
        m_Farm->role = role;
        if (role != Role::Mirror)
            m_Farm->LoadData();
    }

    void Stop()
    {
        if (m_Farm)
            m_Farm->ClearData();
        m_Farm.reset();
    }

    void Restart(Role role = Role::Dispatching)
    {
        Stop();
        Start(role);
    }

    /// Handles a message on this thread. A null client stands for the primary.
    void Receive(const Client& client, const std::shared_ptr<Message>& message) const
    {
        m_Farm->handlers.Dispatch(OverTheWire(*message), client);
    }

    const Path directory = Path(Folder()) / UID(true).ToString();
    RecordingHost host;

private:
    Registration m_Registration{*this};
};

/// Returns a job that hands out the frames of `range` one by one, in ascending order.
inline std::shared_ptr<Job> NewSequenceJob(const String& range, OptionMap values = {})
{
    static const UID type = [] {
        const auto product = NewProduct<JobWith<SequenceDistributor>>("Sequence");
        SequenceDistributor::FillProduct(*product);
        JobFactory::InstallProduct(product);
        return product->GetType();
    }();
    values.insert({{p_Name, "Job"}, {p_Range, range}, {p_DistributeMode, "1"}});
    return NewJob(type, values);
}

}
