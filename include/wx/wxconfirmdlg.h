#pragma once

#include <wx/wxplonixdlg.h>

namespace plonix {
using namespace zelk;

class wxpCheckBox;

/// A question that the user can answer once and for all. The answer is stored under `key` in the
/// options section "Confirm". Without a key, the question is asked every time.
///
///     if (!wxConfirmDlg(this, _("Delete these jobs?"), "DeleteJobs", /*withCancel=*/true).Confirm())
///         return;
class wxConfirmDlg : public wxPlonixDlg {
public:
    wxConfirmDlg(wxWindow* parent, const wxString& message, const String& key, bool withCancel);

    /// Returns true if the user accepts, or has accepted for good before; then nothing is shown.
    [[nodiscard]] bool Confirm();

    void SetOK(const wxString& label);
    void SetCancel(const wxString& label);

    bool TransferDataFromWindow() override;

    /// Forgets all stored answers.
    static void ResetAll();

protected:
    void CreateControls(wxWindow* parent, const wxString& message, bool withCancel);

private:
    String m_Key;
    bool m_Answered;
    wxpCheckBox* m_Remember = nullptr; // null if no answer is stored, or one was before
};

}
