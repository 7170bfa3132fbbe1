#pragma once

#include <gtest/gtest.h>
#include <zelk/commandstring.h>
#include <zelk/process.h>

namespace test {

using namespace zelk;

/// Sends real input to the active window.
inline void UseDesktop(const vector<String>& commands)
{
    vector<String> command = {"xdotool"};
    command.insert(command.end(), commands.begin(), commands.end());
    Process process;
    process.Start(command);
    process.WaitFor();
    EXPECT_EQ(process.Result(), 0) << JoinCommand(command).c_str();
}

}
