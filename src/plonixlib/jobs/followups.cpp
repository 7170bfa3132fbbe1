// The events that other events trigger from their destructors.

#include <plonix/engineevents.h>
#include <plonix/job.h>
#include <plonix/workevents.h>
#include <zelk/failure.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// Never throws, because it runs in a destructor.
template <class FollowUp, class Fill>
void TriggerFollowUp(Fill fill, const char* debugLine = nullptr) noexcept
{
    FollowUp event;
    const auto failure = FailureOf([&] {
        fill(event);
        event.Trigger();
        if (debugLine && WouldLog(LogLevel::Debug))
            LogDebug(debugLine);
    });
    if (failure)
        LogError(String("A handler of ") + FollowUp::TypeName() + " failed: " + *failure);
}

void TriggerEngineUpdated(const Engine& engine, const char* debugLine = nullptr)
{
    TriggerFollowUp<EngineUpdatedEvt>([&](Engine& updated) { updated.Clone(engine); }, debugLine);
}

void TriggerUpdates(const WorkEvent& event, const char* jobDebugLine = nullptr,
                    const char* engineDebugLine = nullptr)
{
    if (event.jobModified && event.job)
        TriggerFollowUp<JobUpdatedEvt>([&](JobEvent& updated) { updated.job = event.job; },
                                       jobDebugLine);
    if (event.engineModified)
        TriggerEngineUpdated(event.engine, engineDebugLine);
}

void LogCleanup(const char* eventName, const WorkResultEvent& event)
{
    if (!WouldLog(LogLevel::Debug))
        return;

    const auto unless = [](bool flag) { return flag ? "" : "not "; };
    LogDebug(SFormat("... %s cleaning up: %s (Job %smodified, Engine %smodified, will %spass on",
                     eventName, event.job ? event.job->Name().c_str() : "No Job",
                     unless(event.jobModified), unless(event.engineModified),
                     unless(event.passOn)));
}

template <class Successful, class Unsuccessful, class ResultEvent>
void EndResultEvent(const ResultEvent& event, const char* successfulDebugLine,
                    const char* unsuccessfulDebugLine)
{
    LogCleanup(ResultEvent::TypeName(), event);
    TriggerUpdates(event, "... Triggered JobUpdatedEvt", "... Triggered EngineUpdatedEvt");
    if (!event.passOn || !event.work)
        return;

    const auto copy = [&](WorkResultEvent& followUp) { followUp.Copy(event); };
    const int status = event.work->Status();
    if (event.work->IsFailed(status) || event.work->IsCanceled(status))
        TriggerFollowUp<Unsuccessful>(copy, unsuccessfulDebugLine);
    else
        TriggerFollowUp<Successful>(copy, successfulDebugLine);
}

}

WorkAssignedEvt::~WorkAssignedEvt()
{
    TriggerUpdates(*this);
}

FirstWorkEvt::~FirstWorkEvt()
{
    TriggerUpdates(*this);
}

WorkStartedEvt::~WorkStartedEvt()
{
    TriggerUpdates(*this);
}

WorkPostExecuteEvt::~WorkPostExecuteEvt()
{
    EndResultEvent<WorkPostExecuteSuccessfulEvt, WorkPostExecuteUnsuccessfulEvt>(
        *this, "... Triggered WorkPostExecuteSuccessfulEvt",
        "... Triggered WorkPostExecuteUnsuccessfulEvt");
}

WorkFinishedEvt::~WorkFinishedEvt()
{
    EndResultEvent<WorkFinishedSuccessfulEvt, WorkFinishedUnsuccessfulEvt>(
        *this, "... Triggered WorkFinishedSuccessfulEvt",
        "... Triggered WorkFinsihedUnsuccessfulEvt");
}

EngineOptionUpdatedEvt::~EngineOptionUpdatedEvt()
{
    if (engineModified)
        TriggerEngineUpdated(*this);
}

}
