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
    using namespace std::chrono;
    constexpr seconds k_Patience{5};
    constexpr minutes k_Pause{1};

    // The caller holds the log's lock, so the limit is for the whole call.
    const auto begin = steady_clock::now();
    const auto deadline = begin < m_NextWait ? begin : begin + k_Patience;
    lines.Replace(k_NL, "\n");
    if (m_LineIsCut)
        lines = "\n" + lines;
    std::string_view rest = lines;
    while (!rest.empty()) {
        pollfd output{m_Output.Get(), POLLOUT, 0};
        const auto timeout = std::max(0ms, ceil<milliseconds>(deadline - steady_clock::now()));
        if (TEMP_FAILURE_RETRY(poll(&output, 1, timeout.count())) == 0) {
            if (deadline > begin)
                m_NextWait = steady_clock::now() + k_Pause;
            return;
        }
        // A pipe that is ready accepts this much without blocking.
        const size_t size = std::min<size_t>(rest.size(), PIPE_BUF);
        const ssize_t written = TEMP_FAILURE_RETRY(write(m_Output.Get(), rest.data(), size));
        if (written <= 0)
            return;
        m_LineIsCut = rest[written - 1] != '\n';
        rest.remove_prefix(written);
    }
}

}
