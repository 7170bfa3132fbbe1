#include <wx/wxtimed.h>

#include <wx/timer.h>

namespace plonix {
namespace {

/// Drives all wxTimed objects and their signals.
class MasterTimer : public wxTimer {
public:
    /// Never destroyed, because windows can outlive static objects.
    static MasterTimer& Get()
    {
        static MasterTimer& timer = *new MasterTimer;
        return timer;
    }

    void Insert(wxTimed* object)
    {
        m_Objects.insert(object);
        if (!IsRunning())
            Start(k_Milliseconds);
    }

    void Erase(wxTimed* object)
    {
        m_Objects.erase(object);
        if (m_Objects.empty())
            Stop();
    }

    void Notify() override
    {
        const unsigned int tick = m_Ticks++;
        if (tick % 2 == 0)
            wxTimed::s_Timer0100.Emit();
        if (tick % 5 != 0)
            return;
        wxTimed::s_Timer0250.Emit();
        for (wxTimed* object : set<wxTimed*>(m_Objects)) {
            if (m_Objects.contains(object)) // another object may have deleted it
                object->OnTimer();
        }
    }

private:
    static constexpr int k_Milliseconds = 50;

    set<wxTimed*> m_Objects;
    unsigned int m_Ticks = 0;
};

}

Signal0<> wxTimed::s_Timer0100;
Signal0<> wxTimed::s_Timer0250;

wxTimed::wxTimed()
{
    MasterTimer::Get().Insert(this);
}

wxTimed::~wxTimed()
{
    MasterTimer::Get().Erase(this);
}

}
