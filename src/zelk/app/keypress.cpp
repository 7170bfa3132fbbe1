#include <fcntl.h>
#include <poll.h>
#include <termios.h>
#include <unistd.h>

#include <zelk/autohandle.h>
#include <zelk/executable.h>

namespace zelk {
namespace {

/// False when somebody ends the program meanwhile.
bool WaitForKey(int terminal)
{
    constexpr int k_Milliseconds = 100;
    const Executable* executable = Executable::GetExecutable();
    const bool mayEnd = executable && executable->Running(); // else it asks at its end
    pollfd key{terminal, POLLIN, 0};
    while (!mayEnd || executable->Running()) {
        if (poll(&key, 1, k_Milliseconds) > 0)
            return true;
    }
    return false;
}

}

char GetConsoleKeypress()
{
    // The standard input may be a file.
    const _AutoHandle terminal(open("/dev/tty", O_RDWR | O_CLOEXEC));
    termios usual;
    if (tcgetattr(terminal.Get(), &usual) != 0)
        return 0;

    termios direct = usual;
    direct.c_lflag &= ~(ICANON | ECHO);
    tcsetattr(terminal.Get(), TCSANOW, &direct);
    char key = 0;
    const bool pressed = WaitForKey(terminal.Get()) && read(terminal.Get(), &key, 1) == 1;
    tcsetattr(terminal.Get(), TCSANOW, &usual);
    return pressed ? key : 0;
}

}
