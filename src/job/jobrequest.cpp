#include "jobrequest.h"

#include <plonix/jobstatus.h>
#include <zelk/commandline.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "problems.h"
#include "tools/arguments.h"
#include "tools/output.h"

namespace plonix {
namespace {

/// Returns the words between the command and the first switch.
vector<String> WordsAfterCommand(const CommandLine& commandLine)
{
    vector<String> words = PlainWords(commandLine);
    words.erase(words.begin());
    return words;
}

/// Returns false if the word is not an ID.
bool AddIDs(const String& word, JobRequest& request)
{
    const vector<UID> ids = LeadingIDs(word);
    for (const UID& id : ids) {
        LogDebug("User passed ID: " + id.ToString());
        request.ids.insert(id);
    }
    return !ids.empty();
}

bool ReadRequiredArgument(const CommandLine& commandLine, JobRequest& request, const char* error)
{
    ReadIDs(commandLine, request);
    if (request.argument.Empty())
        ReportError(error);
    return !request.argument.Empty();
}

}

int PreemptStatus(const JobRequest& request)
{
    return request.argument.Empty() ? JobStatus::UserAborted : request.argument.Int();
}

int UsurpPriority(const JobRequest& request)
{
    return std::clamp(request.argument.Int(), 0, 100);
}

bool ReadNothing(const CommandLine&, JobRequest&)
{
    return true;
}

bool ReadAllJobs(const CommandLine&, JobRequest& request)
{
    request.ids = {UID::Full};
    return true;
}

bool ReadListing(const CommandLine& commandLine, JobRequest& request)
{
    for (const String& word : WordsAfterCommand(commandLine)) {
        if (!word.Empty() && !word.StartsWith("-"))
            request.parameterNames.push_back(word);
    }
    return ReadAllJobs(commandLine, request);
}

bool ReadQuery(const CommandLine& commandLine, JobRequest& request)
{
    const String text = commandLine.GetArgument(" ", 1);
    try {
        request.query = QueryFromJSON(text);
        return true;
    } catch (const QueryException& e) {
        LogError("Query invalid" + text);
        LogError(e.Message());
        PrintLine("Query invalid: " + text + "\n" + e.Message());
        return false;
    }
}

bool ReadInfo(const CommandLine& commandLine, JobRequest& request)
{
    for (const String& word : WordsAfterCommand(commandLine)) {
        if (!AddIDs(word, request))
            request.parameterNames.push_back(word);
    }
    return true;
}

bool ReadHistory(const CommandLine& commandLine, JobRequest& request)
{
    for (const String& word : WordsAfterCommand(commandLine))
        AddIDs(word, request);
    request.byEngine = commandLine.HasSwitch("ByEngine") || commandLine.HasSwitch("GroupByEngine");
    if (request.layout.format == Format::Line)
        request.layout.format = Format::Tab;
    if (request.layout.header)
        request.name = "HistoryDump";
    return true;
}

bool ReadProduct(const CommandLine& commandLine, JobRequest& request)
{
    request.argument = commandLine.GetArgument(" ", 1);
    LogDebug("Requested product info for: " + request.argument);
    return true;
}

bool ReadIDs(const CommandLine& commandLine, JobRequest& request)
{
    const vector<String> words = WordsAfterCommand(commandLine);
    for (size_t i = 0; i < words.size(); i++) {
        if (AddIDs(words[i], request))
            continue;
        if (i == 0) {
            request.argument = words[i];
            LogDebug("User passed argument: " + words[i]);
        } else {
            ReportWarning("'" + words[i] + "' is not a valid ID");
        }
    }
    return true;
}

bool ReadSave(const CommandLine& commandLine, JobRequest& request)
{
    if (!ReadRequiredArgument(commandLine, request, "Missing filename to save"))
        return false;
    request.argument = Path(request.argument).ExpandSpecial();
    LogInfo("Will try to save to file: " + request.argument);
    return true;
}

bool ReadPreempt(const CommandLine& commandLine, JobRequest& request)
{
    ReadIDs(commandLine, request);
    LogInfo(SFormat("Will preempt work with status: %d", PreemptStatus(request)));
    return true;
}

bool ReadUsurp(const CommandLine& commandLine, JobRequest& request)
{
    ReadIDs(commandLine, request);
    if (!request.argument.Empty()) {
        LogInfo(SFormat("Usurp priority %d from parameter: ", -UsurpPriority(request))
                + request.argument);
    }
    return true;
}

bool ReadCustomCommand(const CommandLine& commandLine, JobRequest& request)
{
    return ReadRequiredArgument(commandLine, request, "Missing command to use");
}

bool ReadStatus(const CommandLine& commandLine, JobRequest& request)
{
    return ReadRequiredArgument(commandLine, request, "Missing status value to set Jobs to");
}

bool ReadWaitFor(const CommandLine& commandLine, JobRequest& request)
{
    ReadIDs(commandLine, request);
    // Several words can be the output of a listing that has found no jobs.
    if (!request.ids.empty() || WordsAfterCommand(commandLine).size() != 1)
        return true;

    ReportError("'" + request.argument + "' is not a valid ID");
    request.showsUsage = false;
    return false;
}

}
