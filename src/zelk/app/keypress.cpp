#include <fcntl.h>
#include <termios.h>
#include <unistd.h>

#include <zelk/executable.h>
#include <zelk/pipe.h>

namespace zelk {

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
    const bool pressed = read(terminal.Get(), &key, 1) == 1;
    tcsetattr(terminal.Get(), TCSANOW, &usual);
    return pressed ? key : 0;
}

}
