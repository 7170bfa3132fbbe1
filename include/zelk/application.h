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

/// The version of this release, packed as VER_STRING reads it.
inline constexpr unsigned int k_PlonixVersion = 0x401B00F0;
/// 23:59:59 of the day.
extern const Time k_ReleaseDate;

/// The base of every program. A program has one global object of a class derived from it.
///
/// A console program needs nothing else but an Executable over it: the library's `main` starts it,
/// calls Execute again and again, and ends it in order.
class Application {
public:
    static Application* the_Application;

    Signal0<ThreadPolicy::LocalThreaded> RunStarted; // the main loop begins
    Signal0<ThreadPolicy::LocalThreaded> RunFinished; // the main loop has ended
    Signal0<ThreadPolicy::LocalThreaded> Stopped; // after Cleanup: the very last step
    /// Emitted with the open file of a statistics report; receivers append their lines.
    Signal1<FILE*, ThreadPolicy::LocalThreaded> StatisticsReport;

    Application();
    virtual ~Application();
    Application(const Application&) = delete;
    Application& operator=(const Application&) = delete;

    /// Answers the query switches, opens the log, the control pipes and the rest of the frame.
    /// False ends the program; after a failure its exit code says so.
    virtual bool Startup(CommandLine& commandLine);
    /// One turn of the program's work; false ends the main loop.
    virtual bool Execute() = 0;
    virtual void Cleanup();
    /// An exception left Execute (null: one that isn't a std::exception). True goes on.
    virtual bool OnException(const Exception* e);

    const String& AppName() const { return m_Name; }
    const Path& LogDir() const { return m_LogDir; }
    const Time& StartTime() const { return m_StartTime; }
    const String& MachineName() const;

    // The same of the one application object

    static Application* GetApplication() { return the_Application; }
    static const String& GetAppName();
    static const Path& GetLogDir();
    static const String& GetMachineName();
    static const CommandLine& GetCommandLine();

    /// True once Cleanup has begun; false after `timeout` (negative: waits without limit).
    bool Wait(Timeout timeout) const { return m_CleaningUp.Wait(timeout); }

    /// Writes a statistics report; a name without a folder goes to the log folder. Returns the
    /// file, empty when there is none.
    Path ReportStatistics(const Path& file = Path());

    // The control pipe: other programs stop, dump and ask this one through it.

    using PipeHandler = std::function<bool(const String& request)>;

    /// Handles a command of the control pipe, in place of an earlier handler. False leaves it to
    /// the library's own commands. Runs on the pipes' thread.
    void AddPipeHandler(const String& command, const PipeHandler& handler);
    PipeHandler FindPipeHandler(const String& command) const;

    /// False when the request didn't reach the pipe.
    static bool SendRequest(const Path& pipe, const String& request);
    static bool SendShutdownRequest(const Path& pipe) { return SendRequest(pipe, "STOP"); }
    static bool SendLogDumpRequest(const Path& pipe) { return SendRequest(pipe, "DUMP"); }

protected:
    /// Chooses the log folder: sets m_LogDir.
    virtual void SetLogDir(CommandLine& commandLine);
    /// Adds the program's own lines to a statistics report.
    virtual void OnStatistics(FILE* file);

    Path m_LogDir;

private:
    /// True when a switch asked something and it was answered: the program ends.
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

/// The name that the machine has as a number.
unsigned int TheMachineNumber();

/// The end of every program, graphical ones too: writes what logs and streams still hold and leaves
/// without destroying what running threads may use.
[[noreturn]] void EndProgram(int exitCode);

}
