#include "lists/wxtextlinesearchpanel.h"

#include <wx/bmpbuttn.h>
#include <wx/dcmemory.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <wx/wxtextlinectrl.h>

#include <plonix/plonixapp.h>

namespace plonix {
namespace {

constexpr const char* k_Section = "Search";
constexpr const char* k_CaseSensitive = "CaseSensitive";

/// A black cross in a black frame on white.
wxBitmap CloseBitmap()
{
    constexpr int k_Size = 11;
    wxBitmap bitmap(k_Size, k_Size);
    wxMemoryDC dc(bitmap);
    dc.SetPen(*wxBLACK_PEN);
    dc.SetBrush(*wxWHITE_BRUSH);
    dc.DrawRectangle(0, 0, k_Size, k_Size);
    for (int i = 2; i < k_Size - 2; ++i) {
        dc.DrawPoint(i, i);
        dc.DrawPoint(k_Size - 1 - i, i);
    }
    return bitmap;
}

}

wxTextLineSearchPanel::wxTextLineSearchPanel(wxTextLineCtrl& viewer, wxWindow* parent)
    : wxpPanel(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxBORDER_NONE),
      m_Viewer(viewer)
{
    auto* close = new wxBitmapButton(this, wxID_ANY, CloseBitmap(), wxDefaultPosition,
                                     wxDefaultSize, wxBORDER_NONE | wxBU_EXACTFIT);
    auto* label = new wxpStaticText(this, wxID_ANY, _("Search for:"));
    m_Text = new wxpTextCtrl(this, wxID_ANY, wxString(), wxDefaultPosition, wxDefaultSize,
                             wxBORDER_NONE | wxTE_PROCESS_ENTER);
    auto* up = new wxpButton(this, wxID_ANY, _("Up"));
    auto* down = new wxpButton(this, wxID_ANY, _("Down"));
    up->SetMinSize(down->GetMinSize());
    m_MatchCase = new wxpCheckBox(this, wxID_ANY, _("Match Case"));
    m_MatchCase->SetValue(PlonixApp::GetOptions().GetValue(k_Section, k_CaseSensitive, true));

    auto* sizer = new wxBoxSizer(wxHORIZONTAL);
    const wxSizerFlags centered = wxSizerFlags().CenterVertical();
    const wxSizerFlags expanded = wxSizerFlags().Expand().Border(wxTOP | wxBOTTOM, 1);
    sizer->AddSpacer(5);
    sizer->Add(close, centered);
    sizer->AddSpacer(10);
    sizer->Add(label, centered);
    sizer->AddSpacer(5);
    sizer->Add(m_Text, wxSizerFlags(expanded).Proportion(1));
    sizer->AddSpacer(10);
    sizer->Add(up, expanded);
    sizer->AddSpacer(5);
    sizer->Add(down, expanded);
    sizer->AddSpacer(10);
    sizer->Add(m_MatchCase, centered);
    sizer->AddSpacer(5);
    SetSizerAndFit(sizer);
    Hide();

    close->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { Toggle(); });
    up->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { Search(/*down=*/false); });
    down->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { Search(/*down=*/true); });
    m_Text->Bind(wxEVT_TEXT_ENTER, [this](wxCommandEvent&) { Search(/*down=*/true); });
    Bind(wxEVT_CHAR_HOOK, &wxTextLineSearchPanel::OnKey, this); // also those of the buttons
    m_MatchCase->Bind(wxEVT_CHECKBOX, [this](wxCommandEvent&) {
        PlonixApp::GetOptions().SetValue(k_Section, k_CaseSensitive, m_MatchCase->GetValue());
    });
}

void wxTextLineSearchPanel::Toggle()
{
    wxWindow* parent = GetParent();
    const wxWindowUpdateLocker frozen(parent);
    Show(!IsShown());
    parent->Layout();
    if (IsShown())
        m_Text->SetFocus();
    else
        m_Viewer.SetFocus();
}

void wxTextLineSearchPanel::Search(bool down)
{
    const wxString text = m_Text->GetValue();
    if (!text.empty())
        m_Viewer.Search(FromWx(text), down, m_MatchCase->GetValue());
}

void wxTextLineSearchPanel::OnKey(wxKeyEvent& event)
{
    const int key = event.GetKeyCode();
    if (key == WXK_ESCAPE || (key == 'F' && event.ControlDown()))
        Toggle();
    else
        event.Skip();
}

}
