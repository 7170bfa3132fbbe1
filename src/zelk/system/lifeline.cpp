#include "system/lifeline.h"

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace zelk {

Lifeline::Lifeline()
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        throw std::system_error(errno, std::generic_category(), "pipe2");
    m_Ends[0].Set(ends[0]);
    m_Ends[1].Set(ends[1]);

    // Both ends are armed, because the kernel may close them in either order.
    for (const int end : ends) {
        if (fcntl(end, F_SETSIG, SIGKILL) != 0 || fcntl(end, F_SETFL, O_ASYNC) != 0)
            throw std::system_error(errno, std::generic_category(), "fcntl");
    }
}

Lifeline::~Lifeline()
{
    for (const _AutoHandle& end : m_Ends)
        fcntl(end.Get(), F_SETFL, 0);
}

}
