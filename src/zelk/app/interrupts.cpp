#include "app/interrupts.h"

#include <pthread.h>

#include <csignal>
#include <thread>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/executable.h>
#include <zelk/log.h>

#include "app/faults.h"

namespace zelk {
namespace {

constexpr int k_InterruptSignals[] = {SIGINT, SIGQUIT, SIGTERM, SIGHUP};
constexpr float k_SecondsToCleanUp = 10;
constexpr int k_NotResponding = 3;

bool IsIgnored(int number)
{
    struct sigaction now;
    return sigaction(number, nullptr, &now) == 0 && now.sa_handler == SIG_IGN;
}

void OnInterruptSignal(int number)
{
    _CallEntry here;

    Executable* executable = Executable::GetExecutable();
    if (!executable)
        EndProgram(-1);

    if (executable->IsService() && number == SIGHUP)
        return; // a service keeps running when the user logs out

    // The service manager enforces its own stop timeout.
    if (executable->IsService() && number == SIGTERM) {
        LogSystem("Service control has requested termination");
        executable->Signal(0);
        return;
    }

    if (executable->OnInterrupt())
        return;

    executable->Signal(0);
    if (Application::GetApplication()->Wait(k_SecondsToCleanUp))
        return;

    StartReportWatchdog(k_NotResponding); // the hung thread may hold a lock that the report needs
    LogFatal("Interrupt signaled the Executable, but timed out waiting for it to die.");
    Log::DumpAll("<h1>" + Application::GetAppName() + " not responding to interrupt attempt</h1>");
    EndProgram(k_NotResponding);
}

void WaitForInterrupts(sigset_t signals)
{
    for (;;) {
        int number = 0;
        if (sigwait(&signals, &number) == 0)
            OnInterruptSignal(number);
    }
}

}

void InstallInterruptHandler()
{
    // Signals that were ignored at startup, as with `nohup` or a script's background job, stay
    // ignored.
    sigset_t signals;
    sigemptyset(&signals);
    for (int number : k_InterruptSignals) {
        if (!IsIgnored(number))
            sigaddset(&signals, number);
    }

    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    std::thread(WaitForInterrupts, signals).detach();
}

}
