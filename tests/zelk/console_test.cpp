#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>
#include <zelk/console.h>

#include <cstdlib>
#include <filesystem>

#include "support/application.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace zelk;

namespace {

/// Returns what `print` has written to standard output by the time it returns.
template <class Print>
std::string Printed(Print&& print)
{
    internal::CaptureStdout();
    print();
    return internal::GetCapturedStdout();
}

}

TEST(Console, ConvertsCRLFToLF)
{
    EXPECT_EQ(Printed([] {
                  stdOut.PutLine("line");
                  stdOut.Put("a\r\nb\n", Stream::eolCRLF);
                  stdOut.Put(String("c\r\n"));
                  stdOut.PutEOL(Stream::eolCRLF);
              }),
              "line\na\nb\nc\n\n");
    EXPECT_EQ(Printed([] { stdOut.Write("raw\r\n", 5); }), "raw\r\n");
}

TEST(Console, ReadsALine)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const int before = dup(STDIN_FILENO);
    dup2(ends[0], STDIN_FILENO);
    ASSERT_EQ(write(ends[1], "typed\nmore", 10), 10);
    EXPECT_EQ(stdIn.Line(), "typed");
    dup2(before, STDIN_FILENO);
}

TEST(Console, KnowsWhetherItsReaderHasLeft)
{
    int pipeEnds[2];
    int socketEnds[2];
    ASSERT_EQ(pipe(pipeEnds), 0);
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, socketEnds), 0);
    const int before = dup(STDOUT_FILENO);
    for (const auto& [reader, writer] :
         {std::pair(pipeEnds[0], pipeEnds[1]), std::pair(socketEnds[0], socketEnds[1])}) {
        dup2(writer, STDOUT_FILENO);
        const bool closedBefore = IsOutputPipeClosed();
        close(reader);
        const bool closedAfter = IsOutputPipeClosed();
        dup2(before, STDOUT_FILENO);
        EXPECT_FALSE(closedBefore);
        EXPECT_TRUE(closedAfter);
    }
}

TEST(Console, ClosedStreamsAreReopenedOnDevNull)
{
    const std::string worker = test::Program("fileworker") + " streams";
    EXPECT_EQ(std::system((worker + " <&- >&- 2>&-").c_str()), 0);
    EXPECT_NE(std::system((worker + " <&- >&- 2>/dev/zero").c_str()), 0);
}

TEST(Console, ClosesTheStreamsDuringShutdown)
{
    const auto end = [] {
        Application::GetApplication()->Cleanup();

        bool correct = !stdIn.Active() && !stdOut.Active() && !stdErr.Active();
        for (const char* stream : {"/proc/self/fd/0", "/proc/self/fd/1", "/proc/self/fd/2"})
            correct &= std::filesystem::read_symlink(stream) == "/dev/null";
        try {
            stdOut.PutLine("too late");
            correct = false;
        } catch (const StreamException& e) {
            correct &= e.Error() == Err::WrongState;
        }
        _exit(correct ? 0 : 1);
    };
    EXPECT_EXIT(end(), ExitedWithCode(0), "");
}
