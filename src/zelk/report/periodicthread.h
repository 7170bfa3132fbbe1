#pragma once

#include <utility>

#include <zelk/thread.h>
#include <zelk/trigger.h>

namespace zelk {

/// A thread that calls Tick when it starts and then at a fixed interval, until program cleanup. An
/// exception does not stop it. It deletes itself, so do not use it after Start.
class PeriodicThread : public Thread {
protected:
    /// `interval` is in seconds.
    PeriodicThread(const String& name, float interval) : Thread(name), m_Interval(interval)
    {
        DeleteAtEnd();
    }

    virtual void Tick() = 0;

    void OnLibCleanup() override
    {
        Thread::OnLibCleanup();
        m_End.Signal();
    }
    bool Execute() override
    {
        if (!m_End.Wait(std::exchange(m_Pause, m_Interval)))
            Tick();
        return true;
    }
    bool OnException(const Exception*) override { return true; }

    const float m_Interval;

private:
    float m_Pause = 0; // before the next tick
    Trigger m_End{false};
};

}
