#include <gtest/gtest.h>
#include <pty.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>
#include <zelk/executable.h>

#include "support/sandbox.h"

namespace {

bool IsEchoing(int terminal)
{
    termios state;
    return tcgetattr(terminal, &state) == 0 && state.c_lflag & ECHO;
}

}

TEST(Keypress, IsReadWithoutEchoAndEnter)
{
    int terminal = -1;
    const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
    ASSERT_GE(child, 0);
    if (child == 0) {
        const char key = zelk::GetConsoleKeypress();
        _exit(IsEchoing(STDIN_FILENO) ? key : 0);
    }

    while (IsEchoing(terminal))
        usleep(1000);
    EXPECT_EQ(write(terminal, "k", 1), 1);
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(WEXITSTATUS(status), 'k');
    close(terminal);
}

TEST(Keypress, WaitEndsWhenTheProgramIsStopped)
{
    const std::string program = test::Program("sample");
    const std::string logs = test::Folder() + "/logs";
    int terminal = -1;
    const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
    ASSERT_GE(child, 0);
    if (child == 0) {
        execl(program.c_str(), program.c_str(), "-Do", "keypress", "-LogFolder", logs.c_str(),
              nullptr);
        _exit(127);
    }

    while (IsEchoing(terminal))
        usleep(1000);
    EXPECT_EQ(write(terminal, "\x03", 1), 1); // Ctrl+C
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(IsEchoing(terminal));
    close(terminal);
}

TEST(Keypress, ReturnsZeroWithoutATerminal)
{
    const pid_t child = fork();
    if (child == 0) {
        setsid();
        _exit(zelk::GetConsoleKeypress());
    }
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
}
