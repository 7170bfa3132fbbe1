#pragma once

#include <atomic>

#include <zelk/application.h>

namespace zelk {

class Thread;

/// Runs an Application: as a console program, as a service, or inside a GUI event loop.
///
/// Start, Go and Stop run on the main thread. The other methods are thread-safe.
class Executable {
public:
    /// A thread that may be older than the object must use GetExecutable.
    static Executable* the_Executable;
    static Executable* GetExecutable() { return std::atomic_ref(the_Executable).load(); }

    explicit Executable(Application* application);
    virtual ~Executable();
    Executable(const Executable&) = delete;
    Executable& operator=(const Executable&) = delete;

    /// Called on the signal-handling thread for Ctrl+C, hangup or termination. Returning true keeps
    /// the program running.
    virtual bool OnInterrupt();
    /// Called on a thread that is exiting because of an unhandled exception. Returning true keeps
    /// the program running.
    virtual bool ThreadException(Thread* thread);
    /// Sets the run level and returns the previous one. Level 0 ends the main loop after the
    /// current iteration.
    virtual int Signal(int level);

    /// Starts the application. Returns true if the main loop should run.
    [[nodiscard]] virtual bool Start(int argc, char** argv);
    /// Runs the main loop.
    virtual void Go();
    virtual void Stop();

    /// Reports a thread's unhandled exception to ThreadException, and ends the main loop if that
    /// returns false.
    static void SetThreadException(Thread* thread);

    int ReturnCode() const { return m_ReturnCode; }
    void ReturnCode(int code) { m_ReturnCode = code; }
    /// Sets the exit code unless it already indicates a failure. A `code` that the OS would
    /// truncate to 0 becomes 98. Does nothing if there is no Executable.
    static void Fail(int code);
    /// Logs an exception that aborted startup, prints why, and sets the exit code. Prints nothing if the
    /// program has only lost the reader of its output.
    static void StartFailed(const std::exception& e);

    bool Running() const { return m_RunLevel > 0; }
    bool IsService() const { return m_Service; }
    bool IsDaemon() const { return IsService(); }

protected:
    std::atomic<int> m_ReturnCode = 0;

private:
    void RunIteration();

    Application* m_Application;
    std::atomic<int> m_RunLevel = 1;
    std::atomic<bool> m_ThreadDied = false;
    std::atomic<bool> m_Service = false;
    bool m_FoldersStarted = false;
};

/// Reads one key from the terminal, without echo and without waiting for Enter. Returns 0 if there
/// is no terminal or the program is asked to stop during the wait.
char GetConsoleKeypress();

}

/// The `main` of every console program.
extern "C" int main(int argc, char** argv);
