#pragma once

#include <functional>

#include <zelk/exception.h>

namespace zelk {
class Process;
}

namespace plonix {
using namespace zelk;

class Job;

enum class CommandWait {
    Never,
    Always,
    UnlessGivenUp ///< Not if the job has failed or was canceled permanently.
};

/// Limits the event commands that the current thread waits for while this object exists.
///
/// `whyEnd` is called several times a second. As soon as it returns a reason, the command is killed
/// and counts as failed. A thread can have one limit at a time.
class CommandLimit {
public:
    using WhyEnd = std::function<String()>;

    explicit CommandLimit(WhyEnd whyEnd);
    ~CommandLimit();
    CommandLimit(const CommandLimit&) = delete;
    CommandLimit& operator=(const CommandLimit&) = delete;

private:
    friend class EventProcess;

    const WhyEnd m_WhyEnd;
};

/// The process of one event command, whether the command belongs to a job or to an engine.
///
/// A command that is waited for and fails makes the job Unsuccessful. Other failures are only logged.
/// Not thread-safe; the job's EventProcessStarted signal lets another thread kill the process.
class EventProcess {
public:
    struct Command {
        vector<String> arguments;
        bool holdsSecret; ///< If so, the arguments must not be logged or shown.
    };

    /// `event` is the name for messages.
    EventProcess(Job& job, const char* event, CommandWait wait)
        : m_Job(job),
          m_Event(event),
          m_Wait(wait)
    {
    }

    /// Replaces the references to the job's parameters, with ExpandArguments.
    Command Expand(const String& command) const;
    /// Starts the command in the job's environment. Throws if it cannot be started.
    void Run(const Command& command);
    /// Reports an exception from Expand or Run.
    void ReportException(const Exception& e);

private:
    bool MustWait() const;
    int WaitForResult(Process& process);
    void WaitForEnd(Process& process);
    void ReportNonZeroResult();

    Job& m_Job;
    const char* const m_Event;
    const CommandWait m_Wait;
};

}
