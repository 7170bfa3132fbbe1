#include "menus/stopwork.h"

#include <plonix/jobstatus.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/workmessages.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>

namespace plonix {

namespace {

/// The option can choose one of two other statuses.
int ChosenStatus(const char* option, int first, int second, int otherwise)
{
    switch (PlonixApp::GetOptions().GetValue("Configuration", option, 0)) {
    case 1: return first;
    case 2: return second;
    default: return otherwise;
    }
}

}

int GetStopAndRequeueStatus()
{
    return ChosenStatus("StopAndRequeueStatus", JobStatus::AdministratorAbort,
                        JobStatus::Unsuccessful, JobStatus::UserAborted);
}

int GetStopPermanentlyStatus()
{
    return ChosenStatus("StopPermanentlyStatus", JobStatus::AdministratorCancel,
                        JobStatus::PermanentlyFailed, JobStatus::PermanentlyCanceled);
}

void StopWork(const vector<UID>& units, int status, const String& reason)
{
    const String text = Platform::GetUserAtMachine() + ' ' + reason;
    for (const UID& unit : units)
        Messenger::Send(StopWorkMsg::Create(unit, status, text));
}

}
