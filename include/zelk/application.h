#pragma once

#include <functional>
#include <mutex>

#include <zelk/commandline.h>
#include <zelk/path.h>
#include <zelk/signal.h>
#include <zelk/time.h>
#include <zelk/trigger.h>

namespace zelk {

class ShutdownPipeThread;

/// The version of this release, in the packed form that VER_STRING decodes.
inline constexpr unsigned int k_PlonixVersion = 0x401B00F0;
/// The last second (23:59:59) of the release day.
extern const Time k_ReleaseDate;

/// The base class of every program. Each program defines one global object of a derived class.
///
/// A console program also defines an Executable for it. The library's `main` then calls Startup,
/// calls Execute in a loop, and calls Cleanup.
///
/// Those three run on the main thread. Wait and the pipe handler functions are thread-safe; so are
/// the accessors once Startup has returned.
class Application {
public:
    static Application* the_Application;

    Signal0<ThreadPolicy::LocalThreaded> RunStarted; // before the main loop
    Signal0<ThreadPolicy::LocalThreaded> RunFinished; // after the main loop
    Signal0<ThreadPolicy::LocalThreaded> Stopped; // after Cleanup, as the last step
    /// Emitted with the open file of a statistics report, to which receivers append their lines.
    Signal1<FILE*, ThreadPolicy::LocalThreaded> StatisticsReport;

    Application();
    virtual ~Application();
    Application(const Application&) = delete;
    Application& operator=(const Application&) = delete;

    /// Handles query switches such as "--version"; otherwise opens the log and the control pipes
    /// and notifies every LibStatic. Returns false if the program should exit. The exit code then
    /// distinguishes a failure from an answered query.
    virtual bool Startup(CommandLine& commandLine);
    /// Runs one iteration of the main loop. Returning false ends the loop.
    virtual bool Execute() = 0;
    virtual void Cleanup();
    /// Called when Execute throws; `e` is null if the exception is not a std::exception. Returning
    /// true continues the main loop.
    virtual bool OnException(const Exception* e);

    const String& AppName() const { return m_Name; }
    const Path& LogDir() const { return m_LogDir; }
    const Time& StartTime() const { return m_StartTime; }
    const String& MachineName() const;

    // Shortcuts to the application object

    static Application* GetApplication() { return the_Application; }
    static const String& GetAppName();
    static const Path& GetLogDir();
    static const String& GetMachineName();
    static const CommandLine& GetCommandLine();

    /// Blocks until Cleanup begins. Returns false on timeout.
    [[nodiscard]] bool Wait(Timeout timeout) const { return m_CleaningUp.Wait(timeout); }

    /// Writes a statistics report and returns its path, or an empty path on failure. A file name
    /// without a directory is placed in the log directory.
    Path ReportStatistics(const Path& file = Path());

    // The control pipe, through which other programs on this machine send commands

    using PipeHandler = std::function<bool(const String& request)>;

    /// Registers the handler for a command, replacing any previous one. Handlers run on the pipe
    /// thread. If one returns false, the library's built-in commands are tried next.
    void AddPipeHandler(const String& command, const PipeHandler& handler);
    PipeHandler FindPipeHandler(const String& command) const;

    /// Returns false if nobody listens on the pipe or its server would refuse this user. There is
    /// no reply, so true does not mean that the command has been executed.
    [[nodiscard]] static bool SendRequest(const Path& pipe, const String& request);
    [[nodiscard]] static bool SendShutdownRequest(const Path& pipe)
    {
        return SendRequest(pipe, "STOP");
    }
    [[nodiscard]] static bool SendLogDumpRequest(const Path& pipe)
    {
        return SendRequest(pipe, "DUMP");
    }

protected:
    /// Chooses the log directory and stores it in m_LogDir.
    virtual void SetLogDir(CommandLine& commandLine);
    /// Appends program-specific lines to a statistics report.
    virtual void OnStatistics(FILE* file);

    Path m_LogDir;

private:
    /// Returns true if the command line was a query, in which case the program exits.
    bool HandleCommandLine(CommandLine& commandLine);
    void OpenLog();
    void OpenControlPipes();

    String m_Name;
    Time m_StartTime;
    CommandLine m_CommandLine;
    Trigger m_CleaningUp;
    bool m_FoldersStarted = false;
    vector<std::shared_ptr<ShutdownPipeThread>> m_ControlPipes;

    mutable std::mutex m_PipeHandlersLock;
    map<String, PipeHandler, String::ciless> m_PipeHandlers;
};

/// Returns a CRC-32 checksum of the computer name.
unsigned int TheMachineNumber();

/// Flushes the logs and standard output, then exits without destroying static objects, which other
/// threads may still be using. Every program ends here, including graphical ones.
[[noreturn]] void EndProgram(int exitCode);

}
