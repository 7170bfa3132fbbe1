#include "commandtable.h"

#include "jobcommand.h"
#include "problems.h"
#include "tools/arguments.h"
#include "usagetexts.h"

namespace plonix {
namespace {

struct CommandRow {
    const char* word;
    bool (*read)(const CommandLine&, JobRequest&);
    const CommandFactory& create;
    const char* usage; ///< Continues the line that the word starts.
    const char* heading = ""; ///< What precedes the word in the usage.
};

/// In the order of the usage.
constexpr CommandRow k_Commands[] = {
    {"GetProductInfo", ReadProduct, k_NewProductInfo, k_ProductInfoUsage,
     "To get information about currently installed Products:\n\nJob "},
    {"Query", ReadQuery, k_NewQuery, k_QueryUsage,
     "To get information about all jobs in the system:\n\nJob "},
    {"List", ReadListing, k_NewList, k_ListUsage, "Job "},
    {"Count", ReadListing, k_NewCount, k_CountUsage, "Job "},
    {"Info", ReadInfo, k_NewInfo, k_InfoUsage, "To get information about specific Jobs:\n\nJob "},
    {"History", ReadHistory, k_NewHistory, k_HistoryUsage,
     "To get the history from specific Jobs:\n\nJob "},
    {"Archived", ReadNothing, k_NewArchived, R"( [-Line/-Tab/-Comma] [-Header]
       Lists all archived Jobs.)",
     k_OperationsHeading},
    {"Command", ReadCustomCommand, k_NewCustomCommand, R"( <command>
       Sends the named custom command to the Jobs. Which commands a Job
       understands depends on its Product.
       No parameters can be passed to the command.
       A Job that does not understand the command only notes that in the
       log of this program; nothing is printed, and the exit code does not
       change.)"},
    {"Delete", ReadIDs, k_NewDelete, R"( [<bool>]
       Deletes the Jobs.
       With true, yes or 1, their running work is stopped at once.
       With false, no or 0, or without the argument, their running work is
       allowed to finish.)"},
    {"DeleteArchive", ReadIDs, k_NewDeleteArchive, R"(
       Deletes the archived Jobs with these IDs.)"},
    {"DeleteFinished", ReadAllJobs, k_NewDeleteFinished, R"(
       Deletes all finished Jobs. Takes no IDs.)"},
    {"DispatchLog", ReadIDs, k_NewDispatchLog, R"(
       Prints the dispatch log of the Jobs.)"},
    {"FailedEngines", ReadIDs, k_NewFailedEngines, R"(
       Prints the IDs of the Engines that have active failures on each of
       the Jobs.)"},
    {"Failures", ReadIDs, k_NewFailures, R"(
       Prints the failure counts of the Jobs.)"},
    {"Pause", ReadIDs, k_NewPause, R"(
       Sets the status of the Jobs to Paused.)"},
    {"Preempt", ReadPreempt, k_NewPreempt, R"( [<status>]
       Stops all running work of the Jobs.
       The optional status is a number, and is given to the work that is
       stopped.
       The default is 4, "User Aborted", which puts the work back in the
       queue.)"},
    {"ReportStatus", ReadIDs, k_NewReportStatus, R"(
       Prints the full distribution status message of each of the Jobs, as
       the Master reports it.)"},
    {"ResetFailures", ReadIDs, k_NewResetFailures, R"(
       Resets the failure counts of the Jobs.)"},
    {"Resubmit", ReadIDs, k_NewResubmit, R"(
       Submits the Jobs again, as new Jobs, which keep the dependencies
       between them.)"},
    {"Resume", ReadIDs, k_NewResume, R"(
       Sets the status of the Jobs to Pending, unless they are finished.)"},
    {"Revive", ReadIDs, k_NewRevive, R"(
       Restores the Jobs, if the Master still has them in its archive.)"},
    {"Save", ReadSave, k_NewSave, R"( <filename>
       Saves the Jobs into one Job file, which keeps the dependencies
       between them.
       The file name is required.)"},
    {"Status", ReadStatus, k_NewStatus, R"( <status>
       Sets the status of the Jobs to the given value.)"},
    {"Usurp", ReadUsurp, k_NewUsurp, R"( [<priority>]
       Stops the running work of every Job whose priority is lower than that
       of the named Jobs, or lower than the given priority, which is a number
       from 1 to 100.)"},
    {"WaitFor", ReadWaitFor, k_NewWaitFor, R"(
       Returns only when all of the Jobs have finished or have been deleted.
       The exit code is 1 if one of them failed.)"},
};

Layout ReadLayout(const CommandLine& commandLine)
{
    constexpr std::pair<const char*, Format> k_ByPrecedence[] = {{"Tab", Format::Tab},
                                                                 {"Comma", Format::Comma},
                                                                 {"Line", Format::Line},
                                                                 {"JSON", Format::JSON}};

    const bool header = commandLine.HasSwitch("Header") || commandLine.HasSwitch("Dump");
    for (const auto& [name, format] : k_ByPrecedence) {
        if (commandLine.HasSwitch(name))
            return {format, header};
    }
    return {Format::Line, header};
}

/// Prints the reason if it returns false.
bool ReadSwitches(const CommandRow& row, const CommandLine& commandLine, JobRequest& request)
{
    constexpr const char* k_ForEveryCommand =
        " -Line -Tab -Comma -JSON -Header -Dump -GroupByEngine";

    const String error = CheckSwitches(commandLine, row.usage + String(k_ForEveryCommand));
    if (!error.Empty())
        ReportError(error);
    request.layout = ReadLayout(commandLine);
    return error.Empty() && request.filter.Parse(commandLine);
}

}

bool DetermineCommand(const CommandLine& commandLine, JobRequest& request)
{
    const String word = commandLine.GetArgument(" ", 0);
    const auto row =
        std::ranges::find_if(k_Commands, [&](const CommandRow& row) { return word %= row.word; });
    if (row == std::end(k_Commands))
        return false;

    request.name = row->word;
    request.create = row->create;
    request.showsUsage = ReadSwitches(*row, commandLine, request);
    return request.showsUsage && row->read(commandLine, request);
}

String JobUsage()
{
    String text;
    for (const CommandRow& row : k_Commands)
        text += String(row.heading) + row.word + row.usage + "\n";
    return text + "\nPut any common Plonix application commandline parameters at the end.\n\n"
        + k_CommonSwitchesUsage;
}

}
