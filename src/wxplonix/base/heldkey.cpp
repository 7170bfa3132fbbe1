#include "base/heldkey.h"

#include <wx/event.h>
#include <wx/utils.h>

namespace plonix {
namespace {

/// The release can arrive in any window. GTK does not tell which presses are repetitions.
class HeldKey : public wxEventFilter {
public:
    HeldKey() { wxEvtHandler::AddFilter(this); }

    int FilterEvent(wxEvent& event) override
    {
        if (event.GetEventType() == wxEVT_KEY_UP)
            ignored = WXK_NONE;
        return Event_Skip;
    }

    int ignored = WXK_NONE;
};

HeldKey& GetHeldKey()
{
    static auto& key = *new HeldKey;
    return key;
}

}

void IgnoreWhileHeld(int key)
{
    GetHeldKey().ignored = wxGetKeyState(static_cast<wxKeyCode>(key)) ? key : WXK_NONE;
}

bool IsIgnoredWhileHeld(int key)
{
    return GetHeldKey().ignored == key;
}

}
