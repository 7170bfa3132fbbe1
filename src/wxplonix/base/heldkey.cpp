#include "base/heldkey.h"

#include <wx/app.h>
#include <wx/event.h>
#include <wx/timer.h>
#include <wx/utils.h>

namespace plonix {
namespace {

/// The release can arrive in any window, also of another program. GTK does not tell which presses are
/// repetitions.
class HeldKey : public wxEventFilter, private wxTimer {
public:
    HeldKey() { wxEvtHandler::AddFilter(this); }

    void Ignore(int key)
    {
        constexpr int k_Interval = 20; // milliseconds, shorter than the pause between two presses
        m_Ignored = key;
        m_IsUp = false;
        if (key == WXK_NONE)
            Stop();
        else
            Start(k_Interval);
    }
    int Ignored() const { return m_Ignored; }

private:
    int FilterEvent(wxEvent& event) override
    {
        const wxEventType type = event.GetEventType();
        if (type == wxEVT_KEY_UP || (type == wxEVT_IDLE && m_IsUp))
            Ignore(WXK_NONE);
        return Event_Skip;
    }

    /// On a busy machine, the key can be up while its repetitions are still queued. They have been
    /// handled when the program is idle.
    void Notify() override
    {
        m_IsUp = !wxGetKeyState(static_cast<wxKeyCode>(m_Ignored));
        if (m_IsUp)
            wxWakeUpIdle();
    }

    int m_Ignored = WXK_NONE;
    bool m_IsUp = false;
};

HeldKey& GetHeldKey()
{
    static auto& key = *new HeldKey;
    return key;
}

}

void IgnoreWhileHeld(int key)
{
    GetHeldKey().Ignore(wxGetKeyState(static_cast<wxKeyCode>(key)) ? key : WXK_NONE);
}

bool IsIgnoredWhileHeld(int key)
{
    return GetHeldKey().Ignored() == key;
}

}
