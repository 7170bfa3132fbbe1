#pragma once

#include <functional>

#include <wx/modalhook.h>
#include <wx/timer.h>

#include <zelk/types.h>

namespace plonix {
using namespace zelk;

/// The modal dialogs that are open: our own, the toolkit's and GTK's.
///
/// A modal dialog lives on the stack of the function that opened it, so it cannot be destroyed. Its
/// event loop has to end, and can only do so after those of the dialogs opened later.
class ModalDialogs : private wxModalDialogHook {
public:
    /// The first call begins the tracking, so make it before any dialog is shown.
    static ModalDialogs& Get();

    /// Cancels all dialogs and menus, the innermost first, and then calls `then`. Returns at once.
    /// Until `then` is called, new modal dialogs count as cancelled and are not shown.
    void CancelAll(std::function<void()> then);
    bool IsAnyOpen() const { return !m_Open.empty(); }
    /// Returns null if no modal dialog is open.
    wxDialog* Innermost() const { return m_Open.empty() ? nullptr : m_Open.back(); }
    /// Returns true if the innermost dialog has the focus.
    bool IsActive() const;
    /// Lets a window receive input while a modal dialog is open.
    static void Exempt(wxTopLevelWindow& window);

private:
    ModalDialogs();

    int Enter(wxDialog* dialog) override;
    void Exit(wxDialog* dialog) override;
    void CancelNext();

    vector<wxDialog*> m_Open;
    vector<std::function<void()>> m_WhenCancelled;
    wxTimer m_Timer;
};

}
