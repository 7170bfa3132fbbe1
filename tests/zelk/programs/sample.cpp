// A minimal console program: an Application and its Executable. It prints "running", performs the
// actions listed after "-Do", and then keeps running until it is stopped.

#include <cxxabi.h>
#include <zelk/application.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/process.h>
#include <zelk/singleinstancer.h>
#include <zelk/thread.h>

#include <cstdlib>
#include <cstring>
#include <functional>
#include <stdexcept>
#include <thread>

using namespace zelk;

namespace {

void ThrowException()
{
    Exception::Throw("Sample", "ThrowException", 1, "It went wrong", EIO);
}

void ThrowStandardException()
{
    throw std::runtime_error("Something went wrong");
}

void ThrowNumber()
{
    throw 1;
}

void ReadBadAddress()
{
    volatile long address = 8;
    *reinterpret_cast<volatile int*>(address);
}

/// Causes a fault inside the C library.
void FaultInLibc()
{
    volatile long address = 8;
    volatile size_t length = strlen(reinterpret_cast<const char*>(address));
    static_cast<void>(length);
}

void ThrowOnForeignThread()
{
    std::thread(ThrowException).join();
}

void LogManyLines()
{
    for (int i = 0; i < 10'000; ++i)
        LogInfo(SFormat("line %d", i));
    stdOut.PutLine("logged");
}

/// Sleeps for longer than any shutdown timeout.
void Hang()
{
    Platform::Sleep(3600);
}

/// Starts a shell that starts another process, and prints the IDs of both. Neither the Process
/// object nor the starting thread outlives this call.
template <unsigned int options>
void StartTree()
{
    std::thread([] {
        Process shell(options | Process::k_OutputPipe);
        shell.Start(vector<String>{"sh", "-c", "sleep 200 & echo $!; wait"});
        InStream output;
        output.Attach(shell.OutputPipe());
        stdOut.PutLine(output.Line());
        stdOut.PutLine(SFormat("%lu", shell.ProcessID()));
    }).join();
}

class Worker final : public Thread {
public:
    explicit Worker(void (*function)()) : Thread("Worker"), m_Function(function) { Start(); }

private:
    bool Execute() override
    {
        m_Function();
        return false;
    }

    void (*m_Function)();
};

template <void (*function)()>
void OnThread()
{
    Worker worker(function);
    worker.WaitFor();
}

struct Action {
    const char* name;
    void (*function)();
};

constexpr Action k_Actions[] = {
    {"throw", ThrowException},
    {"throw-standard", ThrowStandardException},
    {"throw-number", ThrowNumber},
    {"fault", ReadBadAddress},
    {"foreign-fault", FaultInLibc},
    {"abort", abort},
    {"pure-call", abi::__cxa_pure_virtual},
    {"thread-throw-number", OnThread<ThrowNumber>},
    {"thread-fault", OnThread<ReadBadAddress>},
    {"foreign-thread-throw", ThrowOnForeignThread},
    {"log", LogManyLines},
    {"info", [] { LogInfo("A line"); }},
    {"print", [] { stdOut.PutLine("A line"); }},
    {"hang", Hang},
    {"start-tree", StartTree<0>},
    {"start-dependent-tree", StartTree<Process::k_KillWithParent>},
    {"keypress", [] { GetConsoleKeypress(); }},
};

void Do(const String& action)
{
    for (const Action& row : k_Actions) {
        if (action == row.name)
            row.function();
    }
}

class Sample final : public Application {
    bool Startup(CommandLine& commandLine) override
    {
        if (!Application::Startup(commandLine))
            return false;
        Do(commandLine.GetArgument("FailToStart", 0));
        if (commandLine.HasSwitch("Lock") && !m_Lock.Create(commandLine.GetArgument("Lock", 0))) {
            Executable::Fail(0);
            return false;
        }
        return true;
    }

    bool Execute() override
    {
        const String action = GetCommandLine().GetArgument("Do", m_Iterations++);
        if (m_Iterations == 1)
            stdOut.PutLine("running");
        if (action == "return")
            return false;
        Do(action);
        Platform::Sleep(0.01F);
        return true;
    }

    void Cleanup() override
    {
        if (GetCommandLine().HasSwitch("FailToStop"))
            ThrowException();
        Application::Cleanup();
    }

    SingleInstancer m_Lock;
    int m_Iterations = 0;
};

Sample s_Sample;
Executable s_Executable(&s_Sample);

}
