#include <wx/wxconfirmdlg.h>

#include <wx/display.h>
#include <wx/settings.h>
#include <wx/sizer.h>

#include <plonix/errors.h>
#include <plonix/jobfactory.h>
#include <plonix/plonixapp.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpscrolledwindow.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <zelk/log.h>

namespace plonix {
namespace {

constexpr const char* k_ConfirmSection = "Confirm";

/// Wraps long lines, and adds scroll bars to a message that would push the buttons off the display. A
/// long path has no place where it could be wrapped.
wxWindow* NewMessage(wxWindow* parent, const wxString& message)
{
    const wxSize largest = wxDisplay(parent->GetParent()).GetClientArea().GetSize() * 2 / 3;
    auto* text = new wxpStaticText(parent, wxID_ANY, wxControl::EscapeMnemonics(message));
    text->Wrap(largest.x);
    const wxSize needed = text->GetBestSize();
    if (needed.x <= largest.x && needed.y <= largest.y)
        return text;

    constexpr int k_ScrollStep = 20;
    auto* scrolled = new wxpScrolledWindow(parent);
    text->Reparent(scrolled);
    scrolled->SetScrollRate(k_ScrollStep, k_ScrollStep);
    scrolled->SetVirtualSize(needed);
    wxSize size = needed;
    size.IncBy(wxSystemSettings::GetMetric(wxSYS_VSCROLL_X, scrolled));
    size.DecTo(largest);
    scrolled->SetMinSize(size);
    return scrolled;
}

}

wxConfirmDlg::wxConfirmDlg(wxWindow* parent, const wxString& message, const String& key,
                           bool withCancel)
    : wxPlonixDlg(parent, ToWx(Application::GetAppName()), /*positionName=*/String(),
                  /*modal=*/true),
      m_Key(key),
      m_Answered(!key.Empty() && PlonixApp::GetOptions().GetValue(k_ConfirmSection, key, false))
{
    SetBGColor(ColorName::WindowBGDarker);
    if (!m_Answered)
        CreateControls(this, message, withCancel);
}

void wxConfirmDlg::CreateControls(wxWindow* parent, const wxString& message, bool withCancel)
{
    auto* sizer = StartControls();
    sizer->Add(NewMessage(parent, message), wxSizerFlags().Expand().Border(wxALL, 20));

    auto* row = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(row, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxBOTTOM, 10));
    row->AddSpacer(10);
    if (!m_Key.Empty()) {
        m_Remember = new wxpCheckBox(
            parent, wxID_ANY, withCancel ? _("This is always OK") : _("Don't tell me again"));
        row->Add(m_Remember, wxSizerFlags().CenterVertical());
    }
    row->AddStretchSpacer();
    row->AddSpacer(10);

    auto* ok = new wxpButton(parent, wxID_OK, _("OK"));
    ok->SetDefault();
    row->Add(ok);
    if (withCancel) {
        row->AddSpacer(5);
        row->Add(new wxpButton(parent, wxID_CANCEL, _("Cancel")));
    }
    row->AddSpacer(10);
    ok->SetFocus();
}

bool wxConfirmDlg::Confirm()
{
    return m_Answered || ShowModal() == wxID_OK;
}

void wxConfirmDlg::SetOK(const wxString& label)
{
    if (wxWindow* button = FindWindow(wxID_OK))
        button->SetLabel(label);
}

void wxConfirmDlg::SetCancel(const wxString& label)
{
    if (wxWindow* button = FindWindow(wxID_CANCEL))
        button->SetLabel(label);
}

bool wxConfirmDlg::TransferDataFromWindow()
{
    if (m_Remember)
        PlonixApp::GetOptions().SetValue(k_ConfirmSection, m_Key, m_Remember->GetValue());
    return true;
}

void wxConfirmDlg::ResetAll()
{
    PlonixApp::GetOptions().ClearSection(k_ConfirmSection);
    PlonixApp::GetOptions().WriteOut();
}

bool wxPlonixMessageBox(const wxString& message, const String& key, wxWindow* parent)
{
    LogInfo(FromWx(message));
    return wxConfirmDlg(parent, message, key, /*withCancel=*/false).Confirm();
}

String ReasonOf(const Exception& e)
{
    if (e.Error() == FarmErr::UnknownProduct)
        return FromWx(WhyProductIsMissing());
    return e.DebugMessage().Empty() ? e.Message() : e.Message() + "\n" + e.DebugMessage();
}

wxString WhyProductIsMissing()
{
    return JobFactory::ListProducts().empty() ? _("There is no connection to the Master.")
                                              : _("This product is not available at the moment.");
}

}
