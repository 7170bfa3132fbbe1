#pragma once

#include <string>

/// Each test process has folders and ports of its own, so that tests run side by side.
namespace test {

/// Starts this program again with its machine, user and temporary folders in a new one,
/// which goes when the process has ended, however it ends. Returns when that is done.
void EnterSandbox(char** arguments);

/// The folder that holds this process's others. Files may be put here.
std::string Folder();

/// A port, for TCP and UDP, that no other test gets before this process has ended.
int FreePort();

/// The path of the program that is built from `programs/NAME.cpp`.
std::string Program(const std::string& name);

}
