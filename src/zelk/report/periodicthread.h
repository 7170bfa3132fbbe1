#pragma once

#include <utility>

#include <zelk/thread.h>
#include <zelk/trigger.h>

namespace zelk {

/// A thread that does one thing again and again, first at its start, and ends with the program. When
/// that fails it is tried again at the next time.
class PeriodicThread : public Thread {
protected:
    /// `interval` is in seconds.
    PeriodicThread(const String& name, float interval) : Thread(name), m_Interval(interval)
    {
        DeleteAtEnd();
    }

    virtual void Beat() = 0;

    void OnLibCleanup() override
    {
        Thread::OnLibCleanup();
        m_End.Signal();
    }
    bool Execute() override
    {
        if (!m_End.Wait(std::exchange(m_Pause, m_Interval)))
            Beat();
        return true;
    }
    bool OnException(const Exception*) override { return true; }

    const float m_Interval;

private:
    float m_Pause = 0; // before the next beat
    Trigger m_End{false};
};

}
