#pragma once

#include <chrono>

#include <farm/fixture/farmprogram.h>

namespace bench {

using namespace std::chrono_literals;
using namespace test;

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

inline Seconds TimeOf(std::invocable auto action)
{
    const Clock::time_point start = Clock::now();
    action();
    return Clock::now() - start;
}

Seconds Median(vector<Seconds> samples);

/// What a running program uses, as the kernel reports it.
struct Usage {
    explicit Usage(const FarmProgram& program);

    Seconds cpu; ///< Since its start, without its children.
    double megabytes; ///< Resident.
    double peakMegabytes;
    size_t threads;
    size_t descriptors;
};

/// Waits until a master has returned its free memory to the OS, and returns what it keeps.
double SettledMegabytes(const FarmProgram& master);

/// Runs a shell command to its end, and returns its output. Throws if it fails.
std::string RunShell(const String& command);

}
