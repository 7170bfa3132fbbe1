#include "dialogs/modaldialogs.h"

#include <gtk/gtk.h>
#include <wx/dialog.h>

#include <wx/wxplonixdlg.h>

#include "base/openmenu.h"

namespace plonix {
namespace {

/// Returns what the ShowModal of a cancelled dialog returns.
int CancelledResult(wxDialog* dialog)
{
    return dynamic_cast<wxPlonixDlg*>(dialog) ? 0 : wxID_CANCEL;
}

void Cancel(wxDialog* dialog)
{
    if (dialog->IsModal())
        dialog->EndModal(CancelledResult(dialog));
    else if (GTK_IS_DIALOG(dialog->GetHandle())) // a native dialog runs its own loop
        gtk_dialog_response(GTK_DIALOG(dialog->GetHandle()), GTK_RESPONSE_CANCEL);
}

}

ModalDialogs& ModalDialogs::Get()
{
    static ModalDialogs& dialogs = *new ModalDialogs;
    return dialogs;
}

ModalDialogs::ModalDialogs()
{
    Register();
    m_Timer.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { CancelNext(); });
}

int ModalDialogs::Enter(wxDialog* dialog)
{
    if (!m_WhenCancelled.empty())
        return CancelledResult(dialog);
    m_Open.push_back(dialog);
    return wxID_NONE;
}

void ModalDialogs::Exit(wxDialog* dialog)
{
    std::erase(m_Open, dialog);
}

bool ModalDialogs::IsActive() const
{
    // The toolkit does not know whether a native dialog is active.
    const wxDialog* const dialog = Innermost();
    return dialog && GTK_IS_WINDOW(dialog->GetHandle())
        && gtk_window_is_active(GTK_WINDOW(dialog->GetHandle()));
}

void ModalDialogs::Exempt(wxTopLevelWindow& window)
{
    // GTK directs the input of a window's group to its modal dialog.
    GtkWindowGroup* const group = gtk_window_group_new();
    gtk_window_group_add_window(group, GTK_WINDOW(window.GetHandle()));
    g_object_unref(group);
    // The toolkit ignores the close button of other windows meanwhile.
    window.SetExtraStyle(window.GetExtraStyle() | wxTOPLEVEL_EX_DIALOG);
}

void ModalDialogs::CancelAll(std::function<void()> then)
{
    // The functions that opened the dialogs have to return to their event loops in between.
    constexpr int k_Milliseconds = 5;

    m_WhenCancelled.push_back(std::move(then));
    m_Timer.Start(k_Milliseconds);
}

void ModalDialogs::CancelNext()
{
    if (CloseOpenMenu())
        return;
    if (!m_Open.empty())
        return Cancel(m_Open.back());

    m_Timer.Stop();
    for (const std::function<void()>& then : std::exchange(m_WhenCancelled, {}))
        then();
}

}
