#include "shell/enginemodetimeout.h"

#include <plonix/clientmessages.h>
#include <plonix/components.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

namespace plonix {

namespace {

/// Returns 0 if the client never leaves the machine.
int TimeoutInMinutes()
{
    const std::shared_ptr<MasterInfoMsg> master = Messenger::MasterInfo();
    if (!master || !Components::DidStart(Components::k_Engine))
        return 0;
    const int minutes = PlonixApp::GetOptions().GetValue("Configuration", "IdleTimeout", -1);
    return minutes < 0 ? static_cast<int>(master->m_IdleTimeout) : minutes;
}

}

void EngineModeTimeout::Reset(Time now)
{
    const int minutes = TimeoutInMinutes();
    const bool wasOff = !m_Deadline;
    m_Deadline = minutes > 0 ? now + std::chrono::minutes(minutes) : Time();
    if (wasOff && m_Deadline)
        LogStatus("Set Engine Mode timeout to: " + m_Deadline.Format());
}

bool EngineModeTimeout::HasExpired(Time now)
{
    if (!m_Deadline || now < m_Deadline)
        return false;
    LogStatus("Idle timeout to Engine mode expired");
    m_Deadline = Time();
    return true;
}

}
