#include <plonix/job.h>
#include <plonix/parameterrows.h>
#include <plonix/product.h>
#include <zelk/log.h>

#include "model/standardparameters.h"

namespace plonix {

namespace {

constexpr int k_EventCommandFlags =
    Parameter::Advanced | Parameter::JobParameter | Parameter::Command;

constexpr ParameterRow k_EventCommandRows[] = {
    {.name = "Work Event Commands",
     .type = Parameter::Separator,
     .flags = k_EventCommandFlags,
     .help = "Event commands that are run on the Engine during the Work life-cycle. Use the "
             "$(Name) variable substitution system to pass values from the job to the command "
             "line."},
    {.name = p_WorkAssignedEvt,
     .niceName = "Work Assigned Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkAssignedEvt. Executed by the Engine when the Master has "
             "requested us to start work. Use the $(Name) variable substitution system to pass "
             "values from the work unit to the command line."},
    {.name = p_FirstWorkEvt,
     .niceName = "First Work Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the FirstWorkEvt. Executed by the Engine the first time work from "
             "a Job is started on the Engine. Use the $(Name) variable substitution system to "
             "pass values from the work unit to the command line."},
    {.name = p_WorkStartedEvt,
     .niceName = "Work Started Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkStartedEvt. Executed by the Engine with the work request "
             "has been accepted and is about to start. Use the $(Name) variable substitution "
             "system to pass values from the work unit to the command line."},
    {.name = p_WorkParameterChangedEvt,
     .niceName = "Work Parameter Changed Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkParameterChangedEvt. Executed by the Engine every time it "
             "detects a change in a work unit's data. Use the $(Name) variable substitution "
             "system to pass values from the work unit to the command line."},
    {.name = p_WorkPostExecuteEvt,
     .niceName = "Work Post-Execute Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkPostExecuteEvt. Executed by the Engine after work has "
             "finished executing, but before reporting the result to the Master. Use the $(Name) "
             "variable substitution system to pass values from the work unit to the command line."},
    {.name = p_WorkPostExecuteSuccessfulEvt,
     .niceName = "Work Post-Execute Successful Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkPostExecuteSuccessfulEvt. Executed by the Engine after "
             "work has finished executing, but before reporting the result to the Master, only if "
             "the result indicates a successful finish. Use the $(Name) variable substitution "
             "system to pass values from the work unit to the command line."},
    {.name = p_WorkPostExecuteUnsuccessfulEvt,
     .niceName = "Work Post-Execute Unsuccessful Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkPostExecuteUnsuccessfulEvt. Executed by the Engine after "
             "work has finished executing, but before reporting the result to the Master, only if "
             "the result indicates an unsuccessful finish. Use the $(Name) variable substitution "
             "system to pass values from the work unit to the command line."},
    {.name = p_WorkFinishedEvt,
     .niceName = "Work Finished Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkFinishedEvt. Executed by the Engine after work has "
             "finished, and been reported to the Master. Use the $(Name) variable substitution "
             "system to pass values from the work unit to the command line."},
    {.name = p_WorkFinishedSuccessfulEvt,
     .niceName = "Work Finished Successful Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkFinishedSuccessfulEvt. Exected by the Engine after the "
             "work has finished and been reported to the Master, but only if the result indicates "
             "a successful finish. Use the $(Name) variable substitution system to pass values "
             "from the work unit to the command line."},
    {.name = p_WorkFinishedUnsuccessfulEvt,
     .niceName = "Work Finished Unsuccessful Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the WorkFinishedUnsuccessfulEvt. Executed by the Engine after the "
             "work has finished and been reported to the Master, but only if the result "
             "indicates an unsuccessful finish. Use the $(Name) variable substitution system to "
             "pass values from the work unit to the command line."},

    {.name = "Job Event Commands",
     .type = Parameter::Separator,
     .flags = k_EventCommandFlags,
     .help = "Event commands that are run on the Master during the Job life-cycle. Use the "
             "$(Name) variable substitution system to pass values from the job to the command "
             "line"},
    {.name = p_JobAssignWorkEvt,
     .niceName = "Job Assign Work Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the JobAssignWorkEvt. Executed by the Master when work is about "
             "to be assigned to an Engine. Use the $(Name) variable substitution system to pass "
             "values from the Job to the command line."},
    {.name = p_JobFirstStartedEvt,
     .niceName = "Job First Started Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the JobFirstStartedEvt. Executed by the Master the first time "
             "work from a Job is executed. Use the $(Name) variable substitution system to pass "
             "values from the Job to the command line."},
    {.name = p_JobFinishedEvt,
     .niceName = "Job Finished Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the JobFinishedEvt. Executed by the Master when all work from a "
             "Job has finished or been permanently canceled. Use the $(Name) variable "
             "substitution system to pass values from the Job to the command line."},
    {.name = p_EngineCleanupEvt,
     .niceName = "Engine Cleanup Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the EngineCleanupEvt. Executed by the Engine when all work from a "
             "Job has finished or been pemanently canceled (like JobFinishedEvt but on the "
             "Engine). Use the $(Name) variable substitution system to pass values from the Job "
             "to the command line."},
    {.name = p_DeleteJobEvt,
     .niceName = "Delete Job Event",
     .flags = k_EventCommandFlags,
     .help = "Event command for the DeleteJobEvt. Executed by the Master when a Job is about to "
             "be deleted from the system. Use the $(Name) variable substitution system to pass "
             "values from the Job to the command line."},
};

}

void Job::FillProduct(Product& product)
{
    AddStandardJobParameters(product);
}

void Job::FillEventCommandInfo(Product& product)
{
    if (product.FindParam(p_WorkAssignedEvt))
        LogDebug("Not adding Event commands a second time");
    else
        AddRows(product, k_EventCommandRows);
}

void Job::UpdateTypes(Product& product)
{
    for (const char* name : {p_WaitForJobID, p_WaitForWholeJob})
        product.GetMutableParam(name).SetType(Parameter::TextList);
}

}
