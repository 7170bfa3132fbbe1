#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <zelk/autohandle.h>
#include <zelk/executable.h>

namespace zelk {
namespace {

/// Returns null during shutdown.
const Executable* RunningExecutable()
{
    const Executable* executable = Executable::GetExecutable();
    return executable && executable->Running() ? executable : nullptr;
}

/// Returns false once `executable`, which may be null, is asked to stop.
bool WaitForKey(int terminal, const Executable* executable)
{
    constexpr int k_Milliseconds = 100;
    pollfd key{terminal, POLLIN, 0};
    while (!executable || executable->Running()) {
        if (poll(&key, 1, k_Milliseconds) > 0)
            return true;
    }
    return false;
}

}

char GetConsoleKeypress()
{
    // Checked first, so that a stop request cannot be missed while the terminal is being set up.
    const Executable* executable = RunningExecutable();

    // Standard input may be redirected, so open the terminal directly.
    const _AutoHandle terminal(open("/dev/tty", O_RDWR | O_CLOEXEC));
    termios original;
    if (tcgetattr(terminal.Get(), &original) != 0)
        return 0;

    termios raw = original;
    raw.c_lflag &= ~(ICANON | ECHO);
    tcsetattr(terminal.Get(), TCSANOW, &raw);
    char key = 0;
    const bool pressed =
        WaitForKey(terminal.Get(), executable) && read(terminal.Get(), &key, 1) == 1;
    tcsetattr(terminal.Get(), TCSANOW, &original);
    return pressed ? key : 0;
}

}
