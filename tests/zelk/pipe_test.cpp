#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>
#include <zelk/pipe.h>

#include <chrono>
#include <thread>

#include "support/application.h"
#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

int WriteText(Pipe& pipe, const std::string& text)
{
    return pipe.Write(reinterpret_cast<const unsigned char*>(text.data()),
                      static_cast<int>(text.size()));
}

std::string ReadText(Pipe& pipe)
{
    unsigned char buffer[100];
    const int count = pipe.Read(buffer, sizeof buffer);
    return std::string(buffer, buffer + count);
}

bool IsOpen(int descriptor)
{
    return fcntl(descriptor, F_GETFD) >= 0;
}

TEST(Pipe, CarriesBytesUntilTheWriterCloses)
{
    Pipe pipe;
    EXPECT_FALSE(pipe.IsUsable());
    EXPECT_FALSE(pipe.Poll(0));

    pipe.BeginUsing();
    EXPECT_TRUE(pipe.IsUsable());
    EXPECT_FALSE(pipe.Poll(0));
    EXPECT_EQ(WriteText(pipe, "frame 1\n"), 8);
    EXPECT_TRUE(pipe.Poll(0));

    pipe.CloseWrite();
    EXPECT_TRUE(pipe.Poll(0)) << "buffered data must remain readable";
    EXPECT_EQ(ReadText(pipe), "frame 1\n");
    EXPECT_EQ(ReadText(pipe), "") << "end of file";

    EXPECT_FALSE(pipe.Poll(60)) << "Poll must return at end of file";
    EXPECT_FALSE(pipe.IsUsable());

    pipe.SetReadHandle(open("/dev/null", O_RDONLY | O_CLOEXEC));
    EXPECT_FALSE(pipe.Poll(60)) << "a device without FIONREAD counts as closed";
    EXPECT_FALSE(pipe.IsUsable());
    EXPECT_THAT(test::Logged(),
                AllOf(HasSubstr("PeekNamedPipe returned Broken Pipe. Pipe has closed.\r\n"),
                      HasSubstr("PeekNamedPipe returned Invalid Function. Pipe has closed.\r\n")));
}

TEST(Pipe, PollWaitsForData)
{
    Pipe pipe;
    Pipe closed; // like the pipe of a child that has closed its output
    pipe.BeginUsing();
    for (const Pipe* silent : {&pipe, &closed}) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_FALSE(silent->Poll(0.05f));
        EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));
    }

    std::thread writer([&] { WriteText(pipe, "x"); });
    EXPECT_TRUE(pipe.Poll(60));
    writer.join();
}

TEST(Pipe, ExceptionsCarryErrno)
{
    Pipe pipe;
    pipe.BeginUsing();
    pipe.CloseRead();
    pipe.ExceptionLevel(LogLevel::Debug);
    try {
        WriteText(pipe, "x");
        FAIL() << "wrote to a pipe without a reader";
    } catch (const Exception& e) {
        EXPECT_EQ(e.Error(), Err::WriteFailed);
        EXPECT_EQ(e.OSError(), EPIPE);
        EXPECT_EQ(e.Module(), "Pipe");
        EXPECT_EQ(e.Level(), LogLevel::Debug);
    }
}

TEST(Pipe, TransfersOwnershipOfDescriptors)
{
    Pipe pipe, other;
    pipe.BeginUsing();
    other.BeginUsing();
    const int kept = pipe.ReadHandle();
    const int closed = other.ReadHandle();

    pipe.SetReadHandle(dup(closed), false);
    EXPECT_TRUE(IsOpen(kept));
    other.SetReadHandle(kept);
    EXPECT_FALSE(IsOpen(closed));

    WriteText(pipe, "x");
    EXPECT_EQ(ReadText(other), "x");
}

TEST(Handle, CopiesAreCloseOnExecDuplicates)
{
    int descriptor;
    int copied;
    {
        const _AutoHandle handle(dup(0));
        const _AutoHandle copy(handle);
        descriptor = handle.Get();
        copied = copy.Get();
        EXPECT_NE(copied, descriptor);
        EXPECT_EQ(fcntl(copied, F_GETFD), FD_CLOEXEC);
    }
    EXPECT_FALSE(IsOpen(descriptor));
    EXPECT_FALSE(IsOpen(copied));

    const _AutoHandle none;
    EXPECT_FALSE(_AutoHandle(none).IsValid());
    const _AutoHandle stale(descriptor);
    EXPECT_THROW(_AutoHandle{stale}, Exception);
}

}
