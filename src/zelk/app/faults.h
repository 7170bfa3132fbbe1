#pragma once

#include <csignal>
#include <memory>

namespace zelk {

/// Turns hardware faults in our own code (bad address, division by zero, stack overflow) into an
/// Exception on the faulting thread. A fault in other code, or an uncaught exception, writes a
/// crash report and ends the program. Call it once per process.
void InstallFaultHandler();

/// Kills the program in ten seconds, in case the final report deadlocks on a lock that will never
/// be released. If it exits normally before that, its exit code is `exitCode`, or 98 for 0.
void StartReportWatchdog(int exitCode = 0);

/// An alternate signal stack, so that the calling thread can handle a stack overflow. Create it as
/// a local variable of the thread's entry function.
class FaultStack {
public:
    FaultStack();
    ~FaultStack();
    FaultStack(const FaultStack&) = delete;
    FaultStack& operator=(const FaultStack&) = delete;

private:
    std::unique_ptr<char[]> m_Memory;
    stack_t m_Before{};
};

}
