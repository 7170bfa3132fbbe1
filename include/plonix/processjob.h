#pragma once

#include <plonix/job.h>
#include <plonix/processnames.h>
#include <zelk/guarded.h>
#include <zelk/lazy.h>

namespace plonix {

class ErrorDetector;
class ProcessWatcher;

/// A job whose units of work each run one program.
///
/// A job class supplies a distributor and CreateCommandLine. Execute calls the hooks in this order:
/// PreExecute, CreateCommandLine, GetLatestExecutable (if the program is missing),
/// CreateProcessObject, OnProcessSpawned, OnProcessEnded, CheckResult. ProcessLine runs on the watcher
/// thread, from the start of the program until before CheckResult.
///
/// Interrupt and changes to the values may come from any thread while Execute runs.
class ProcessJob : public Job {
public:
    ~ProcessJob() override;

    /// Appends the parameters and commands that are listed in processnames.h.
    static void FillProduct(Product& product);

    /// Runs the program, captures its output, enforces the limits and reports the usage. Exceptions
    /// from PreExecute propagate; later ones fail the unit. The job must be owned by a shared pointer.
    int Execute() override;
    /// Kills the program with its descendants, or keeps it from starting. The latest status becomes
    /// the result of Execute, even if the program has already exited.
    void Interrupt(int status) override;
    /// Adds the priority and the memory limit.
    std::shared_ptr<ProcessInfo> CreateProcessObject() override;
    /// Returns null unless the program has been started. Valid until Execute returns, so only the
    /// hooks may use it.
    Process* GetProcess() const;

    /// Handles `c_Output` and `c_OutputTrunc`. `data` is a `TCPSocket*`, which gets connected to the
    /// running unit's output. Throws if that fails.
    bool ProcessCommand(const String& command, void* data) override;
    /// Sums the elapsed times of the units.
    String OnChildChange(const Job& unit, const String& name, const String& value) override;
    void UpdateFromParent(const Job& parent) override;
    bool SetParameter(const String& name, const String& value) override;

    // Hooks

    /// Returns false to fail the unit without starting anything.
    virtual bool PreExecute();
    /// Sets `executable`, and returns a command line that starts with `executable.Enquote()`.
    virtual String CreateCommandLine(Path& executable) = 0;
    /// Searches with the product's "FindExecutableLinux" defaults. Empty if nothing is installed.
    virtual String GetLatestExecutable();
    /// May block, for example to write to the program's input. That is closed afterwards, so that the
    /// program cannot wait for an answer.
    virtual void OnProcessSpawned() {}
    /// Called however the program has ended. ProcessLine may not have received its last lines yet.
    virtual void OnProcessEnded() {}
    /// Receives each line of standard output and standard error, without its line ending. After an
    /// exception, it receives no more lines.
    virtual void ProcessLine(const String& line);
    /// Returns the unit's status. Not called if the unit was interrupted or broke a limit.
    virtual int CheckResult(int exitCode);
    /// Returns the directory that "StartDirectory" names, or an empty path. Execute always starts
    /// the program in the result of this class's version.
    virtual Path DetermineStartDirectory() const;

    /// Returns the file ROOT/BASE/PROGRAM with the highest version in BASE, or an empty path.
    ///
    /// A base without a wildcard gets a trailing '*'; the version starts at its first wildcard.
    /// `program` may list several names, separated by commas. Wildcards ignore case. A result is
    /// cached for an hour. Thread-safe.
    static Path FindLatestExecutable(const vector<String>& roots, const vector<String>& bases,
                                     const Path& program);

protected:
    ProcessJob();
    /// The copy shares the running program.
    ProcessJob(const ProcessJob& other);

    /// Mounts the network resources that are missing. Returns false, with a note, if one fails.
    virtual bool ValidateResources();
    /// Returns the result of CreateCommandLine, with a missing program replaced by the one from PATH
    /// or GetLatestExecutable.
    String CreateRealCommandLine();
    /// Replaces the references in a part of the command line, with ExpandCommand.
    String FormatCommand(const String& text) const;
    /// Returns what "$(parameter)" stands for in a command line. Quotes in the parameter's own
    /// references change no other arguments.
    String FormatCommandOf(const String& parameter) const;

    /// Returns 0 if there was no interrupt.
    int InterruptStatus() const { return m_Run.Lock()->interruptStatus; }

    /// Logs a warning and reports it as "LastError".
    void ReportFailure(const String& reason);

    /// Whether output lines are tested for errors.
    bool AllowProcessError() const;
    /// Returns true if the line is an error that is not ignored; the unit then fails.
    bool DetectErrorLine(const String& line);
    /// Reports the line as "LastError" and fails the unit, unless error detection is off.
    void ProcessErrorLine(const String& line);
    /// Whether an ignored error also excuses the exit code.
    virtual bool ExcusesExitCode() const;
    /// Returns whether a program that ends with this code may have succeeded.
    bool AcceptsExitCode(int exitCode) const;
    /// Whether ProcessErrorLine has failed the unit.
    bool ErrorSeen() const { return m_ErrorSeen; }

private:
    friend void InstallProcessJobHandlers();

    struct Run {
        std::shared_ptr<ProcessInfo> process; // null unless the program has been started
        int interruptStatus = 0;
    };

    int RunProgram(const String& commandLine, const String& title);
    void StartProgram(const std::shared_ptr<ProcessInfo>& info, const String& commandLine);
    int DecideStatus(Process& process, const ProcessWatcher& watcher, float minimumTime);

    Guarded<Run> m_Run;
    std::atomic<bool> m_ErrorSeen = false;
    Lazy<ErrorDetector> m_Errors; // only a unit that runs needs one
};

}
