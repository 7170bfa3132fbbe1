#include "messenger/client/clientstate.h"

#include <plonix/appevents.h>
#include <plonix/clientmessages.h>

namespace plonix {
namespace {

void AcceptMasterInfo(ClientState& state, const std::shared_ptr<MasterInfoMsg>& info)
{
    if (!state.connection.SetMasterInfo(info)) {
        LogInfo("Master updated master info: " + info->m_Message);
        return;
    }
    LogStatus("Messenger connected to Master: " + info->m_MachineName);
    LogInfo(info->m_Message);
    state.connectionProblems.Exchange({});
    state.unansweredTime = Duration::zero();
    MessengerConnectedEvt().Trigger();
    state.outbox.Open();
}

}

bool ClientState::Observe(const MessagePtr& message)
{
    if (message->Type() == KeepAliveMsg::TYPE()) {
        connection.RecordContact(SteadyClock::now());
        LogDebug("Last Contact: " + Time::CurrentTime().Format());
        return false;
    }
    connection.SetLastType(message->Type());
    if (message->Type() == MasterInfoMsg::TYPE())
        AcceptMasterInfo(*this, MasterInfoMsg::From(message));
    return true;
}

void ClientState::PurgeQueues()
{
    LogDebug("Purging all Messenger system queues");
    LogInfo(SFormat("Purging queues:  %zu to send  |  %zu to read", outbox.Size(), inbox.Size()));
    outbox.Purge();
    inbox.Purge();
}

}
