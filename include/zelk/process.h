#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/pipe.h>
#include <zelk/time.h>
#include <zelk/timeout.h>

namespace zelk {

/// The exception that Process throws.
class ProcessException : public Exception {
public:
    ProcessException(const String& module, const String& method, int error, const String& message,
                     int osError = 0, const String& debugMessage = String::Null,
                     LogLevel level = LogLevel::Error);
    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, int osError = 0,
                                   const String& debugMessage = String::Null,
                                   LogLevel level = LogLevel::Error);
};

/// A child process and its descendants.
///
/// The child leads its own session. Kill terminates every process in that session, and the usage
/// figures cover all of them. Destroying the object leaves the child running.
///
/// Thread-safe once Start has returned: one thread may wait for the child while others query or
/// kill it. Each pipe must be used by one thread at a time.
class Process {
public:
    enum Option : unsigned int {
        k_InputPipe = 0x1,
        k_OutputPipe = 0x2,
        k_ErrorPipe = 0x4,
        k_AllPipes = 0x7,
        k_ShowWindow = 0x10, // has no effect on Linux
        /// Kills the child's process group if this process dies, even by SIGKILL, while the child
        /// is running, and the rest of its session if the child ends with an error or a signal.
        k_KillWithParent = 0x1000,
        k_LowPriority = 0x10000000,
        k_IdlePriority = 0x20000000 // takes precedence over k_LowPriority
    };

    /// The Result of a process that was never started, or was not started by this object.
    static constexpr int k_NotStarted = -9001;

    explicit Process(unsigned int options = k_AllPipes);
    /// Starts the command immediately.
    explicit Process(const String& command, unsigned int options = k_AllPipes,
                     const Path& folder = Path());
    /// Attaches to an existing process, in order to wait for it or kill it.
    Process(unsigned long processID, bool mayTerminate);
    ~Process();
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    /// Splits the command with SplitCommand and starts it, without a shell. `folder` is the working
    /// directory; it is ignored if it does not exist. Throws a ProcessException.
    void Start(const String& command, const Path& folder = Path());
    /// Passes the arguments to the program unchanged.
    void Start(const vector<String>& arguments, const Path& folder = Path());

    [[nodiscard]] bool IsRunning() const;
    /// Blocks until the child has exited.
    void WaitFor();

    /// What ended a call of WaitForActivity. Several fields can be true at once.
    struct Activity {
        bool output = false; // OutputPipe has data, so one Read will not block
        bool error = false; // the same for ErrorPipe
        bool exited = false; // the child is not running
        bool interrupted = false; // InterruptWait was called
    };
    /// Blocks until the child writes to either output pipe or exits, InterruptWait is called, or the
    /// timeout expires. Call it on the thread that reads the pipes.
    ///
    /// A pipe that reaches end of file also ends the wait, once: it is closed, and its IsUsable
    /// becomes false. If `exited` is true and neither pipe has data, the caller has read everything
    /// that the child wrote, even if descendants still hold the pipes open.
    [[nodiscard]] Activity WaitForActivity(Timeout timeout = Timeout::Infinite());
    /// Ends the current call of WaitForActivity, or the next one if none is in progress.
    void InterruptWait();

    /// Kills every process in the child's session and sets the result to 6. A process that is stuck
    /// in the kernel, for example on a dead file server, counts as exited after 5 seconds. If the
    /// child has already exited, its descendants are left running.
    void Kill();
    /// Returns the exit code, or 128 plus the number of the fatal signal. Throws a ProcessException
    /// if the child is still running.
    int Result() const;

    unsigned long ProcessID() const;
    static unsigned long CurrentProcessID();
    bool IsCurrentProcess() const { return IsCurrentProcess(ProcessID()); }
    static bool IsCurrentProcess(unsigned long id) { return id == CurrentProcessID(); }
    static bool IsCurrentProcess(const Process* process) { return process->IsCurrentProcess(); }

    unsigned int Options() const;
    bool HasOption(unsigned int bits) const { return Options() & bits; }
    /// Throws a ProcessException after Start.
    void SetOptions(unsigned int options);
    int MaxMemoryMB() const;
    /// Limits the memory of each process, from the next Start on. 0 means no limit.
    void SetMaxMemory(int megabytes);
    LogLevel ExceptionLevel() const;
    void ExceptionLevel(LogLevel level);
    LogLevel StartLogLevel() const;
    void StartLogLevel(LogLevel level);

    /// These return null before Start or without the corresponding option. The Process owns them.
    Pipe* InputPipe() const;
    Pipe* OutputPipe() const;
    Pipe* ErrorPipe() const;

    /// Returns the total CPU time of the session.
    Time ProcessorUsage();
    /// Returns the session's peak memory use in megabytes.
    unsigned int PeakMemoryUsage() const;

    /// Returns whether `program` is an executable file. Only other platforms add an extension.
    [[nodiscard]] static bool FindExecutable(Path& program);
    /// Like FindExecutable, but searches PATH for a bare name and replaces it with the full path.
    [[nodiscard]] static bool FindExecutableInPATH(Path& program);

private:
    struct State;
    std::unique_ptr<State> m_State;
};

}
