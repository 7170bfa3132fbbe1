#pragma once

#include <wx/wxplonixdlg.h>

namespace plonix {

class wxpCheckBox;
class wxpComboBox;
class wxpListBox;

/// Asks what to replace in the values of a job, and remembers the answers.
class ReplaceDlg : public wxPlonixDlg {
public:
    explicit ReplaceDlg(wxWindow* parent);

    String SearchText() const;
    String Replacement() const;
    bool IsCaseSensitive() const;

private:
    bool TransferDataFromWindow() override;
    wxpComboBox* AddBox(wxSizer& sizer, const wxString& label, const char* option);
    void OnSelected();

    wxpComboBox* m_Search;
    wxpComboBox* m_Replacement;
    wxpCheckBox* m_CaseSensitive;
    wxpListBox* m_History;
};

}
