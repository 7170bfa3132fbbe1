#include "timedmsgdlg.h"

#include <wx/settings.h>
#include <wx/sizer.h>

#include <wx/wxpbutton.h>
#include <wx/wxpline.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "programicon.h"

namespace plonix {
namespace {

constexpr int k_Border = 5;
constexpr int k_CloseButton = 601;
constexpr const char* k_Section = "TimedMsgDlg";

int CaptionHeight()
{
    // The toolkit knows it only if there is a visible window.
    const int height = wxSystemSettings::GetMetric(wxSYS_CAPTION_Y, wxPlonixFrame::s_Frame);
    return height > 0 ? height : 20;
}

}

void TimedMsgDlg::ShowMessage(const wxString& text, const Time& closeTime)
{
    if (s_Boxes.size() < k_MaxBoxes)
        new TimedMsgDlg(text, closeTime);
    else
        s_Boxes.back()->AddMessage(text, closeTime);
}

TimedMsgDlg::TimedMsgDlg(const wxString& text, const Time& closeTime)
    : wxPlonixFrame(_("Notification"), wxDefaultPosition, wxDefaultSize,
                    wxDEFAULT_FRAME_STYLE | wxSTAY_ON_TOP),
      m_CascadeIndex(k_Section),
      m_CloseTime(closeTime)
{
    Bind(wxEVT_CLOSE_WINDOW, [this](wxCloseEvent& event) {
        std::erase(s_Boxes, this);
        event.Skip();
    });
    CreateControls(text);
}

TimedMsgDlg::~TimedMsgDlg()
{
    std::erase(s_Boxes, this);
}

void TimedMsgDlg::CreateControls(const wxString& text)
{
    SetIcon(GetProgramIcon());
    wxPlonixDlg::ExemptFromModals(*this);
    m_Offset = m_CascadeIndex * CaptionHeight();
    wxSetWindowPos(this, k_Section, m_Offset);
    m_Place = GetRect();
    s_Boxes.push_back(this);

    auto* sizer = new wxBoxSizer(wxVERTICAL);
    SetSizer(sizer);

    m_Text = new wxpTextCtrl(this, wxID_ANY, text, wxDefaultPosition, wxDefaultSize,
                             wxTE_MULTILINE | wxTE_READONLY);
    sizer->Add(m_Text, wxSizerFlags(1).Expand().Border(wxALL, k_Border));

    if (m_CloseTime) {
        sizer->Add(new wxpLine(this), wxSizerFlags().Expand());
        m_CountDown = new wxpStaticText(this, wxID_ANY, {});
        sizer->Add(m_CountDown, wxSizerFlags().Expand().Border(wxALL, k_Border));
    }

    auto* close = new wxpButton(this, k_CloseButton, _("Close"));
    close->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { Close(/*force=*/true); });
    sizer->Add(close, wxSizerFlags().Right().Border(wxALL, k_Border));

    ShowWithoutActivating(); // the user may be typing in another program
}

void TimedMsgDlg::AddMessage(const wxString& text, const Time& closeTime)
{
    m_Text->AppendText("\n\n" + text);
    if (!m_CloseTime)
        return;

    m_CloseTime = closeTime ? std::max(m_CloseTime, closeTime) : Time();
    if (!m_CloseTime)
        m_CountDown->SetLabel({});
}

void TimedMsgDlg::Tick(const Time& now)
{
    if (!IsShown()) // closed, but not destroyed yet
        return;
    KeepPlace();
    MakeWayForDialog();
    const Time elapsed = now - std::exchange(m_LastTick, now);
    if (!m_CloseTime)
        return;

    if (m_BelowDialog) // where the user may not see it
        m_CloseTime += elapsed;
    const Time remaining = m_CloseTime - now;
    if (remaining < Time()) {
        Close(/*force=*/true);
        return;
    }
    const String seconds = remaining.FormatDuration(Time::Seconds, Time::Seconds, Time::Seconds,
                                                    /*space=*/true, /*width=*/0, /*fill=*/' ',
                                                    /*limit=*/std::chrono::days(1000));
    m_CountDown->SetLabel(ToWx("Will close in " + seconds));
}

/// A box lies above all programs, except for a dialog that the user is working with.
void TimedMsgDlg::MakeWayForDialog()
{
    const bool below = wxPlonixDlg::IsModalActive();
    if (below == std::exchange(m_BelowDialog, below))
        return;
    SetWindowStyleFlag(GetWindowStyleFlag() ^ wxSTAY_ON_TOP);
    if (below)
        wxPlonixDlg::RaiseModal();
}

/// Saves where the user has moved the box. Checked from time to time, because the window manager moves a
/// new window to and fro, and saving that would put each box farther away from the last one.
void TimedMsgDlg::KeepPlace()
{
    using namespace std::chrono_literals;

    if (GetRect() == m_Place || IsIconized() || IsMaximized())
        return;
    // While the main window is hidden, GTK forgets the place of a box that appears.
    if (!m_Corrected && std::chrono::steady_clock::now() < m_Opened + 2s) {
        m_Corrected = true;
        SetSize(m_Place);
        return;
    }
    m_Place = GetRect();
    wxSaveWindowPos(this, k_Section, m_Offset);
}

}
