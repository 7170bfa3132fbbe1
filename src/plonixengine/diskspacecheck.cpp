#include "diskspacecheck.h"

#include <plonix/plonixapp.h>
#include <plonix/setupoptions.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "enginerecord.h"

namespace plonix {
namespace {

constexpr const char* o_CheckDiskSpaceTimeout = "CheckDiskSpaceTimeout";
constexpr float o_CheckDiskSpaceTimeoutDefault = 15; // seconds
constexpr const char* o_MinimumDiskSpace = "MinimumDiskSpace";
constexpr int o_MinimumDiskSpaceDefault = 5; // megabytes

}

void DiskSpaceCheck::Poll(Clock::time_point now)
{
    if (now < m_NextCheck || !m_Engine.HasSettings() || !m_Engine.Get().Enabled())
        return;

    const float seconds = PlonixApp::GetOptions().GetValue(o_Setup, o_CheckDiskSpaceTimeout,
                                                           o_CheckDiskSpaceTimeoutDefault);
    m_NextCheck = now + Timeout(std::chrono::duration<float>(seconds)).Duration();
    Check(m_Directories[0]);
    std::swap(m_Directories[0], m_Directories[1]);
}

void DiskSpaceCheck::Check(const Path& directory)
{
    _CallEntry here;

    const int limit =
        PlonixApp::GetOptions().GetValue(o_Setup, o_MinimumDiskSpace, o_MinimumDiskSpaceDefault);
    const int available = Platform::GetFreeDiskSpace(directory);
    if (available < 0 || available >= limit)
        return;

    LogSystem(
        "Engine found that " + directory
        + SFormat(" disk was full (%d avail, %d limit), so it disabled itself", available, limit));
    m_Engine.Disable("Disk full: " + directory);
}

}
