#include "responsetime.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <stdexcept>

#include <zelk/format.h>

namespace bench {
namespace {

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

    /// Looks at the window's middle.
    bool IsBlack() const
    {
        XWindowAttributes window;
        XGetWindowAttributes(m_Display, m_Window, &window);
        XImage* const image = XGetImage(m_Display, m_Window, window.width / 2, window.height / 2, 1,
                                        1, AllPlanes, ZPixmap);
        const bool isBlack = XGetPixel(image, 0, 0) == 0;
        XDestroyImage(image);
        return isBlack;
    }

private:
    ::Atom Atom(const char* name) const { return XInternAtom(m_Display, name, False); }

    Display* const m_Display = XOpenDisplay(nullptr);
    const Window m_Window;
    long m_Count = 0;
};

}

String ResponseTime::Longest::ToString() const
{
    return SFormat("%.0f ms, %.0f ms of CPU", elapsed / 1ms, cpu / 1ms);
}

ResponseTime::ResponseTime(const FarmProgram& program, unsigned long window)
    : m_Statistics(
          SFormat("/proc/%lu/task/%lu/schedstat", program.ProcessID(), program.ProcessID())),
      m_Thread(&ResponseTime::Measure, this, window)
{
}

ResponseTime::~ResponseTime()
{
    m_Stopped = true;
    m_Thread.join();
}

void ResponseTime::AwaitAnswer(unsigned long window)
{
    Pinger(window).Ping();
}

void ResponseTime::AwaitPainting(unsigned long window)
{
    Pinger pinger(window);
    while (pinger.IsBlack())
        std::this_thread::sleep_for(5ms);
}

ResponseTime::Longest ResponseTime::Take()
{
    const std::lock_guard lock(m_Mutex);
    return std::exchange(m_Longest, {});
}

void ResponseTime::Measure(unsigned long window)
{
    Pinger pinger(window);
    for (; !m_Stopped; std::this_thread::sleep_for(5ms)) {
        const Seconds before = ReadProcessorTime();
        const Seconds elapsed = TimeOf([&pinger] { pinger.Ping(); });
        const Seconds cpu = ReadProcessorTime() - before;

        const std::lock_guard lock(m_Mutex);
        m_Longest.elapsed = std::max(m_Longest.elapsed, elapsed);
        m_Longest.cpu = std::max(m_Longest.cpu, cpu);
    }
}

/// The program's main thread handles the window's events.
Seconds ResponseTime::ReadProcessorTime() const
{
    return std::stoull(ContentsOf(m_Statistics)) * 1ns;
}

}
