#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/pipe.h>
#include <zelk/time.h>

namespace zelk {

/// What child processes throw.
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

/// A child program with everything that it starts.
///
/// The child leads a session of its own: Kill ends every process of it, and the usage figures count
/// them all. Destroying the object leaves the child running. One thread may wait for the child while
/// others read its use or kill it.
class Process {
public:
    enum Option : unsigned int {
        k_InputPipe = 0x1,
        k_OutputPipe = 0x2,
        k_ErrorPipe = 0x4,
        k_AllPipes = 0x7,
        k_ShowWindow = 0x10, // for other platforms
        k_LowPriority = 0x10000000,
        k_IdlePriority = 0x20000000 // wins over k_LowPriority
    };

    /// The result of an object that was never started, and of somebody else's process.
    static constexpr int k_NotStarted = -9001;

    explicit Process(unsigned int options = k_AllPipes);
    /// Starts at once.
    explicit Process(const String& command, unsigned int options = k_AllPipes,
                     const Path& folder = Path());
    /// Stands for a process that runs already, for waiting on it.
    Process(unsigned long processID, bool mayTerminate);
    ~Process();
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    /// Splits the command into arguments and starts it; no shell sees it. A folder that isn't there
    /// is ignored. Throws a ProcessException.
    void Start(const String& command, const Path& folder = Path());
    /// The arguments reach the program as they are.
    void Start(const vector<String>& arguments, const Path& folder = Path());

    bool IsRunning() const;
    void WaitFor();
    /// Ends the child and all that is left in its session; the result is 6. What hangs in the
    /// system, on a dead file server for instance, counts as ended after 5 seconds. A child that has
    /// ended by itself is left alone, with all that it started.
    void Kill();
    /// The exit code, 128 + signal after a death by signal. Throws while the child runs.
    int Result() const;

    unsigned long ProcessID() const;
    static unsigned long CurrentProcessID();
    bool IsCurrentProcess() const { return IsCurrentProcess(ProcessID()); }
    static bool IsCurrentProcess(unsigned long id) { return id == CurrentProcessID(); }
    static bool IsCurrentProcess(const Process* process) { return process->IsCurrentProcess(); }

    unsigned int Options() const;
    bool HasOption(unsigned int bits) const { return Options() & bits; }
    /// Only before the start.
    void SetOptions(unsigned int options);
    int MaxMemoryMB() const;
    /// 0 for no limit. Counts from the next start on.
    void SetMaxMemory(int megabytes);
    LogLevel ExceptionLevel() const;
    void ExceptionLevel(LogLevel level);
    LogLevel StartLogLevel() const;
    void StartLogLevel(LogLevel level);

    /// Null when not asked for. The object keeps them.
    Pipe* InputPipe() const;
    Pipe* OutputPipe() const;
    Pipe* ErrorPipe() const;

    /// Processor time of all processes together.
    Time ProcessorUsage();
    /// In megabytes.
    unsigned int PeakMemoryUsage() const;

    /// Completes a program's path where it needs an ending; true when there is such a program.
    static bool FindExecutable(Path& program);
    /// Also looks a bare name up in the PATH.
    static bool FindExecutableInPATH(Path& program);

private:
    struct State;
    std::unique_ptr<State> m_State;
};

}
