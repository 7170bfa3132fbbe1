#pragma once

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/parameterrows.h>
#include <zelk/log.h>

// What the distributors have in common.
namespace plonix {

/// Returns a copy of the job, without its distributor's state, with a new ID and the job as parent.
std::shared_ptr<Job> NewUnit(const Job& job);

/// The number of digits for the padded names of units that are numbered up to `highest`.
int NameWidth(int highest);
/// Returns `width` if the product's option "PadChildName" is on, and otherwise 0.
int PaddedWidth(const Job& job, int width);

/// Logs "Job '<job>' <what> '<unit>' <message>".
void LogAboutUnit(LogLevel level, const Job& job, const char* what, const Job& unit,
                  const String& message);

inline constexpr const char* k_IgnoringRestarted =
    "marked as Restarted: ignoring it for ChildJobFinished processing";

inline constexpr int k_MasterOption = Parameter::Master | Parameter::Option;
inline constexpr int k_AdvancedParameter = Parameter::JobParameter | Parameter::Advanced;
/// For values that the distributor gives to each unit.
inline constexpr int k_UnitParameter =
    Parameter::JobParameter | Parameter::NoInputDisplay | Parameter::NoParentUpdate;

inline constexpr const char* k_DistributionOptionsHelp =
    "Options that determine details about how work from the job is distributed.";

inline constexpr ParameterRow k_MasterDistributionOptionsRow = {
    .name = "Master Distribution Options",
    .type = Parameter::Separator,
    .flags = k_MasterOption,
    .help = k_DistributionOptionsHelp,
};

inline constexpr ParameterRow k_PadChildNameRow = {
    .name = p_PadChildName,
    .niceName = "Pad Child Name",
    .type = Parameter::Bool,
    .flags = k_MasterOption,
    .defaultValue = k_Yes,
    .help = "Determines whether the name of the work elements sent out will use padded or "
            "non-padded versions of the sub-range that this work unit represents.",
};

}
