#pragma once

#include <csignal>
#include <memory>

namespace zelk {

/// From now on a hardware fault in our own code (a bad address, a division by zero, a full stack)
/// is thrown as an Exception on the thread that made it; one elsewhere ends the program with a
/// crash report, as does an exception that nobody catches. Once in a process.
void InstallFaultHandler();

/// Nobody knows which locks are held for good: ends the program in ten seconds, should a last report
/// not get done. With `exitCode`, or 98 for 0, when the program ends by itself meanwhile.
void LimitReport(int exitCode = 0);

/// The stack on which a fault of the calling thread is handled, for when its own is full. Made on
/// the thread's stack, for as long as the thread runs.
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
