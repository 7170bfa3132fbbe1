#pragma once

#include <string>

/// Each test process has its own directories and ports, so that tests can run in parallel.
namespace test {

/// Re-executes this program with its machine, user and temporary directories inside a new
/// directory, which is removed when the process exits or is killed. Returns in the re-executed
/// program.
void EnterSandbox(char** arguments);

/// Returns the root of this process's sandbox. Tests may create files here.
std::string Folder();

/// Returns a TCP and UDP port that is reserved for this process until it exits.
int FreePort();

/// Returns the path of the program that is built from `programs/NAME.cpp`.
std::string Program(const std::string& name);

/// A shell script that runs its arguments as a command whose standard output is a pipe that nobody
/// reads any more.
inline constexpr const char* k_ClosePipeScript =
    R"(pipe=$(mktemp -u) && mkfifo "$pipe" && exec 3<>"$pipe" >"$pipe" 3<&- && exec "$@")";

}
