#include <zelk/log.h>

#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/dispatchmessages.h>
#include <plonix/failures.h>

#include "base/startup.h"

namespace plonix {
namespace {

void RestoreFailures(const std::shared_ptr<FailureArchiveMsg>& message)
{
    // The primary's table is the original, which no client may overwrite.
    if (AppQueries::Current().IsTheMaster())
        return;

    Failures::Restore(message->m_Archive);
    LogInfo("Received failure archive message");
}

}

/// Keeps this program's failure table in step with the master's.
void ConnectFailures(Receiver& library)
{
    FailureArchiveMsg::s_Signal.Connect(&library, RestoreFailures);
    // A master does this itself, once its handlers have finished.
    if (!AppQueries::Current().IsMasterComponentProcess())
        MessengerDisconnectedEvt::AddHandler(&library, [](Event&) { Failures::Clear(); });
}

}
