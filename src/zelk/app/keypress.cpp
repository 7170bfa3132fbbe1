#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <zelk/autohandle.h>
#include <zelk/executable.h>

namespace zelk {
namespace {

/// Returns false if the program is asked to stop during the wait.
bool WaitForKey(int terminal)
{
    constexpr int k_Milliseconds = 100;
    const Executable* executable = Executable::GetExecutable();
    const bool stoppable = executable && executable->Running(); // false during shutdown
    pollfd key{terminal, POLLIN, 0};
    while (!stoppable || executable->Running()) {
        if (poll(&key, 1, k_Milliseconds) > 0)
            return true;
    }
    return false;
}

}

char GetConsoleKeypress()
{
    // Standard input may be redirected, so open the terminal directly.
    const _AutoHandle terminal(open("/dev/tty", O_RDWR | O_CLOEXEC));
    termios original;
    if (tcgetattr(terminal.Get(), &original) != 0)
        return 0;

    termios raw = original;
    raw.c_lflag &= ~(ICANON | ECHO);
    tcsetattr(terminal.Get(), TCSANOW, &raw);
    char key = 0;
    const bool pressed = WaitForKey(terminal.Get()) && read(terminal.Get(), &key, 1) == 1;
    tcsetattr(terminal.Get(), TCSANOW, &original);
    return pressed ? key : 0;
}

}
