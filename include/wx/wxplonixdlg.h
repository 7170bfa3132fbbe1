#pragma once

#include <functional>

#include <wx/dialog.h>

#include <wx/windowhelpers.h>
#include <wx/wxpcolormanaged.h>
#include <zelk/signal.h>
#include <zelk/string.h>

class wxBoxSizer;

namespace plonix {
using namespace zelk;

class wxpPanel;
class wxpStaticText;

/// The base class of all dialogs.
///
/// OK validates the controls and transfers their data first. ShowModal returns wxID_OK if the user
/// accepted and 0 otherwise. A modeless dialog destroys itself when it is closed. Enter clicks the
/// default button, and Escape clicks Cancel, or OK if there is no Cancel.
class wxPlonixDlg : public wxDialog, public wxpColorManaged {
public:
    static Signal0<> s_DlgClosed; ///< A dialog was destroyed.
    static Signal0<> s_ModalStarted;
    static Signal0<> s_ModalFinished; ///< The user closed a modal dialog through its frame.

    /// The dialog's position and size are kept in the options section `positionName`. A dialog
    /// without this name keeps nothing and cannot be resized. The parent defaults to the main window.
    wxPlonixDlg(wxWindow* parent, const wxString& title, const String& positionName, bool modal);
    /// For derived classes that call wxDialog::Create and Manage themselves.
    wxPlonixDlg(const String& positionName, bool modal);
    ~wxPlonixDlg() override;

    bool Show(bool show = true) override;

    /// Pass false to let the focused control handle Enter and Escape.
    void HandleEscapeKey(bool handle) { m_EmulateKeys = handle; }

    /// Ends the program's dialogs, message boxes and menus, the innermost first, as if the user had
    /// cancelled them, and then calls `then`. Returns at once. Meant for the end of the program:
    /// the functions that opened a modal dialog return before `then` is called, so it can destroy
    /// the main window.
    static void CloseAll(std::function<void()> then);
    /// Returns true while a modal dialog or a message box is open, also one of the toolkit's.
    static bool IsModalShown();
    /// Returns true while the user works with the innermost of these.
    static bool IsModalActive();
    /// Brings the innermost of these to the front, if any is open.
    static void RaiseModal();
    /// Lets the user also reach and close this window while a modal dialog is open.
    static void ExemptFromModals(wxTopLevelWindow& window);

    /// `sizeChange` is in points.
    static wxpStaticText* _NewStatic(wxWindow* parent, const wxString& label, bool bold = false,
                                     bool italic = false, int sizeChange = 0, long style = 0);

protected:
    /// Returns a vertical sizer that has been set as the dialog's sizer.
    wxBoxSizer* StartControls();
    /// Adds the OK button, which becomes the default button, and the Cancel button. In a vertical
    /// sizer, `ownRow` puts them side by side at the right.
    void AddButtons(wxBoxSizer* sizer, bool ownRow = true);

    // The parent of new controls defaults to the dialog.

    wxpStaticText* NewStatic(const wxString& label, wxWindow* parent = nullptr);
    wxpStaticText* NewStatic(const wxString& label, wxWindow* parent, ColorName color);
    /// `sizeChange` is in points.
    wxpStaticText* NewStatic(const wxString& label, bool bold, bool italic = false,
                             int sizeChange = 0, long style = 0, wxWindow* parent = nullptr);
    /// Returns a horizontal separator line.
    wxpPanel* NewLine(wxWindow* parent = nullptr);
    /// Returns a row with an italic label and a separator line. Stores the label in `text`.
    wxBoxSizer* NewStaticLine(const wxString& label, wxWindow* parent = nullptr,
                              wxpStaticText** text = nullptr);

private:
    void Place();
    void OnActivate(wxActivateEvent& event);
    void OnInit(wxInitDialogEvent& event);
    void OnOK(wxCommandEvent& event);
    void OnCancel(wxCommandEvent& event);
    void OnClose(wxCloseEvent& event);
    void OnKey(wxKeyEvent& event);

    void Finish(int result);
    void SavePosition();
    static bool Click(wxWindow* button);
    bool ClickCancelButton();

    String m_PositionName;
    const CascadeIndex m_CascadeIndex;
    bool m_Modal;
    bool m_EmulateKeys = true;
    bool m_Appearing = false;
};

}
