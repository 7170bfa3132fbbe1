#include "mirror/lastrole.h"

#include <plonix/communicationoptions.h>
#include <plonix/plonixapp.h>
#include <zelk/format.h>

#include "farm/farm.h"

namespace plonix {
namespace {

constexpr const char* o_LastRole = "LastRole";
constexpr const char* k_Mirror = "Mirror";
constexpr const char* k_Primary = "Primary";

}

void RememberRole(Farm& farm)
{
    // Without files of its own, a master also shares the options with another one.
    if (!farm.database.IsUsed())
        return;

    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options); // until the lock is released
    const CommonMutex<>::Hold inOrder(farm.settingsLock);
    const size_t rank =
        farm.IsMirror() ? farm.masters.TakeoverRank() : (farm.masters.HasMirrors() ? 2 : 1);
    const String role = SFormat("%s %zu", farm.IsMirror() ? k_Mirror : k_Primary, rank);
    if (options.GetValue(o_Communication, o_LastRole, "") != role)
        options.SetValue(o_Communication, o_LastRole, role);
}

void RecallRole(Farm& farm)
{
    if (!farm.database.IsUsed())
        return;

    const String role = PlonixApp::GetOptions().GetValue(o_Communication, o_LastRole, "");
    farm.masters.SetTakeoverRank(role.RightLast(" ").Uint());
    farm.mayBeOutdated = role.StartsWith(k_Mirror);
}

}
