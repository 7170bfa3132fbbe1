#include "messenger/master/clienthub.h"

#include <plonix/appevents.h>
#include <plonix/clientmessages.h>
#include <plonix/communicationoptions.h>
#include <zelk/application.h>
#include <zelk/platform.h>

#include "messages/clientidentity.h"
#include "messenger/transport/settings.h"

namespace plonix {

void ClientHub::Open(const ConnectionSettings& settings)
{
    m_ReceivedLogs.Enable(settings.logMessages);
    m_SentLogs.Enable(settings.logMessages);
    m_DeferSends = settings.deferSends;
    m_Admitting = true;
}

void ClientHub::Admit(const Client& client, TimePoint received)
{
    _CallEntry here;

    const Duration attempt =
        CommunicationTime(o_ClientConnectTimeout, o_ClientConnectTimeoutDefault);
    if (m_Table.IsDuplicate(*client, received, attempt)) {
        LogDebug("Duplicate insert for: " + client->LogName());
        return;
    }
    if (const LinkPtr old = m_Table.Find(client->ID())) {
        WarnOfSharedID(*client, *old->Client());
        Remove(*old->Client());
        LogDebug("Closed old client, restarting client insert: " + client->LogName());
    }

    auto socket = std::make_unique<SendSocket>(client->m_ListenAddress, GenerateKeyPair(),
                                               client->m_PublicKey);
    const TimePoint now = SteadyClock::now();
    const auto link = std::make_shared<ClientLink>(client, std::move(socket));
    m_Table.Insert(link, now);
    // Checked after the insertion, so that a concurrent stop cannot miss the new record.
    if (!m_Admitting) {
        // A client to which nobody connects would report a problem of the network.
        if (link->PushLast(CreateMessage<KeepAliveMsg>()))
            Flush(*link);
        return Remove(*client, now + std::chrono::seconds(1));
    }

    ++m_Admitted;
    const size_t count = m_Table.Count();
    Deliver(client, client);
    link->welcomed = true;
    LogInfo("Client " + client->LogName() + " connected: " + FormatTimePoint(now)
            + SFormat(" ... %zu connected", count));
}

void ClientHub::WarnOfSharedID(const ClientConnectMsg& client, const ClientConnectMsg& replaced)
{
    // A program that was restarted, perhaps under another name, is the younger one. If the older one
    // returns, both are running.
    const bool isOlder = client.m_Started.GetOriginalTime() < replaced.m_Started.GetOriginalTime();
    if (!isOlder || client.m_Host == replaced.m_Host)
        return;

    const String warning = "Two machines have the same ID {" + client.ID().ToString()
        + "}, and disconnect each other: " + client.m_Host + " and " + replaced.m_Host
        + ". If one is a copy of the other, delete its file /var/lib/Kestvale/MachineID and "
          "restart its worker";
    if (m_SharedIDWarnings.Lock()->insert(warning).second)
        LogWarning(warning);
}

void ClientHub::Remove(const ClientConnectMsg& client, TimePoint lingerUntil)
{
    if (const LinkPtr link = m_Table.Erase(client)) {
        Close(*link, lingerUntil);
        LogDebug("Removed Client: " + client.LogName());
    }
}

void ClientHub::KeepOnlyMirrors()
{
    m_Admitting = false;
    for (const LinkPtr& link : m_Table.GetAll()) {
        if (link->Client()->ClientType() != k_MasterClient)
            Remove(*link->Client());
    }
}

void ClientHub::Dismiss(TimePoint deadline)
{
    _CallEntry here;

    m_Admitting = false;
    const MessagePtr goodbye = CreateMessage<ClientDisconnectMsg>();
    // A handler that is still running tells the mirrors first, and then answers its client. In this
    // order no client gets an answer that the mirrors do not know about.
    vector<LinkPtr> links = m_Table.GetAll();
    std::ranges::stable_partition(
        links, [](const LinkPtr& link) { return link->Client()->ClientType() != k_MasterClient; });
    for (const LinkPtr& link : links) {
        if (link->PushLast(goodbye))
            FlushOrAddToBacklog(link);
    }
    for (auto retry = RetryBacklog(); retry && *retry < deadline; retry = RetryBacklog())
        Platform::Sleep(*retry - SteadyClock::now());
}

void ClientHub::CloseAll(TimePoint lingerUntil)
{
    LogDebug("Clearing all client data");
    for (const LinkPtr& link : m_Table.TakeAll())
        Close(*link, lingerUntil);
    m_Backlog.Exchange({});
}

void ClientHub::Close(ClientLink& link, TimePoint lingerUntil)
{
    const Client& client = link.Client();
    LogDebug("Closing client: " + client->LogName());
    link.Close(lingerUntil);
    m_ReceivedLogs.Remove(*client);
    m_SentLogs.Remove(*client);
    MasterMessenger::ClientClosed().Emit(client);
}

LinkPtr ClientHub::LocalLink()
{
    const UID id = OwnClientID();
    if (LinkPtr link = m_Table.Find(id))
        return link;

    const auto client = std::make_shared<ClientConnectMsg>();
    client->m_ID = id;
    client->m_ClientType = k_MasterClient;
    client->m_Name = "Local Master";
    client->m_Host = Application::GetMachineName();
    client->m_User = Platform::GetCurrentUserName();

    LinkPtr link = m_Table.Insert(std::make_shared<ClientLink>(client), SteadyClock::now());
    if (link->Client() == client)
        LogInfo("Created 'Local Master' pseudoclient with ID " + id.ToString());
    return link;
}

void ClientHub::Deliver(const Client& from, const MessagePtr& message)
{
    _CallEntry here;

    m_ReceivedLogs.Write(*from, *message);
    if (WouldLog(LogLevel::Debug))
        LogDebug("TO READ: " + GetMessageString(*message) + " from: " + from->LogName());

    MessageReceivedEvt event;
    event.client = from;
    event.message = message;
    event.Trigger();
}

void ClientHub::EchoKeepAlive(const LinkPtr& from, const MessagePtr& message)
{
    const ClientConnectMsg& client = *from->Client();
    m_ReceivedLogs.Write(client, *message);
    if (WouldLog(LogLevel::Debug))
        LogDebug("ALIVE! " + client.LogName() + " contact: " + Time::CurrentTime().Format());
    if (from->Push(message))
        FlushOrAddToBacklog(from);
}

bool ClientHub::Send(const LinkPtr& link, const MessagePtr& message)
{
    if (!link->Push(message))
        return false;

    // Work for an engine must not wait behind the tasks of a busy master.
    const bool urgent =
        link->Client()->ClientType() == k_EngineClient || message->Type() == KeepAliveMsg::TYPE();
    if (urgent || !m_DeferSends) {
        FlushOrAddToBacklog(link);
    } else if (!link->sendScheduled.exchange(true)) {
        const auto send = [this, link] {
            link->sendScheduled = false;
            FlushOrAddToBacklog(link);
        };
        ThreadPool::Enqueue(send, "SendCallback");
    }
    return true;
}

std::optional<TimePoint> ClientHub::Flush(ClientLink& link)
{
    while (const MessagePtr sent = link.SendNext())
        m_SentLogs.Write(*link.Client(), *sent);
    return link.NextRetry(SteadyClock::now());
}

void ClientHub::FlushOrAddToBacklog(const LinkPtr& link)
{
    if (Flush(*link) && m_Backlog.Lock()->insert(link).second)
        m_Waker.Wake();
}

std::optional<TimePoint> ClientHub::RetryBacklog()
{
    std::optional<TimePoint> earliest;
    for (const LinkPtr& link : m_Backlog.Exchange({})) {
        if (const std::optional<TimePoint> retry = Flush(*link)) {
            m_Backlog.Lock()->insert(link);
            earliest = std::min(*retry, earliest.value_or(*retry));
        }
    }
    return earliest;
}

void ClientHub::Report(FILE* file) const
{
    const size_t pending = m_Backlog.Lock()->size();
    _DoFTrace(file, "   %d clients have connected\n\n%zu clients with pending messages\n",
              m_Admitted.load(), pending);
    m_Table.Report(file);
}

}
