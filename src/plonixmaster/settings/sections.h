#pragma once

#include <functional>

#include <zelk/optionsfile.h>

#include "base/host.h"

// What the files in this directory share.
namespace plonix {

struct Farm;

/// Calls `write` under the lock of the options file and then `announce`, both under the settings
/// lock. Saves the file once, after releasing them.
void ChangeSettings(Farm& farm, const std::function<void(OptionsFile&)>& write,
                    const std::function<void()>& announce);

/// Relays a change to the mirrors and notifies the watchers of `event`.
void AnnounceSettings(Farm& farm, const UID& event, const std::shared_ptr<Message>& notice);

/// True if a message belongs to a full update, and therefore replaces its section.
bool IsWholeSection(const Farm& farm, const Client& sender);

// These need the settings lock.
void SendLimitsToMirror(Farm& farm, const Client& mirror);
void SendOptionsToMirror(Farm& farm, const Client& mirror);
void SendRestrictionsToMirror(Farm& farm, const Client& mirror);

void InstallLimitHandlers(Farm& farm);
void InstallMachineSettingHandlers(Farm& farm);
void InstallOptionHandlers(Farm& farm);
void InstallRestrictionHandlers(Farm& farm);

/// In a section without a version, -1 meant no limit.
void ConvertOldLimits();
void SetDefaultRestrictions();

}
