#include "responsetime.h"

#include <X11/Xlib.h>

#include <stdexcept>

namespace bench {
namespace {

using Clock = std::chrono::steady_clock;

/// One connection to the display.
class Pinger {
public:
    explicit Pinger(Window window) : m_Window(window)
    {
        if (!m_Display)
            throw std::runtime_error("The display cannot be opened");
        XSelectInput(m_Display, DefaultRootWindow(m_Display), SubstructureNotifyMask);
    }
    ~Pinger() { XCloseDisplay(m_Display); }

    /// Returns when the answer has arrived.
    void Ping()
    {
        XEvent ping{};
        ping.xclient.type = ClientMessage;
        ping.xclient.window = m_Window;
        ping.xclient.message_type = Atom("WM_PROTOCOLS");
        ping.xclient.format = 32;
        ping.xclient.data.l[0] = static_cast<long>(Atom("_NET_WM_PING"));
        ping.xclient.data.l[1] = ++m_Count;
        ping.xclient.data.l[2] = static_cast<long>(m_Window);
        XSendEvent(m_Display, m_Window, False, NoEventMask, &ping);

        XEvent event;
        do {
            XNextEvent(m_Display, &event);
        } while (event.type != ClientMessage || event.xclient.data.l[1] != m_Count);
    }

private:
    ::Atom Atom(const char* name) const { return XInternAtom(m_Display, name, False); }

    Display* const m_Display = XOpenDisplay(nullptr);
    const Window m_Window;
    long m_Count = 0;
};

}

ResponseTime::ResponseTime(unsigned long window) : m_Thread(&ResponseTime::Measure, this, window) {}

ResponseTime::~ResponseTime()
{
    m_Stopped = true;
    m_Thread.join();
}

void ResponseTime::Measure(unsigned long window)
{
    constexpr std::chrono::milliseconds k_Pause{5};

    Pinger pinger(window);
    for (; !m_Stopped; std::this_thread::sleep_for(k_Pause)) {
        const Clock::time_point start = Clock::now();
        pinger.Ping();
        m_Longest = std::max<std::chrono::duration<double>>(m_Longest, Clock::now() - start);
    }
}

}
