#include <plonix/jobeventhandler.h>

#include <unordered_map>

#include <plonix/appqueries.h>
#include <plonix/firstwork.h>
#include <plonix/job.h>
#include <plonix/localcopies.h>
#include <plonix/workevents.h>
#include <zelk/adaptivemutex.h>
#include <zelk/application.h>
#include <zelk/failure.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include "base/idlocks.h"
#include "eventcommand.h"

namespace plonix {

namespace {

struct WatchedJob {
    std::weak_ptr<Job> job;
    const Job* address; // identifies the object during its destruction, when `job` has expired
    unsigned int events;
};

struct JobEventState {
    Guarded<std::unordered_map<UID, WatchedJob>, AdaptiveMutex> watched;
    IDLocks parameterChange; // by unit, while its command is being started
};

JobEventState& EventState()
{
    static auto& state = *new JobEventState;
    return state;
}

std::shared_ptr<Job> FindWatchedJob(const std::shared_ptr<Job>& subject, Job::EventBit event)
{
    if (!subject)
        return nullptr;

    const UID id = subject->ID();
    const auto watched = EventState().watched.Lock();
    const auto entry = watched->find(id);
    if (entry == watched->end() || !(entry->second.events & event))
        return nullptr;
    return entry->second.job.lock();
}

/// Runs the command of the registered object that has the ID of `subject`.
void RouteJobEvent(const std::shared_ptr<Job>& subject, Job::EventBit event)
{
    if (const auto job = FindWatchedJob(subject, event))
        RunEventCommand(*job, event, subject->ID());
}

template <class WorkEventType>
void RouteToUnit(Receiver* receiver, Job::EventBit bit)
{
    WorkEventType::AddHandler(receiver,
                              [bit](WorkEventType& event) { RouteJobEvent(event.work, bit); });
}

void RouteFirstWork(FirstWorkEvt& event)
{
    const auto job = FindWatchedJob(event.job, Job::k_OnFirstWork);
    const auto& subject = AppQueries::Current().IsTheMaster() ? event.job : event.work;
    if (job && subject)
        RunEventCommand(*job, Job::k_OnFirstWork, subject->ID());
}

/// Returns whether `command` is the first-work command that has succeeded.
bool HasSucceeded(const String& command, const Path& marker)
{
    String succeeded;
    const auto failure = FailureOf([&] {
        if (File::Exists(marker))
            InFile(marker, /*useAltFolders=*/false, -1, /*binaryString=*/true).Get(succeeded);
    });
    return !failure && succeeded == command;
}

void MarkAsSucceeded(const String& command, const Path& marker)
{
    const auto failure = FailureOf([&] {
        ReplaceFile(marker, [&](OutFile& out) { out.Put(command); }, /*binaryString=*/true);
    });
    if (failure)
        LogWarning("The next unit will run the first-work command again: " + *failure);
}

/// Runs the job's first-work command unless it has succeeded on this machine. Returns false if the
/// unit cannot start.
bool RunJobsFirstWork(const Job& job, const std::shared_ptr<Job>& unit)
{
    // Read anew each time, because a user can correct it while the unit waits for another.
    const auto currentCommand = [&] { return unit->GetParameterString(p_FirstWorkEvt); };
    if (currentCommand().Empty())
        return true;

    const Path marker = job.GetJobLocalFolder() / localcopies::k_FirstWorkMarker;
    const auto run = [&] {
        const String command = currentCommand();
        // Any report ends the master's wait for the start, and copying textures can take longer.
        unit->DoWorkParameterChange(p_Note, "Running the command for 'FirstWorkEvt'");
        RouteJobEvent(unit, Job::k_OnFirstWork);
        if (unit->IsStarted())
            MarkAsSucceeded(command, marker);
    };
    return CompleteFirstWork(*unit, [&] { return HasSucceeded(currentCommand(), marker); }, run);
}

void RouteWorkStarted(WorkStartedEvt& event)
{
    const bool mayBeFirst = AppQueries::Current().IsAnEngine() && event.job && event.work;
    if (!mayBeFirst || RunJobsFirstWork(*event.job, event.work))
        RouteJobEvent(event.work, Job::k_OnWorkStarted);
}

void RouteWorkParameterChanged(WorkParameterChangedEvt& event)
{
    const auto unit = FindWatchedJob(event.job, Job::k_OnWorkParameterChanged);
    if (!unit || unit->ID() != event.job->ID()
        || unit->GetParameterString(p_WorkParameterChangedEvt).Empty())
        return;

    unit->SetParameter(event.name, event.value);
    if (const IDLocks::Hold hold{EventState().parameterChange, unit->ID(), {}})
        RunEventCommand(*unit, Job::k_OnWorkParameterChanged, unit->ID());
    else
        LogDebug("... Event processing stopped by recursive call");
}

void RouteFinishedJob(FinishedJobEvt& event)
{
    const bool isEngine = AppQueries::Current().IsAnEngine();
    RouteJobEvent(event.job, isEngine ? Job::k_OnEngineCleanup : Job::k_OnJobFinished);
}

}

void Job::SetEventHandlers(unsigned int events)
{
    const UID id = events == k_NoEvents ? UID::Null : ID();

    const auto watched = EventState().watched.Lock();
    const auto previous = watched->find(m_EventID);
    if (previous != watched->end() && previous->second.address == this)
        watched->erase(previous);

    m_EventID = id;
    if (id)
        (*watched)[id] = {weak_from_this(), this, events};
}

JobEventHandler::JobEventHandler()
{
    const AppQueries& app = AppQueries::Current();
    if (app.IsMasterComponentProcess() || app.IsAnEngine())
        ConnectEventCommands();

    // Connected last, because a finished job's command may refer to its directory.
    FinishedJobEvt::AddHandler(this, [](FinishedJobEvt& event) {
        if (event.job)
            localcopies::RemoveFolder(event.job->ID());
    });
    localcopies::WatchExisting();
}

JobEventHandler::~JobEventHandler()
{
    DisconnectAll();
    EventState().watched.Lock()->clear();
    localcopies::StopWatching();
}

size_t JobEventHandler::WatchedJobCount()
{
    return EventState().watched.Lock()->size();
}

void JobEventHandler::ConnectEventCommands()
{
    RouteToUnit<WorkAssignedEvt>(this, Job::k_OnWorkAssigned);
    WorkStartedEvt::AddHandler(this, RouteWorkStarted);
    FirstWorkEvt::AddHandler(this, RouteFirstWork);
    WorkParameterChangedEvt::AddHandler(this, RouteWorkParameterChanged);
    RouteToUnit<WorkPostExecuteEvt>(this, Job::k_OnWorkPostExecute);
    RouteToUnit<WorkPostExecuteSuccessfulEvt>(this, Job::k_OnWorkPostExecuteSuccessful);
    RouteToUnit<WorkPostExecuteUnsuccessfulEvt>(this, Job::k_OnWorkPostExecuteUnsuccessful);
    RouteToUnit<WorkFinishedEvt>(this, Job::k_OnWorkFinished);
    RouteToUnit<WorkFinishedSuccessfulEvt>(this, Job::k_OnWorkFinishedSuccessful);
    RouteToUnit<WorkFinishedUnsuccessfulEvt>(this, Job::k_OnWorkFinishedUnsuccessful);
    FinishedJobEvt::AddHandler(this, RouteFinishedJob);
    DeletingJobEvt::AddHandler(
        this, [](DeletingJobEvt& event) { RouteJobEvent(event.job, Job::k_OnDeletingJob); });

    if (Application* application = Application::GetApplication())
        application->StatisticsReport.Connect(this, &JobEventHandler::ReportStatistics);
}

void JobEventHandler::ReportStatistics(FILE* out)
{
    fprintf(out, "JobEventHandler has %zu watched jobs\n\n", WatchedJobCount());
}

}
