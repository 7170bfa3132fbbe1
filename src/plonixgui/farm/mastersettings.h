#pragma once

#include <plonix/stringhelpers.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class Job;

/// The settings that the master keeps for the whole farm, as last received. For the GUI thread only.
class MasterSettings {
public:
    using Limits = map<UID, int>; ///< By product.
    using ProductSections = map<UID, OptionMap>;
    using Restrictions = map<String, bool>; ///< Names are case-sensitive.

    MasterSettings() = delete;

    /// The section "Distribution".
    static const OptionMap& Distribution();
    static const ProductSections& Products();
    /// The settings of each pool, in the form of OptionsToString, by pool ID.
    static const OptionMap& PoolInfo();
    static const Limits& GetLimits();
    static const Restrictions& GetRestrictions();
    /// Returns the file share ID of one of the master's logs, or the null ID.
    static UID GetLog(const String& name);

    // For the handlers of the master's messages

    /// A product's section replaces the previous one; "Distribution" is merged.
    static void SetOptions(const String& section, const OptionMap& values);
    static void SetLimits(const Limits& changed);
    static void SetRestrictions(const Restrictions& changed);
    static void SetLogs(const map<String, UID>& logs);
    static void Clear();
    /// Begins a full report by the master. EndReport removes the settings that it did not contain,
    /// and returns true if a restriction was lifted.
    static void BeginReport();
    static bool EndReport();
};

/// True if the master forbids this client a command such as "Change Job". Always false in
/// administrator mode.
bool IsRestricted(const String& name);

bool IsAdministratorMode();
/// The caller rebuilds the menus.
void SetAdministratorMode(bool on);

/// Returns an option of the section "Distribution", or an empty string.
String GetMasterOption(const String& name);
/// False if every job must name a pool. Thread-safe.
bool UseWholeSystem();

/// The creator of jobs that are submitted here, unless the user has set another one.
String GetDefaultCreator();
/// The creator that the user has set, or else the default.
String GetCreator();
/// False if GetCreator can change when the master's options arrive.
bool IsCreatorKnown();
/// False if users may only change their own jobs and this is somebody else's.
bool MayChangeJob(const Job& job);

}
