#include <zelk/console.h>

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cstdio>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#include <sanitizer/common_interface_defs.h>
#endif

#include <zelk/libstatic.h>

namespace zelk {
namespace {

constexpr int k_Unbuffered = 0;
constexpr int k_KeyboardBuffer = 256;

/// Opens /dev/null on closed standard descriptors; otherwise the next file to be opened would
/// receive the program's output. Runs before the library's other initializers.
[[gnu::constructor(101)]] void OpenClosedStandardStreams()
{
    int lowestFree;
    do {
        lowestFree = open("/dev/null", O_RDWR);
    } while (lowestFree >= 0 && lowestFree <= STDERR_FILENO);
    close(lowestFree);
}

struct ConsoleIn final : InFile {
    ConsoleIn() : InFile(Path(), false, k_KeyboardBuffer) { SetToFile(STDIN_FILENO); }
};

struct ConsoleOut : OutFile {
    explicit ConsoleOut(int descriptor)
        : OutFile(Path(), File::k_Rewrite, false, false, k_Unbuffered)
    {
        SetToFile(descriptor);
        UseLocalEOL();
    }
};

/// Ignores write errors, because there is nowhere else to print them.
struct ErrorOut final : ConsoleOut {
    ErrorOut() : ConsoleOut(STDERR_FILENO) {}

    int DoWrite(const unsigned char* source, int count) override
    {
        try {
            return ConsoleOut::DoWrite(source, count);
        } catch (const Exception&) {
            return count;
        }
    }
};

/// Closes the streams during shutdown.
struct StandardStreams final : LibStatic {
    StandardStreams() : LibStatic("Standard I/O Streams") {}

    void OnLibCleanup() override
    {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        __sanitizer_set_report_fd(reinterpret_cast<void*>(intptr_t{dup(STDERR_FILENO)}));
#endif
        stdIn.Detach();
        stdIn.SetBuffer(nullptr, 0);
        stdOut.Detach();
        stdErr.Detach();

        fflush(stdout); // output written with stdio
        // Readers of our output see end of file, and later files cannot reuse these descriptors.
        const int null = open("/dev/null", O_RDWR | O_CLOEXEC);
        for (int descriptor : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            dup2(null, descriptor);
        close(null);
    }
};

}

// Never destroyed, because threads may print until the process exits.
InFile& stdIn = *new ConsoleIn;
OutFile& stdOut = *new ConsoleOut(STDOUT_FILENO);
OutFile& stdErr = *new ErrorOut;

void TryPrint(const String& text)
{
    try {
        stdOut.Put(text);
    } catch (const Exception&) {
        // It has been logged, and nobody reads the output any more.
    }
}

bool IsOutputPipeClosed()
{
    pollfd output{STDOUT_FILENO, 0, 0};
    // A pipe reports an error, and a socket a hangup.
    return poll(&output, 1, 0) == 1 && (output.revents & (POLLERR | POLLHUP));
}

namespace {
[[maybe_unused]] LibStatic& s_Closer = *new StandardStreams;
}

}
