#pragma once

#include <memory>

#include <plonix/setupoptions.h>

#include "base/host.h"

// The settings that a master keeps for the whole farm, in its options file and in
// "Translations.ini".
namespace plonix {

class MasterDefaultStartupMsg;
class MasterInfoMsg;
class PathTranslationsMsg;
struct Farm;

void InstallSettingHandlers(Farm& farm);

/// A section of the options file.
inline constexpr const char* o_PoolExtInfo = "PoolExtInfo";

/// Converts old limits, and stores the default restrictions if there was no options file. Call it
/// once, after the options have been read.
void PrepareOptions(bool optionsRead);

/// Sends the options, limits and restrictions as part of a full update. Each section is sent whole,
/// even if it is empty, because the mirror replaces its own with it.
void SendSettingsToMirror(Farm& farm, const Client& mirror);

void LoadTranslations();
/// Writes the translations if an earlier change could not be saved.
void SaveUnwrittenTranslations();

/// Returns this master's introduction to its clients.
std::shared_ptr<MasterInfoMsg> CurrentMasterInfo(Farm& farm);
/// Stores the primary's "Setup" options, as a mirror that may take over.
void StoreMasterInfo(Farm& farm, const MasterInfoMsg& primary);
/// Builds the master's introduction anew, after a change of its "Setup" options, and sends it to
/// every client.
void AnnounceMasterInfo(Farm& farm);

std::shared_ptr<PathTranslationsMsg> MakePathTranslationsMsg();
std::shared_ptr<MasterDefaultStartupMsg> MakeDefaultStartupMsg();

}
