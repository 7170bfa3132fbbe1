#include <plonix/engine.h>

#include <plonix/parameterrows.h>
#include <plonix/product.h>

#include "model/enginehandlers.h"

namespace plonix {

namespace {

constexpr int k_EngineOption = Parameter::Engine | Parameter::Option;
constexpr int k_AdvancedEngineOption = k_EngineOption | Parameter::Advanced;

constexpr ParameterRow k_EngineRows[] = {
    {.name = "Engine Info",
     .type = Parameter::Separator,
     .flags = k_EngineOption,
     .help = "Basic engine identification details"},
    {.name = p_Name, .flags = k_EngineOption, .help = "The machine name of the engine"},
    {.name = p_Note,
     .flags = k_EngineOption,
     .help = "Any user supplied message that is attached to the engine"},
    {.name = p_ID,
     .type = Parameter::ID,
     .flags = k_AdvancedEngineOption,
     .help = "The unique ID of this machine"},
    {.name = p_OS,
     .niceName = "Operating System",
     .flags = k_EngineOption,
     .help = "The OS of the engine"},
    {.name = p_Hardware,
     .flags = k_EngineOption,
     .help = "CPU vendor information from the hardware"},
    {.name = p_RAM,
     .flags = k_EngineOption,
     .help = "Installed physical memory",
     .getHandler = k_MemoryHandler},
    {.name = p_User,
     .flags = k_EngineOption,
     .help = "The user account running the PlonixEngine component process"},
    {.name = p_Version,
     .flags = k_EngineOption,
     .help = "The version of Plonix running on the engine",
     .getHandler = k_VersionHandler},
    {.name = p_ReleaseDate,
     .type = Parameter::Time,
     .flags = k_AdvancedEngineOption,
     .help = "The release date of Plonix running on the engine",
     .settings = {{Setting::Format, "Released %Y-%m-%d"}}},
    {.name = p_Status,
     .type = Parameter::Choice,
     .flags = k_EngineOption,
     .help = "The status of this machine",
     .choices = {{"-1", "Asleep"}, {"0", "Offline"}, {"1", "Online"}}},
    {.name = p_HistoryLog,
     .niceName = "History Log",
     .type = Parameter::ID,
     .flags = k_EngineOption,
     .help = "The ID of the History.log for the engine"},

    {.name = "Work Settings",
     .type = Parameter::Separator,
     .flags = k_EngineOption,
     .help = "Settigns that configure how work is distributed to the engine"},
    {.name = p_Enabled,
     .type = Parameter::Bool,
     .flags = k_EngineOption,
     .help = "Is the engine allowed to take on work"},
    {.name = p_Priority,
     .niceName = "Engine Priority",
     .type = Parameter::Int,
     .flags = k_EngineOption,
     .help = "Higher priority engines will get assigned work before lower priority engines, all "
             "other things being equal",
     .settings = {{Setting::Range, "0|100"}}},
    {.name = p_DisableProducts,
     .niceName = "Disabled Products",
     .type = Parameter::TextList,
     .flags = k_AdvancedEngineOption,
     .help = "A list of the IDs of products that are not allowed to be run on this machine",
     .getHandler = k_ProductsHandler},
    {.name = p_UseCores,
     .niceName = "Cores available for work",
     .type = Parameter::Uint,
     .flags = k_EngineOption,
     .help = "How many of the machine cores are available for taking on work",
     .choices = {{"0", "All Cores"}},
     .settings = {{Setting::Custom, "Allow:"}}},
    {.name = p_ForceCores,
     .niceName = "Override work cores",
     .type = Parameter::Int,
     .flags = k_AdvancedEngineOption,
     .help = "Force all work on this Engine to override the number of cores per worker over the "
             "Job setting",
     .choices = {{"-1", "Use Job setting"}, {"0", "Use all cores"}, {"1", "One core per worker"}},
     .settings = {{Setting::Custom, "Cores to give Work:"}}},
    {.name = p_UseGPUs,
     .niceName = "Use GPUs",
     .flags = k_EngineOption,
     .help = "Supply the number of GPU devices in the machine (4 = 4 GPU devices). You can also "
             "list devices by ID separated by commas (0,2,3 ignores device ID1). You can also use "
             "a specific single device by starting with equal sign (=2 uses only device ID 2)"},
    {.name = p_Pools,
     .type = Parameter::TextList,
     .flags = k_EngineOption,
     .help = "Comma separated list of the Pool IDs for this Engine, ordered by priority from high "
             "to low",
     .getHandler = k_PoolsHandler},

    {.name = "Restricted Times",
     .type = Parameter::Separator,
     .flags = k_EngineOption,
     .help = "Enable days and times when the processor resources are restricted to Plonix usage, "
             "leaving more of the machine resources available for other uses"},
    {.name = p_Restricted,
     .niceName = "Enable Time Restrictions",
     .type = Parameter::Bool,
     .flags = k_EngineOption,
     .help = "Turns on the daily time core restriction system"},
    {.name = p_RestrictedDays,
     .niceName = "Restricted Days",
     .type = Parameter::TextList,
     .flags = k_EngineOption,
     .help = "Days of the week when the restrictions apply"},
    {.name = p_RestrictedTimes,
     .niceName = "Restricted Times",
     .type = Parameter::Multi,
     .flags = k_EngineOption,
     .help = "The times of day during the restricted days when the restrictions apply",
     .fields = {"Allow all cores before", "Allow all cores after"},
     .settings = {{Setting::Separator, "-"}}},
    {.name = p_RestrictedCores,
     .niceName = "Restrict cores to",
     .type = Parameter::Int,
     .flags = k_EngineOption,
     .help = "During the restricted period, this many cores will be availble for work",
     .choices = {{"0", "None"}}},

    {.name = "Power Options",
     .type = Parameter::Separator,
     .flags = k_AdvancedEngineOption,
     .help =
         "Options that configure the automatic power management (sleep and wake-on-LAN) options"},
    {.name = p_IdleSleepTime,
     .niceName = "Sleep If Idle",
     .type = Parameter::Uint,
     .flags = k_AdvancedEngineOption,
     .help = "Set a number of minutes after the work finishes before an engine is put to low power "
             "mode (sleep mode). Use 0 to disable this (machine never goes to low power mode)",
     .choices = {{"0", "Disabled"}},
     .settings = {{Setting::Custom, "Minutes:"}}},
    {.name = p_MinSleepTime,
     .niceName = "Enable Waking After",
     .type = Parameter::Uint,
     .flags = k_AdvancedEngineOption,
     .help = "Set a number of minutes after going to low power mode before an engine will be "
             "allowed to be woken again to perform new work. Use 0 to disable this (machine never "
             "gets woken automatically)",
     .choices = {{"0", "Disabled"}},
     .settings = {{Setting::Custom, "Minutes:"}}},

    {.name = "Event Commands",
     .type = Parameter::Separator,
     .flags = k_AdvancedEngineOption,
     .help = "Commands that are executed on this Engine whenever a job related event occurs. "},
};

struct EngineEventRow {
    const char* name;
    const char* niceName; // (S): the work waits for the command; (A): it does not
    const char* help;
};

constexpr EngineEventRow k_EngineEventRows[] = {
    {p_WorkAssignedEvt, "Work Assigned (S)",
     "Run when a work unit is assigned to this engine. Work will not start until event finishes "
     "successfully."},
    {p_FirstWorkEvt, "First Work (S)",
     "Run when the first work unit from a specific job is assigned to this engine. Work will not "
     "start until event finishes successfully."},
    {p_WorkStartedEvt, "Work Started (S)",
     "Run when a work unit is started on engine. Work will not start until event finishes "
     "successfully."},
    {p_WorkParameterChangedEvt, "Work Parameter Changed (A)",
     "Run when a work unit detects a parameter changed. Runs asynchronously from the work and "
     "errors in the event command are ignored."},
    {p_WorkPostExecuteEvt, "Post Execute (S)",
     "Run when a work unit has finished but has not yet reported to the Master. Work will success "
     "depends if the command finishes successfully."},
    {p_WorkPostExecuteSuccessfulEvt, "Post Execute Successful (S)",
     "Run when a work unit has finished successfully but has not yet reported to the Master. Work "
     "will success depends if the command finishes successfully."},
    {p_WorkPostExecuteUnsuccessfulEvt, "Post Execute Unsuccessful (S)",
     "Run when a work unit has finished unsuccessfully but has not yet reported to the Master. "
     "Work will not be reported until the command finishes."},
    {p_WorkFinishedEvt, "Work Finished (A)",
     "Run after a work unit has finished and been reported to the Master. Runs asynchronously and "
     "errors in the event command are ignored."},
    {p_WorkFinishedSuccessfulEvt, "Work Finished Successful (A)",
     "Run after a work unit has finished successfully and been reported to the Master. Runs "
     "asynchronously and errors in the event command are ignored."},
    {p_WorkFinishedUnsuccessfulEvt, "Work Finished Unsuccessful (A)",
     "Run after a work unit has finished unsuccessfully and been reported to the Master. Runs "
     "asynchronously and errors in the event command are ignored."},
    {p_FinishedJobEvt, "Engine Cleanup Finished Job (A)",
     "Run when the Master reports that a job has finished, giving the engine a chance to clean up "
     "after the job. Runs asynchronously and errors in the event command are ignored."},
};

constexpr const char* k_EngineEventHelpSuffix =
    " Use $(Name) variable substitution to access parameters about the Job that triggered the "
    "event.";

std::shared_ptr<const Product> DescribeEngine()
{
    auto product = std::make_shared<Product>(String(), UID::Null, /*standardParameters=*/false);
    product->SetName("Engine");
    AddRows(*product, k_EngineRows);
    for (const auto& [name, niceName, help] : k_EngineEventRows) {
        AddRow(*product, {.name = name, .niceName = niceName, .flags = k_AdvancedEngineOption})
            .SetHelp(String(help) + k_EngineEventHelpSuffix);
    }
    return product;
}

}

std::shared_ptr<const Product> Engine::TypeInfo()
{
    static const auto& s_Product = *new std::shared_ptr(DescribeEngine());
    return s_Product;
}

}
