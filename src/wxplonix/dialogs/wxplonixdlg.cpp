#include <wx/wxplonixdlg.h>

#include <wx/app.h>
#include <wx/combo.h>
#include <wx/frame.h>
#include <wx/sizer.h>

#include <wx/windowhelpers.h>
#include <wx/wxpbutton.h>
#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>
#include <wx/wxptextctrl.h>

#include "base/closedwindow.h"
#include "base/heldkey.h"
#include "controls/dropdownlist.h"
#include "dialogs/modaldialogs.h"
#include "dialogs/windowplace.h"

namespace plonix {
namespace {

vector<wxPlonixDlg*> OpenDialogs()
{
    vector<wxPlonixDlg*> dialogs;
    for (wxWindow* window : wxTopLevelWindows) {
        auto* dialog = dynamic_cast<wxPlonixDlg*>(window);
        if (!IsClosed(dialog))
            dialogs.push_back(dialog);
    }
    return dialogs;
}

/// A question must not be hidden behind the modal dialog that is waiting for it to close.
wxWindow* DefaultParent(bool modal)
{
    wxDialog* innermost = ModalDialogs::Get().Innermost();
    return modal && innermost ? innermost : wxTheApp->GetTopWindow();
}

long Style(const String& positionName, bool modal)
{
    long style = wxDEFAULT_DIALOG_STYLE | wxFRAME_FLOAT_ON_PARENT;
    if (!positionName.Empty())
        style |= wxRESIZE_BORDER | (modal ? 0 : wxMINIMIZE_BOX | wxMAXIMIZE_BOX);
    return style;
}

/// Returns the button whose label has this letter underlined, or null.
wxpButton* FindButton(const wxWindow& parent, wxChar letter)
{
    for (wxWindow* const child : parent.GetChildren()) {
        if (child->IsTopLevel() || !child->IsShown())
            continue;
        auto* const button = dynamic_cast<wxpButton*>(child);
        wxString label;
        const int index = button ? wxControl::FindAccelIndex(button->GetLabel(), &label) : -1;
        if (index >= 0 && wxToupper(label[index]) == letter)
            return button;
        if (wxpButton* const found = FindButton(*child, letter))
            return found;
    }
    return nullptr;
}

class Line : public wxpPanel {
public:
    explicit Line(wxWindow* parent) : wxpPanel(parent, wxID_ANY, wxDefaultPosition, wxSize(-1, 1))
    {
        SetBGColor(ColorName::TextGrey);
        m_container.DisableSelfFocus(); // it would be the first to get the focus of a dialog
    }
};

/// Returns true if Enter starts a new line in this control.
bool TakesLines(wxWindow* focused)
{
    const auto* text = dynamic_cast<wxTextCtrl*>(focused);
    return text && text->IsMultiLine() && text->IsEditable();
}

}

Signal0<> wxPlonixDlg::s_DlgClosed;
Signal0<> wxPlonixDlg::s_ModalStarted;
Signal0<> wxPlonixDlg::s_ModalFinished;

wxPlonixDlg::wxPlonixDlg(wxWindow* parent, const wxString& title, const String& positionName,
                         bool modal)
    : wxPlonixDlg(positionName, modal)
{
    Create(parent ? parent : DefaultParent(modal), wxID_ANY, title, wxDefaultPosition,
           wxDefaultSize, Style(positionName, modal));
    SetExtraStyle(GetExtraStyle() & ~wxWS_EX_BLOCK_EVENTS); // the parent sees commands too
    Manage(this);
}

wxPlonixDlg::wxPlonixDlg(const String& positionName, bool modal)
    : m_PositionName(positionName),
      m_CascadeIndex(positionName),
      m_Modal(modal)
{
    Bind(wxEVT_INIT_DIALOG, &wxPlonixDlg::OnInit, this);
    Bind(wxEVT_ACTIVATE, &wxPlonixDlg::OnActivate, this);
    Bind(wxEVT_BUTTON, &wxPlonixDlg::OnOK, this, wxID_OK);
    Bind(wxEVT_BUTTON, &wxPlonixDlg::OnCancel, this, wxID_CANCEL);
    Bind(wxEVT_CLOSE_WINDOW, &wxPlonixDlg::OnClose, this);
    Bind(wxEVT_CHAR_HOOK, &wxPlonixDlg::OnKey, this);
}

wxPlonixDlg::~wxPlonixDlg()
{
    s_DlgClosed.Emit();
}

void wxPlonixDlg::CloseAll(std::function<void()> then)
{
    ModalDialogs::Get().CancelAll([then = std::move(then)] {
        for (wxPlonixDlg* dialog : OpenDialogs())
            dialog->Destroy();
        then();
    });
}

bool wxPlonixDlg::Show(bool show)
{
    if (show && !IsShown()) {
        Place();
        m_Appearing = true;
    }
    return wxDialog::Show(show);
}

void wxPlonixDlg::Place()
{
    Layout();
    Fit();
    if (m_PositionName.Empty())
        return CentreOnParent();

    // The content can have grown since the size was stored.
    wxSetWindowPos(this, m_PositionName, m_CascadeIndex * CaptionHeight(this),
                   /*minSize=*/GetSize());
}

void wxPlonixDlg::OnActivate(wxActivateEvent& event)
{
    event.Skip();
    // Until the program's first window has appeared, GTK does not know the size of the borders, and
    // can lose the place of a window.
    if (std::exchange(m_Appearing, false))
        Place();
}

void wxPlonixDlg::OnInit(wxInitDialogEvent& event)
{
    event.Skip();
    if (m_Modal)
        s_ModalStarted.Emit();
}

void wxPlonixDlg::OnOK(wxCommandEvent&)
{
    if (Validate() && TransferDataFromWindow())
        Finish(wxID_OK);
}

void wxPlonixDlg::OnCancel(wxCommandEvent&)
{
    Finish(0);
}

void wxPlonixDlg::Finish(int result)
{
    if (IsModal()) {
        SavePosition();
        EndModal(result);
    } else {
        SetReturnCode(result);
        Close(/*force=*/true);
    }
}

void wxPlonixDlg::OnClose(wxCloseEvent&)
{
    SavePosition();
    if (!IsModal()) {
        Destroy();
        return;
    }
    wxCommandEvent cancel(wxEVT_BUTTON, wxID_CANCEL);
    cancel.SetEventObject(this);
    HandleWindowEvent(cancel); // a derived class may ask whether to discard what was typed
    s_ModalFinished.Emit();
}

void wxPlonixDlg::SavePosition()
{
    if (!m_PositionName.Empty())
        wxSaveWindowPos(this, m_PositionName, m_CascadeIndex * CaptionHeight(this));
}

void wxPlonixDlg::OnKey(wxKeyEvent& event)
{
    // The keys of the dialogs that this one has opened arrive here too.
    if (wxGetTopLevelParent(dynamic_cast<wxWindow*>(event.GetEventObject())) != this)
        return event.Skip();

    wxWindow* focused = FindFocus();
    const int key = event.GetKeyCode();
    wxpButton* const button =
        event.GetModifiers() == wxMOD_ALT ? FindButton(*this, wxToupper(key)) : nullptr;
    const bool enter = key == WXK_RETURN || key == WXK_NUMPAD_ENTER;
    if (!button
        && (!m_EmulateKeys || !(enter || key == WXK_ESCAPE) || IsListOpen(focused)
            || (enter && TakesLines(focused))))
        return event.Skip();
    if (IsIgnoredWhileHeld(key))
        return;

    IgnoreWhileHeld(key); // also in a dialog that the click opens
    if (button) {
        button->SetFocus(); // like a mouse click: this also ends an edit in a list
        Click(button);
    } else if (enter) {
        Click(GetDefaultItem());
    } else {
        ClickCancelButton();
    }
    IgnoreWhileHeld(key); // a message box of the toolkit can have received the release
}

bool wxPlonixDlg::ClickCancelButton()
{
    const int id = GetEscapeId();
    if (id == wxID_NONE)
        return false;
    if (id != wxID_ANY)
        return Click(FindWindow(id));
    return Click(FindWindow(wxID_CANCEL)) || Click(FindWindow(GetAffirmativeId()));
}

bool wxPlonixDlg::Click(wxWindow* window)
{
    auto* button = dynamic_cast<wxpButton*>(window);
    if (!button || !button->IsEnabled() || !button->IsShown())
        return false;
    button->EmulateClick();
    return true;
}

bool wxPlonixDlg::IsModalShown()
{
    return ModalDialogs::Get().IsAnyOpen();
}

bool wxPlonixDlg::IsModalActive()
{
    return ModalDialogs::Get().IsActive();
}

void wxPlonixDlg::RaiseModal()
{
    if (wxDialog* const dialog = ModalDialogs::Get().Innermost())
        dialog->Raise();
}

void wxPlonixDlg::ExemptFromModals(wxTopLevelWindow& window)
{
    ModalDialogs::Exempt(window);
}

wxBoxSizer* wxPlonixDlg::StartControls()
{
    auto* sizer = new wxBoxSizer(wxVERTICAL);
    SetSizer(sizer);
    return sizer;
}

void wxPlonixDlg::AddButtons(wxBoxSizer* sizer, bool ownRow)
{
    if (sizer->GetOrientation() == wxHORIZONTAL) {
        sizer->AddStretchSpacer();
    } else if (ownRow) {
        auto* row = new wxBoxSizer(wxHORIZONTAL);
        sizer->Add(row, 0, wxALIGN_RIGHT);
        sizer = row;
    }

    const wxSizerFlags flags = wxSizerFlags().CenterVertical().Border(wxALL, 5);
    auto* ok = new wxpButton(this, wxID_OK, _("OK"));
    ok->SetDefault();
    sizer->Add(ok, flags);
    sizer->Add(new wxpButton(this, wxID_CANCEL, _("Cancel")), flags);
}

wxpStaticText* wxPlonixDlg::NewStatic(const wxString& label, wxWindow* parent)
{
    return _NewStatic(parent ? parent : this, label);
}

wxpStaticText* wxPlonixDlg::NewStatic(const wxString& label, wxWindow* parent, ColorName color)
{
    wxpStaticText* text = NewStatic(label, parent);
    text->SetFGColor(color);
    return text;
}

wxpStaticText* wxPlonixDlg::NewStatic(const wxString& label, bool bold, bool italic, int sizeChange,
                                      long style, wxWindow* parent)
{
    return _NewStatic(parent ? parent : this, label, bold, italic, sizeChange, style);
}

wxpStaticText* wxPlonixDlg::_NewStatic(wxWindow* parent, const wxString& label, bool bold,
                                       bool italic, int sizeChange, long style)
{
    auto* text = new wxpStaticText(parent, wxID_ANY, wxControl::EscapeMnemonics(label),
                                   wxDefaultPosition, wxDefaultSize, style);
    if (!bold && !italic && sizeChange == 0)
        return text;

    wxFont font = text->GetFont();
    if (bold)
        font.MakeBold();
    if (italic)
        font.MakeItalic();
    font.SetPointSize(font.GetPointSize() + sizeChange);
    text->SetFont(font);
    return text;
}

wxpPanel* wxPlonixDlg::NewLine(wxWindow* parent)
{
    return new Line(parent ? parent : this);
}

wxBoxSizer* wxPlonixDlg::NewStaticLine(const wxString& label, wxWindow* parent,
                                       wxpStaticText** text)
{
    wxpStaticText* heading = NewStatic(label, /*bold=*/false, /*italic=*/true, 0, 0, parent);
    heading->SetFGColor(ColorName::TextGrey);

    auto* row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(heading, wxSizerFlags().CenterVertical());
    if (!label.empty() || text)
        row->AddSpacer(5);
    row->Add(NewLine(parent), wxSizerFlags(1).CenterVertical());
    if (text)
        *text = heading;
    return row;
}

}
