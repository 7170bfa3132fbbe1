#pragma once

#include <functional>

#include <gtest/gtest.h>
#include <wx/window.h>
#include <wx/wxplistbox.h>

namespace test {

/// Calls `use` for the window and everything in it until it returns true.
inline bool FindIn(wxWindow& window, const std::function<bool(wxWindow&)>& use)
{
    if (use(window))
        return true;
    for (wxWindow* const child : window.GetChildren()) {
        if (FindIn(*child, use))
            return true;
    }
    return false;
}

/// Clicks the visible button with this label, also while it is disabled.
inline void Press(wxWindow& dialog, const wxString& label)
{
    EXPECT_TRUE(FindIn(dialog, [&](wxWindow& window) {
        if (window.GetLabel() != label || !window.IsShown())
            return false;
        wxCommandEvent event(wxEVT_BUTTON, window.GetId());
        event.SetEventObject(&window);
        return window.ProcessWindowEvent(event);
    })) << label;
}

/// Selects an entry of a list box as the user does.
inline void Select(wxWindow& dialog, const wxString& entry)
{
    EXPECT_TRUE(FindIn(dialog, [&](wxWindow& window) {
        auto* const list = dynamic_cast<plonix::wxpListBox*>(&window);
        const int row = list ? list->FindString(entry) : -1;
        if (row >= 0)
            list->Select(row);
        return row >= 0;
    })) << entry;
}

}
