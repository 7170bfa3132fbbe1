#include "base/heldkey.h"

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
        if (key == WXK_NONE)
            Stop();
        else
            Start(k_Interval);
    }
    int Ignored() const { return m_Ignored; }

private:
    int FilterEvent(wxEvent& event) override
    {
        if (event.GetEventType() == wxEVT_KEY_UP)
            Ignore(WXK_NONE);
        return Event_Skip;
    }

    void Notify() override
    {
        if (!wxGetKeyState(static_cast<wxKeyCode>(m_Ignored)))
            Ignore(WXK_NONE);
    }

    int m_Ignored = WXK_NONE;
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
