#include <plonix/messenger.h>

#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <plonix/mastermessenger.h>
#include <zelk/optionsfile.h>

#include "messages/clientidentity.h"
#include "messenger/client/clientthread.h"
#include "messenger/master/masterthread.h"
#include "messenger/transport/settings.h"

namespace plonix {
namespace {

ClientState& OwnClientState()
{
    return ClientThread::Instance().State();
}

template <class T>
T MasterInfoField(T MasterInfoMsg::* field)
{
    const std::shared_ptr<MasterInfoMsg> info = Messenger::MasterInfo();
    return info ? (*info).*field : T();
}

void SendThrough(void (Outbox::*send)(const MessagePtr&), const MessagePtr& message)
{
    _CallEntry here;

    if (AppQueries::Current().IsTheMaster())
        MasterMessenger::SendTo(MasterMessenger::Find(OwnClientID()), message);
    else if (message)
        (OwnClientState().outbox.*send)(message);
}

}

void Messenger::Start()
{
    ClientThread::Instance().Start();
}

void Messenger::Stop(bool sleeping, bool wait, bool restart)
{
    ClientThread::Instance().Stop(sleeping, wait, restart);
}

void Messenger::Restart()
{
    Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/false);
    Start();
}

bool Messenger::IsRunning()
{
    return ClientThread::Instance().IsRunning();
}

bool Messenger::IsConnected()
{
    return OwnClientState().connection.IsConnected();
}

bool Messenger::HasReachedMaster()
{
    const ClientState& state = OwnClientState();
    return state.hasFallback || !state.outbox.Endpoint().Empty();
}

Time Messenger::ConnectedTime()
{
    return OwnClientState().connection.ConnectedTime();
}

void Messenger::SetClientInfo(const UID& id, int type)
{
    SetOwnClientInfo(id, type);
}

UID Messenger::ClientID()
{
    return OwnClientID();
}

int Messenger::ClientType()
{
    return OwnClientType();
}

void Messenger::Send(const MessagePtr& message)
{
    SendThrough(&Outbox::Send, message);
}

void Messenger::SendFirst(const MessagePtr& message)
{
    SendThrough(&Outbox::SendFirst, message);
}

void Messenger::SetImmediateMode(bool on)
{
    OwnClientState().outbox.SetImmediateMode(on);
}

bool Messenger::WaitForSent(const UID& messageID, float seconds)
{
    const TimePoint deadline = SteadyClock::now() + Timeout(seconds).Duration();
    return OwnClientState().outbox.WaitUntilSent(messageID, deadline);
}

bool Messenger::Get(MessagePtr& message)
{
    MessagePtr taken = OwnClientState().inbox.Take();
    if (!taken)
        return false;
    message = std::move(taken);
    return true;
}

void Messenger::WaitForMessage(std::chrono::milliseconds timeout)
{
    OwnClientState().inbox.Wait(Timeout(timeout).Duration());
}

void Messenger::InterruptWait()
{
    OwnClientState().inbox.InterruptWait();
}

void Messenger::PurgeMessageQueues()
{
    OwnClientState().PurgeQueues();
    MasterThread::Instance().Hub().CloseAll();
}

std::shared_ptr<MasterInfoMsg> Messenger::MasterInfo()
{
    return OwnClientState().connection.MasterInfo();
}

String Messenger::MasterMachineName()
{
    return MasterInfoField(&MasterInfoMsg::m_MachineName);
}

UID Messenger::MasterID()
{
    return MasterInfoField(&MasterInfoMsg::m_ID);
}

unsigned int Messenger::MasterAdministrate()
{
    return MasterInfoField(&MasterInfoMsg::m_Administrate);
}

unsigned int Messenger::MasterVersion()
{
    return MasterInfoField(&MasterInfoMsg::m_Version);
}

Time Messenger::MasterReleaseDate()
{
    return MasterInfoField(&MasterInfoMsg::m_ReleaseDate);
}

Time Messenger::MasterStartTime()
{
    return MasterInfoField(&MasterInfoMsg::m_StartTime);
}

String Messenger::MasterMessage()
{
    return MasterInfoField(&MasterInfoMsg::m_Message);
}

Paths Messenger::MasterAddresses()
{
    return CurrentSettings()->MasterAddresses(AppQueries::GetOptions());
}

unsigned short Messenger::MasterPort()
{
    return CurrentSettings()->MasterPort(AppQueries::GetOptions());
}

std::chrono::milliseconds Messenger::KeepAliveInterval()
{
    return std::chrono::round<std::chrono::milliseconds>(CurrentSettings()->keepAlive);
}

std::chrono::milliseconds Messenger::LostClientTimeout()
{
    return std::chrono::round<std::chrono::milliseconds>(CurrentSettings()->lostClient);
}

void SSendMessageToSelf(const MessagePtr& message)
{
    ClientState& state = OwnClientState();
    state.inbox.RecordReceived(*message);
    if (state.Observe(message))
        state.inbox.DeliverHere(message);
}

void WaitForMessages::Add(const MessagePtr& message)
{
    Add(message->MessageID());
}

bool WaitForMessages::Wait(float seconds) const
{
    return std::ranges::all_of(m_IDs,
                               [&](const UID& id) { return Messenger::WaitForSent(id, seconds); });
}

}
