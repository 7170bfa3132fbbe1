#include "role/networkhost.h"

#include <plonix/clientmessages.h>
#include <plonix/clienttype.h>
#include <plonix/mastermessenger.h>
#include <plonix/messenger.h>

namespace plonix {
namespace {

constexpr std::chrono::seconds k_ShutdownPatience{10};

}

Client NetworkHost::FindClient(const UID& id) const
{
    return MasterMessenger::Find(id);
}

bool NetworkHost::IsClientAlive(const UID& id) const
{
    return MasterMessenger::IsClientAlive(id);
}

void NetworkHost::SendTo(const Client& client, const std::shared_ptr<Message>& message)
{
    MasterMessenger::SendTo(client, message);
}

void NetworkHost::SendToAll(const std::shared_ptr<Message>& message, Audience audience)
{
    MasterMessenger::SendToAll(message,
                               audience == Audience::Everyone ? MasterMessenger::AllClients
                                                              : MasterMessenger::NoEngines);
}

void NetworkHost::SendToPrimary(const std::shared_ptr<Message>& message)
{
    Messenger::Send(message);
}

bool NetworkHost::IsRunning() const
{
    return m_Program.Running() && m_ShutdownOrdered.load() == TimePoint::max();
}

void NetworkHost::RequestStop()
{
    m_Program.Signal(0);
}

void NetworkHost::RequestStopAfterLastClient()
{
    MasterMessenger::StopAdmitting();
    m_ShutdownOrdered = std::chrono::steady_clock::now();
    Wake();
}

void NetworkHost::RequestResignation()
{
    m_Resign = true;
    Wake();
}

void NetworkHost::StopIfLastClientLeft()
{
    if (m_ShutdownOrdered.load() == TimePoint::max())
        return;

    // Workers may still be ending their units.
    const auto waited = std::chrono::steady_clock::now() - m_ShutdownOrdered.load();
    const auto isAwaited = [&](const Client& client) {
        return client->ClientType() == k_EngineClient ? waited < Messenger::LostClientTimeout()
                                                      : waited < k_ShutdownPatience;
    };
    if (std::ranges::none_of(MasterMessenger::GetAll(), isAwaited))
        RequestStop();
}

void NetworkHost::Wake()
{
    m_Woken.Signal();
    Messenger::InterruptWait();
}

}
