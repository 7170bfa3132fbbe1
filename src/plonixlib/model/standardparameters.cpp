#include "model/standardparameters.h"

#include <plonix/jobhandlers.h>
#include <plonix/jobnames.h>
#include <plonix/parameterrows.h>
#include <plonix/plonixobject.h>
#include <plonix/product.h>

namespace plonix {

namespace {

constexpr int k_Basic = Parameter::JobParameter;
constexpr int k_Advanced = k_Basic | Parameter::Advanced;
constexpr int k_PerUnit = Parameter::NoParentUpdate;
constexpr int k_Reported = k_PerUnit | Parameter::NoInputDisplay;
constexpr int k_MasterOption = k_Advanced | Parameter::Master | Parameter::Option;
constexpr int k_Stagger = k_MasterOption | k_PerUnit | Parameter::NoParamDefault;

constexpr ParameterRow k_StandardJobRows[] = {
    {.name = "Basic Info",
     .type = Parameter::Separator,
     .flags = k_Basic,
     .help = "Basic information about the job that identifies this job and the details of how "
             "work is distributed from it"},
    {.name = "Advanced Info",
     .type = Parameter::Separator,
     .flags = k_Advanced | Parameter::NoOutputDisplay,
     .help = "Advanced information about the job that identifies this job and the details of how "
             "work is distributed from it"},
    {.name = p_Name, .flags = k_Basic | k_PerUnit | Parameter::Required, .help = "The job name"},
    {.name = p_Note,
     .flags = k_Basic | k_PerUnit,
     .help = "Any additional note text you want to attach to this job"},
    {.name = p_Creator, .flags = k_Advanced, .help = "The job creator"},
    {.name = p_ID,
     .type = Parameter::ID,
     .flags = k_Basic | k_Reported,
     .help = "the ID of this job"},
    {.name = p_TypeString,
     .niceName = "Product",
     .flags = k_Basic | k_Reported,
     .help = "The product that defines this job",
     .getHandler = get_ProductName},
    {.name = p_Parent,
     .niceName = "Parent ID",
     .type = Parameter::ID,
     .flags = k_Advanced | k_Reported,
     .help = "The ID of the parent job for this work"},
    {.name = p_Type,
     .niceName = "Type ID",
     .type = Parameter::ID,
     .flags = k_Advanced | k_Reported,
     .help = "The ID of the type of this job or work"},

    {.name = "Current Status",
     .type = Parameter::Separator,
     .flags = k_Basic,
     .help = "The current status of the job and reporting details about its progress"},
    {.name = p_Status,
     .type = Parameter::Choice,
     .flags = k_Basic | k_PerUnit,
     .help = "The current job status",
     .choices = {{"-1", "Paused"},
                 {"0", "Pending"},
                 {"1", "Assigned"},
                 {"2", "In Progress"},
                 {"3", "Changed"},
                 {"4", "Aborted"},
                 {"5", "Unsuccessful"},
                 {"6", "Lost"},
                 {"7", "Complete"},
                 {"8", "Canceled"},
                 {"9", "Failed"},
                 {"10", "Timed Out"},
                 {"11", "Restarted"},
                 {"12", "Orphaned"},
                 {"13", "Admin Abort"},
                 {"14", "Admin Cancel"}}},
    {.name = p_PercentDone,
     .niceName = "Percent Done",
     .type = Parameter::Float,
     .flags = k_Basic | k_Reported,
     .help = "Percentage of this job that has completed",
     .getHandler = get_PercentDone},
    {.name = p_Created,
     .type = Parameter::Time,
     .flags = k_Advanced | k_Reported,
     .help = "The job creation time"},
    {.name = p_StartAfter,
     .niceName = "Start After",
     .type = Parameter::Time,
     .flags = k_Advanced,
     .help = "Schedule this job not to start until after the given time"},
    {.name = p_FinishedTime,
     .niceName = "Finished",
     .type = Parameter::Time,
     .flags = k_Advanced | k_Reported,
     .help = "The job finish time"},
    {.name = p_FinishDisposition,
     .niceName = "Finish Disposition",
     .type = Parameter::Choice,
     .flags = k_Advanced,
     .defaultValue = "-1",
     .help = "What should happen to the job when it is finished. Set to -1 to use the default "
             "action, 0 to keep the job forever, and 1 to delete the job immediately.",
     .choices = {{"-1", "Let the master determine what to do"},
                 {"0", "Keep the job in the system"},
                 {"1", "Delete the job immediately"}}},

    {.name = "Resource Allocation",
     .type = Parameter::Separator,
     .flags = k_Basic,
     .help = "Parameters that control how resources are allocated by the master for work or "
             "report resource allocation for a specific work unit"},
    {.name = p_CPUs,
     .type = Parameter::Int,
     .flags = k_Basic | k_PerUnit,
     .defaultValue = "0",
     .help = "The number of processor cores that are reserved for each worker from this job. Set "
             "to 0 to use all available cores (\"One per Engine\"). Set to -1 to ignore cores for "
             "this job (for RAM or GPU distribution).",
     .choices = {{"-1", "None"}, {"0", "One per Engine"}, {"1", "One per core"}},
     .settings = {{Setting::Custom, "Cores per Worker:"}, {Setting::CustomDefault, "2"}}},
    {.name = p_DispatchCPUs,
     .type = Parameter::Int,
     .flags = k_Advanced | k_Reported,
     .help = "The number of processor cores reserved for a specific work unit."},
    {.name = p_RAM,
     .type = Parameter::Int,
     .flags = k_Basic | k_PerUnit,
     .defaultValue = "-1",
     .help = "The amount in MB of RAM that is reserved for each worker from this job. Set to 0 to "
             "use all available RAM. Set to -1 to ignore RAM usage for this job (for CPU or GPU "
             "distribution).",
     .choices = {{"-1", "None"}, {"0", "All available"}},
     .settings = {{Setting::Custom, "Expect to use:"},
                  {Setting::CustomDefault, "1000"},
                  {Setting::Restriction, "RAM Distribution"}}},
    {.name = p_GPUs,
     .type = Parameter::Int,
     .flags = k_Basic | k_PerUnit,
     .defaultValue = "-1",
     .help = "Set the number of GPUs you want to use for the render, or set to 0 to use all "
             "available GPUs",
     .choices = {{"-1", "None"}, {"0", "All available"}},
     .settings = {{Setting::Custom, "Expect to use:"}, {Setting::Restriction, "GPU Distribution"}}},
    {.name = p_WorkEngine,
     .niceName = "Work Engine ID",
     .type = Parameter::ID,
     .flags = k_Basic | k_Reported,
     .help = "The ID of the engine that performed this work"},
    {.name = p_WorkEngineName,
     .niceName = "Work Engine Name",
     .flags = k_Basic | k_Reported,
     .help = "The name of the engine (determined from the ID stored in 'WorkEngine') that "
             "performed this work. (May not be available to all Shell components.)",
     .getHandler = get_WorkEngineName},
    {.name = p_WorkEngineAddress,
     .niceName = "Work Engine Address",
     .flags = k_Basic | k_Reported,
     .help = "The last known address of the engine (determined from the ID stored in "
             "'WorkEngine') that performed this work. (May not be available to all Shell "
             "components.)",
     .getHandler = get_WorkEngineAddress},

    {.name = "Job Prioritization",
     .type = Parameter::Separator,
     .flags = k_Basic,
     .help = "Settings that adjust how the job is prioritized against other jobs in the system"},
    {.name = p_Priority,
     .type = Parameter::Int,
     .flags = k_Basic,
     .defaultValue = "50",
     .help = "The job priority",
     .settings = {{Setting::Restriction, "Job Priority"}, {Setting::Range, "0|100"}}},
    {.name = p_Pool,
     .type = Parameter::ID,
     .flags = k_Basic,
     .help = "The job pool",
     .settings = {{Setting::Restriction, "Job Pool"}}},
    {.name = p_WaitForJobID,
     .niceName = "Wait For Job",
     .type = Parameter::TextList,
     .flags = k_Basic | k_PerUnit,
     .help = "The IDs of others Job that this job will depend upon."},
    {.name = p_WaitForWholeJob,
     .niceName = "Wait For Whole Job",
     .type = Parameter::TextList,
     .flags = k_Basic | k_PerUnit,
     .defaultValue = "1",
     .help = "Use 0 to wait for matching work and 1 to wait for the whole job. Fewer items than "
             "in the wait for job ID list will use the last value here for the remainder of the "
             "jobs.",
     .choices = {{"0", "Matching Work"}, {"1", "Whole Job"}}},
    {.name = p_IncludeEngines,
     .niceName = "Include Engines",
     .type = Parameter::TextList,
     .flags = k_Advanced | k_Reported,
     .help = "Comma separated list of Engine or Pool IDs to include on this job"},
    {.name = p_ExcludeEngines,
     .niceName = "Exclude Engines",
     .type = Parameter::TextList,
     .flags = k_Advanced | k_Reported,
     .help = "Comma separated list of Engine or Pool IDs to exclude on this job"},

    {.name = "Job Limits",
     .type = Parameter::Separator,
     .flags = k_MasterOption,
     .help = "Limits on how this job is distributed to the Engines."},
    {.name = p_StaggerCount,
     .niceName = "Stagger Count",
     .type = Parameter::Uint,
     .flags = k_Stagger,
     .help = "Stagger starting only this many workers per stagger timeout period."},
    {.name = p_StaggerStart,
     .niceName = "Stagger Start",
     .type = Parameter::Float,
     .flags = k_Stagger,
     .help = "Stagger start timeout period in seconds"},
    {.name = p_StaggerMode,
     .niceName = "Stagger Mode",
     .type = Parameter::Choice,
     .flags = k_Stagger,
     .help = "How is the staggering applied",
     .choices = {{"", "Stagger all work"},
                 {"1", "Stagger Work on an Engine but not Engines"},
                 {"2", "Stagger Engines but not Work on an Engine"}}},
    {.name = p_UsageLimit,
     .niceName = "Usage Limit",
     .type = Parameter::Int,
     .flags = k_Advanced,
     .help = "Limits the job to the specified number of workers. Use a positive number to limit "
             "to a specific number of workers, or a negative number to limit to a specific number "
             "of engines. Set to 0 to have no limit",
     .choices = {{"0", "No limit"}},
     .settings = {{Setting::Custom, "Work Limit:"},
                  {Setting::CustomDefault, "1"},
                  {Setting::NegativeCustom, "Engine Limit:"},
                  {Setting::NegativeCustomDefault, "1"}}},
    {.name = p_FailureLimit,
     .niceName = "Failure Limit",
     .type = Parameter::Int,
     .flags = k_Advanced,
     .defaultValue = "-1",
     .help = "Limits the number of times that a job can fail on this job. Set to -1 to use the "
             "Master default job limit, 0 to have no limit, or a number to set a specific failure "
             "limit for this job.",
     .choices = {{"-1", "Master Default"}, {"0", "No Limit"}}},
    {.name = p_OvertimeKill,
     .niceName = "Overtime Kill Ratio",
     .type = Parameter::Float,
     .flags = k_Advanced,
     .defaultValue = "15",
     .help = "If a worker goes this many times over the average time for work from this Job, have "
             "Plonix time it out and retry it. Set this to 0 to disable this check. Floating "
             "point numbers are allowed",
     .choices = {{"0", "Disabled"}}},
};

}

void AddStandardJobParameters(Product& product)
{
    // Otherwise adding the first row to an empty product would call this function again.
    const bool addsStandardParameters = product.AddsStandardParameters();
    product.SetStandardParameters(false);
    AddRows(product, k_StandardJobRows);
    product.SetStandardParameters(addsStandardParameters);
}

}
