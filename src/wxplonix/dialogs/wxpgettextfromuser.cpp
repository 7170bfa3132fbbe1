#include <wx/wxpgettextfromuser.h>

#include <wx/sizer.h>

#include <wx/wxplonixdlg.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

namespace plonix {
namespace {

class wxpTextDlg : public wxPlonixDlg {
public:
    wxpTextDlg(const wxString& prompt, const wxString& title, const wxString& value,
               wxWindow* parent, TextKind kind)
        : wxPlonixDlg(parent, title, FromWx(title), /*modal=*/true)
    {
        constexpr int k_Gap = 8;
        const wxSizerFlags flags = wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, k_Gap);

        m_Text = new wxpTextCtrl(this, wxID_ANY, value);
        m_Text->SetMinSize(wxSize(300, -1)); // room for a sentence
        if (kind == TextKind::Numbers)
            UseASCIIDigits(m_Text);
        auto* sizer = StartControls();
        sizer->AddSpacer(k_Gap);
        sizer->Add(NewStatic(prompt), flags);
        sizer->AddSpacer(k_Gap);
        sizer->Add(m_Text, flags);
        sizer->AddSpacer(k_Gap);
        AddButtons(sizer);

        m_Text->SetFocus();
        m_Text->SelectAll();
        Bind(wxEVT_ACTIVATE, &wxpTextDlg::LimitSize, this);
    }

    wxString Text() const { return m_Text->GetValue(); }

private:
    /// Only the width can change. This needs the size of the borders, so the window must exist.
    void LimitSize(wxActivateEvent& event)
    {
        event.Skip();
        const wxSize smallest = GetSizer()->CalcMin();
        SetMinClientSize(smallest);
        SetMaxClientSize(wxSize(wxDefaultCoord, smallest.y));
    }

    wxpTextCtrl* m_Text;
};

}

std::optional<wxString> wxpAskForText(const wxString& prompt, const wxString& title,
                                      const wxString& value, wxWindow* parent, TextKind kind)
{
    wxpTextDlg dialog(prompt, title, value, parent, kind);
    return dialog.ShowModal() == wxID_OK ? std::optional(dialog.Text()) : std::nullopt;
}

wxString wxpGetTextFromUser(const wxString& prompt, const wxString& title, const wxString& value,
                            wxWindow* parent)
{
    return wxpAskForText(prompt, title, value, parent).value_or(wxString());
}

}
