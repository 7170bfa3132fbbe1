#include "role/networkhost.h"

#include <plonix/mastermessenger.h>
#include <plonix/messenger.h>

namespace plonix {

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
    return m_Program.Running() && !m_StopAfterLastClient;
}

void NetworkHost::RequestStop()
{
    m_Program.Signal(0);
}

void NetworkHost::RequestStopAfterLastClient()
{
    m_StopAfterLastClient = true;
    Wake();
}

void NetworkHost::RequestResignation()
{
    m_Resign = true;
    Wake();
}

void NetworkHost::StopIfLastClientLeft()
{
    if (m_StopAfterLastClient && MasterMessenger::ClientCount() == 0)
        RequestStop();
}

void NetworkHost::Wake()
{
    m_Woken.Signal();
    Messenger::InterruptWait();
}

}
