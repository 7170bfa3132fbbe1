#include "report/logdisplay.h"

#include <fcntl.h>
#include <limits.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace zelk {

LogDisplay& LogDisplay::Get()
{
    static LogDisplay& display = *new LogDisplay;
    return display;
}

void LogDisplay::Start(LogLevel level)
{
    // The program closes its standard streams before it logs the last lines. Unlike a copy of the
    // descriptor, a terminal that is opened again can be made non-blocking for this program alone.
    if (isatty(STDERR_FILENO))
        m_Output.Set(open("/proc/self/fd/2", O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!m_Output)
        m_Output.Set(fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    m_Level = level;
}

void LogDisplay::Print(String lines)
{
    constexpr int k_Patience = 5000; // milliseconds

    lines.Replace(k_NL, "\n");
    std::string_view rest = lines;
    while (!rest.empty()) {
        pollfd output{m_Output.Get(), POLLOUT, 0};
        m_Stalled = TEMP_FAILURE_RETRY(poll(&output, 1, m_Stalled ? 0 : k_Patience)) == 0;
        if (m_Stalled)
            return;
        // A pipe that is ready accepts this much without blocking.
        const size_t size = std::min<size_t>(rest.size(), PIPE_BUF);
        const ssize_t written = TEMP_FAILURE_RETRY(write(m_Output.Get(), rest.data(), size));
        if (written <= 0)
            return;
        rest.remove_prefix(written);
    }
}

}
