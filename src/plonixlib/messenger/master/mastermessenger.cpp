#include <plonix/mastermessenger.h>

#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <plonix/errors.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>

#include "messages/clientidentity.h"
#include "messenger/master/masterthread.h"

namespace plonix {
namespace {

ClientHub& MasterHub()
{
    return MasterThread::Instance().Hub();
}

bool IsSendable(const MessagePtr& message)
{
    if (!message)
        LogError("Master Messenger asked to send empty message!" + _GetCallStack());
    return message != nullptr;
}

}

MasterMessenger::ClientSignal& MasterMessenger::ClientClosed()
{
    static ClientSignal& signal = *new ClientSignal;
    return signal;
}

void MasterMessenger::Start()
{
    if (!AppQueries::Current().IsMasterComponentProcess())
        Exception::Throw("MasterMessenger", "Start", FarmErr::NotTheMaster,
                         "Only the Master can start the MasterMessenger");
    LogDebug("Starting Master Messenger");
    ThreadPool::Initialize();
    MasterThread::Instance().Start();
}

void MasterMessenger::Stop()
{
    _CallEntry here;

    LogDebug("Stopping Master Messenger");
    MasterThread::Instance().Stop();
}

bool MasterMessenger::IsRunning()
{
    return MasterThread::Instance().IsRunning();
}

String MasterMessenger::ConnectString()
{
    const String host = CurrentSettings()->ClientInterface(AppQueries::GetOptions());
    return host == k_AnyAddress ? Platform::GetLocalHostname() : host;
}

void MasterMessenger::SendTo(const Client& client, const MessagePtr& message)
{
    _CallEntry here;

    if (!IsSendable(message))
        return;
    if (!client)
        return LogDebug("Cannot send messages to NULL client");
    if (client->ID() == OwnClientID()) {
        if (message->Type() != KeepAliveMsg::TYPE())
            MasterHub().Deliver(client, message);
        return;
    }

    const LinkPtr link = MasterHub().Table().Find(client->ID());
    if (!link || link->Client() != client || !MasterHub().Send(link, message))
        LogWarning("Cannot SEND: Client is not connected: " + client->LogName());
}

void MasterMessenger::SendToAll(const MessagePtr& message, SendToAllType type)
{
    _CallEntry here;

    if (!IsSendable(message))
        return;
    for (const LinkPtr& link : MasterHub().Table().GetAll()) {
        if (type == AllClients || link->Client()->ClientType() != k_EngineClient)
            MasterHub().Send(link, message);
    }
}

MasterMessenger::Client MasterMessenger::Find(const UID& id)
{
    if (const LinkPtr link = MasterHub().Table().Find(id))
        return link->Client();
    return id == OwnClientID() ? MasterHub().LocalLink()->Client() : nullptr;
}

vector<MasterMessenger::Client> MasterMessenger::Find(const set<UID>& ids)
{
    vector<Client> clients;
    for (const LinkPtr& link : MasterHub().Table().Find(ids))
        clients.push_back(link->Client());
    return clients;
}

vector<MasterMessenger::Client> MasterMessenger::GetAll()
{
    vector<Client> clients;
    for (const LinkPtr& link : MasterHub().Table().GetAll())
        clients.push_back(link->Client());
    return clients;
}

uint64 MasterMessenger::ClientCount()
{
    return MasterHub().Table().Count();
}

bool MasterMessenger::IsClientAlive(const UID& id)
{
    return MasterHub().Table().IsAlive(id);
}

bool MasterMessenger::HasWorkers(TimePoint connected)
{
    return MasterHub().Table().HasRemoteEngine(connected,
                                               SteadyClock::now() - CurrentSettings()->lostClient);
}

void MasterMessenger::StopAdmitting()
{
    MasterHub().StopAdmitting();
}

void MasterMessenger::ClientSentDisconnect(const Client& client)
{
    if (client)
        MasterHub().Remove(*client);
}

}
