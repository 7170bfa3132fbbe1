#pragma once

#include <memory>

#include <plonix/query.h>

#include "formats.h"
#include "jobfilter.h"

namespace plonix {

class JobCommand;
class ToolApp;
struct JobRequest;

/// Creates the object that carries out a command. Both arguments must outlive it.
using CommandFactory = std::unique_ptr<JobCommand> (*)(ToolApp& app, const JobRequest& request);

/// What the command line asks for.
struct JobRequest {
    String name; ///< Of the command, for the log.
    CommandFactory create = nullptr;

    set<UID> ids; ///< UID::Full stands for all jobs.
    String argument;
    vector<String> parameterNames;
    JobFilter filter;
    Query query;

    Layout layout;
    bool byEngine = false;
    /// Whether the usage text follows if the line is refused. Scripts could take its lines for IDs.
    bool showsUsage = true;
};

/// The status that Preempt gives to the stopped work.
int PreemptStatus(const JobRequest& request);
/// The priority that Usurp was given, from 1 to 100; 0 if the named jobs decide.
int UsurpPriority(const JobRequest& request);

// Each of these reads the rest of the command line for some commands. They print the reason if they
// return false.

bool ReadNothing(const CommandLine& commandLine, JobRequest& request);
bool ReadAllJobs(const CommandLine& commandLine, JobRequest& request);
bool ReadListing(const CommandLine& commandLine, JobRequest& request);
bool ReadQuery(const CommandLine& commandLine, JobRequest& request);
bool ReadInfo(const CommandLine& commandLine, JobRequest& request);
bool ReadHistory(const CommandLine& commandLine, JobRequest& request);
bool ReadProduct(const CommandLine& commandLine, JobRequest& request);
/// Job IDs, optionally preceded by one argument. The remaining functions also check the argument.
bool ReadIDs(const CommandLine& commandLine, JobRequest& request);
bool ReadSave(const CommandLine& commandLine, JobRequest& request);
bool ReadPreempt(const CommandLine& commandLine, JobRequest& request);
bool ReadUsurp(const CommandLine& commandLine, JobRequest& request);
bool ReadCustomCommand(const CommandLine& commandLine, JobRequest& request);
bool ReadStatus(const CommandLine& commandLine, JobRequest& request);
bool ReadWaitFor(const CommandLine& commandLine, JobRequest& request);

}
