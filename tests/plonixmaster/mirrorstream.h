#pragma once

#include "base/mastermessages.h"
#include "testfarm.h"

namespace test {

/// Connects a mirror that receives the primary's changes from now on.
inline Client AddMirror(TestFarm& farm, const String& name = "Mirror")
{
    const Client mirror = farm.host.AddClient(name, k_MasterClient);
    farm->masters.Join(mirror, [] {});
    farm.host.Take(mirror);
    return mirror;
}

/// Removes and returns the changes that were relayed to the mirror.
inline RecordingHost::Messages TakeRelayed(TestFarm& farm, const Client& mirror)
{
    RecordingHost::Messages changes;
    for (const auto& update : farm.host.Take<MasterDBUpdateMsg>(mirror))
        changes.push_back(update->m_Wrapped);
    return changes;
}

/// Continues as a mirror with an empty database, and applies the messages of its primary.
inline void BecomeEmptyMirror(TestFarm& farm, const RecordingHost::Messages& messages)
{
    farm.Stop();
    File::Delete(farm.directory);
    farm.directory.MakeDir();
    farm.Start(Role::Mirror);
    for (const auto& message : messages)
        farm.Receive(nullptr, message);
}

}
