#pragma once

#include <memory>

#include <plonix/setupoptions.h>
#include <plonix/stringhelpers.h>

namespace plonix {

using namespace zelk;

/// The section "Distribution" of the master's options, with its defaults. Each member has the name
/// of its key.
struct DistributionOptions {
    static DistributionOptions Read(const IniFile& options);

    /// The options that clients are sent, as strings under the names of their keys.
    OptionMap ForClients() const;

    bool AllowsMirror(const String& machineName) const;

    bool allowDynamicPackSize = false;
    bool allowFewerCPUs = false;
    bool allowJobFailureDeleteReset = true;
    bool allowMirrors = true;
    String archiveFolder;
    bool archiveOnDelete = false;
    bool autoDelete = false;
    unsigned int creatorMode = 0;
    int deleteAfter = 0; // hours
    float distributeFrequency = 1; // seconds
    bool fifo = true;
    int globalStaggerCount = 0;
    float globalStaggerDelay = 0; // seconds
    bool ignorePoolPriority = false;
    bool logDispatch = false;
    int lostWorkTimeout = 250; // seconds
    int maxJobFailures = 5;
    unsigned int maxTotalJobFailures = 25;
    int maxTypeFailures = 5;
    unsigned int minOnlineEngines = 1;
    unsigned int outputFileCleanup = 30; // days
    bool overloadEngine = true;
    bool packEngine = false;
    bool priorityZeroIsPaused = false;
    bool resetCreationTime = true;
    float startWorkTimeout = 420; // seconds
    String userLimits;
    bool useWholeSystem = true;
    int wolStaggerCount = 0;
    float wolStaggerDelay = 0; // seconds
    String exceptMirrors; // the beginnings of machine names, separated by commas
    int globalPriorityBoost = 0;

    // These are not sent to clients.
    float delayDistribution = 15; // seconds
    float logDispatchTime = 300; // seconds
    unsigned int maxEngineHistoryItems = 500;
};

/// Returns the current options of this program. Cheap while they do not change. Thread-safe.
std::shared_ptr<const DistributionOptions> Distribution();

/// Returns why a user may not set the option to this value, or an empty string. An empty value stands
/// for the default.
String WhyOptionIsRefused(const String& name, const String& value);

/// Writes the options file if an earlier change could not be saved.
void SaveUnwrittenOptions();

}
