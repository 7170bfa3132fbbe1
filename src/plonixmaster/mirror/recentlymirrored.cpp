#include "mirror/recentlymirrored.h"

#include <plonix/communicationoptions.h>
#include <plonix/plonixapp.h>
#include <plonix/stringhelpers.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {
namespace {

constexpr const char* o_RecentlyMirrored = "RecentlyMirrored";

int CountID(const UID& id, const vector<UID>& ids)
{
    const auto count = static_cast<int>(std::ranges::count(ids, id));
    String text = "Found {" + id.ToString() + SFormat("} %d times in: ", count);
    for (const UID& entry : ids)
        text += "\n\t" + entry.ToString();
    LogDebug(text);
    return count;
}

bool Resign(const char* reason)
{
    LogStatus(String("... ") + reason);
    return true;
}

bool StayPrimary(const char* reason)
{
    return !Resign(reason);
}

}

vector<UID> RecentlyMirrored::Get()
{
    const String text = PlonixApp::GetOptions().GetValue(o_Communication, o_RecentlyMirrored, "");
    vector<UID> ids;
    for (const String& token : SplitAndTrim(text, ",")) {
        if (UID id; id.FromString(token))
            ids.push_back(id);
    }
    return ids;
}

void RecentlyMirrored::Add(const UID& primary)
{
    constexpr size_t k_Remembered = 10;

    vector<UID> older = Get();
    older.resize(std::min(older.size(), k_Remembered - 1));
    String text = primary.ToString();
    for (const UID& id : older)
        text += "," + id.ToString();

    PlonixApp::GetOptions().SetValue(o_Communication, o_RecentlyMirrored, text);
    LogDebug("Updated recently mirrored Master IDs: " + text);
}

bool ThisMasterShouldResign(const MasterAvailableMsg& own, const MasterAvailableMsg& other)
{
    // After a split, the farm's new jobs and results are with the master that its workers found.
    if (own.m_HasWorkers && other.m_HasWorkers && *own.m_HasWorkers != *other.m_HasWorkers) {
        return *own.m_HasWorkers
            ? StayPrimary("Only this master has workers: Letting the other Master resign")
            : Resign("Only the other master has workers: Resigning in favor of it");
    }

    const int otherMirroredThis = CountID(own.m_MachineID, other.m_Mirrored);
    const int thisMirroredOther = CountID(other.m_MachineID, own.m_Mirrored);

    if (otherMirroredThis > thisMirroredOther) {
        return StayPrimary(thisMirroredOther == 0
                               ? "The other master has connected to this, but the this has not "
                                 "connected to the other: Letting the other Master resign"
                               : "The other master has connected to this more than the other way "
                                 "around: Letting the other Master resign");
    }
    if (otherMirroredThis < thisMirroredOther) {
        return Resign(otherMirroredThis == 0
                          ? "This master has connected to the other, but the other has not "
                            "connected to this: Resigning in favor of other Master"
                          : "This master has connected to the other more than the other way "
                            "around: Resigning in favor of the other Master");
    }

    // Two masters on one machine have the same ID, so the start time also breaks this tie.
    if (thisMirroredOther > 0) {
        return std::tie(own.m_MachineID, own.m_StartTime)
                < std::tie(other.m_MachineID, other.m_StartTime)
            ? StayPrimary("Both masters have connected to each other before: Letting the other "
                          "Master resign")
            : Resign("Both masters have connected to each other before: Resigning in favor of "
                     "lower Master ID");
    }
    return std::tie(own.m_StartTime, own.m_MachineID)
            < std::tie(other.m_StartTime, other.m_MachineID)
        ? StayPrimary("Neither master has seen the other. This master is older, so the other "
                      "master will resign")
        : Resign("Neither master has seen the other. The other is older, so this master will "
                 "resign");
}

}
