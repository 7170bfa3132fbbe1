#pragma once

#include <atomic>

#include <zelk/application.h>

namespace zelk {

class Thread;

/// Drives a program: on a console, as a service, or under a graphical program's own event loop.
class Executable {
public:
    static Executable* the_Executable;
    static Executable* GetExecutable() { return the_Executable; }

    explicit Executable(Application* application);
    virtual ~Executable();
    Executable(const Executable&) = delete;
    Executable& operator=(const Executable&) = delete;

    /// An interrupt (Ctrl+C, termination). True means that the program goes on.
    virtual bool OnInterrupt();
    /// A thread dies of an exception; called on that thread. True means that the program goes on.
    virtual bool ThreadException(Thread* thread);
    /// Sets the run level and returns the one before. 0 ends the program after its present turn.
    virtual int Signal(int level);

    /// True when the main loop is to run.
    virtual bool Start(int argc, char** argv);
    /// The main loop.
    virtual void Go();
    virtual void Stop();

    /// For a thread that dies of an exception: asks ThreadException. The main loop ends the program
    /// when the answer is false.
    static void SetThreadException(Thread* thread);

    int ReturnCode() const { return m_ReturnCode; }
    void ReturnCode(int code) { m_ReturnCode = code; }
    /// Lets the program end with `code`, or 98 where that would read as success, unless it has a
    /// code that says failure already. Does nothing without an Executable.
    static void Fail(int code);

    bool Running() const { return m_RunLevel > 0; }
    bool IsService() const { return m_Service; }
    bool IsDaemon() const { return IsService(); }

protected:
    std::atomic<int> m_ReturnCode = 0;

private:
    void Turn();

    Application* m_Application;
    std::atomic<int> m_RunLevel = 1;
    std::atomic<bool> m_ThreadDied = false;
    std::atomic<bool> m_Service = false;
    bool m_FoldersStarted = false;
};

/// Reads one key from the terminal, without echo and without waiting for Enter. 0 when there is no
/// terminal, or when somebody ends the program meanwhile.
char GetConsoleKeypress();

}

/// The `main` of every console program.
extern "C" int main(int argc, char** argv);
