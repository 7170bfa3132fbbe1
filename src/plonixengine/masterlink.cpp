#include "masterlink.h"

#include <plonix/messenger.h>

namespace plonix {

void MasterLink::Send(const std::shared_ptr<Message>& message)
{
    Messenger::Send(message);
}

void MasterLink::SendFirst(const std::shared_ptr<Message>& message)
{
    Messenger::SendFirst(message);
}

bool MasterLink::IsQueued(const UID& messageID) const
{
    return !Messenger::WaitForSent(messageID, /*seconds=*/0);
}

}
