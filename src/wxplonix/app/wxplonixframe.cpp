#include <wx/wxplonixframe.h>

#include <memory>

#include <wx/app.h>
#include <wx/timer.h>

#include <plonix/plonixapp.h>
#include <wx/windowhelpers.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "base/openmenu.h"

namespace plonix {

wxPlonixFrame* wxPlonixFrame::s_Frame = nullptr;
Signal0<> wxPlonixFrame::s_WinClosed;

wxPlonixFrame::wxPlonixFrame(const wxString& title, const wxPoint& position, const wxSize& size,
                             long style)
    : wxFrame(s_Frame, wxID_ANY, title, position, size, style)
{
    if (s_Frame)
        SetIcons(s_Frame->GetIcons()); // GetIcon finds only one of the standard size
    else
        BecomeMainWindow();
    Manage(this);
    BindEvents();
}

wxPlonixFrame::wxPlonixFrame(wxWindow* parent, const wxString& title, long style)
    : wxFrame(parent, wxID_ANY, title, wxDefaultPosition, wxDefaultSize,
              style | wxCAPTION | wxFRAME_TOOL_WINDOW | wxFRAME_FLOAT_ON_PARENT)
{
    Manage(this);
    BindEvents();
}

wxPlonixFrame::~wxPlonixFrame()
{
    if (s_Frame == this) {
        s_Frame = nullptr;
        DestroyChildren(); // including the other frames
    }
    s_WinClosed.Emit();
}

void wxPlonixFrame::BindEvents()
{
    Bind(wxEVT_MOVE, &wxPlonixFrame::OnMove, this);
    Bind(wxEVT_SIZE, &wxPlonixFrame::OnSize, this);
}

void wxPlonixFrame::BecomeMainWindow()
{
    s_Frame = this;
    wxTheApp->SetTopWindow(this);
    if (!wxImage::FindHandler(wxBITMAP_TYPE_PNG))
        wxImage::AddHandler(new wxPNGHandler);
    wxpLoadColorScheme();
    if (Application* application = Application::GetApplication()) {
        // Other programs send this request, which arrives on another thread.
        application->AddPipeHandler("COLORS", [](const String&) {
            wxTheApp->CallAfter(&wxpLoadColorScheme);
            return true;
        });
    }
}

bool wxPlonixFrame::Show(bool show)
{
    if (!show || std::exchange(m_WasShown, true))
        return wxFrame::Show(show);

    // GTK can move a window while it appears, and can shrink the first one of a process to its
    // smallest size even after its activation.
    constexpr int k_Interval = 100;
    constexpr int k_Checks = 10;
    const auto timer = std::make_shared<wxTimer>(this);
    const wxRect place = GetRect();
    const auto restore = [this, place] {
        if (!IsMaximized() && !IsFullScreen())
            SetSize(place);
    };

    m_Appearing = true;
    m_OpeningSize = place.GetSize();
    Bind(wxEVT_ACTIVATE, [this, restore, timer](wxActivateEvent& event) {
        event.Skip();
        if (!std::exchange(m_Appearing, false))
            return;
        restore();
        timer->Start(k_Interval);
    });
    Bind(
        wxEVT_TIMER,
        [this, restore, timer, checks = 0](wxTimerEvent&) mutable {
            if (IsShrunk())
                restore();
            if (++checks < k_Checks)
                return;
            timer->Stop();
            m_OpeningSize = {};
        },
        timer->GetId());
    return wxFrame::Show(true);
}

/// Returns true if GTK has made the window smaller while it opens.
bool wxPlonixFrame::IsShrunk() const
{
    return GetSize().x < m_OpeningSize.x || GetSize().y < m_OpeningSize.y;
}

bool wxPlonixFrame::SIsGuiBuilt()
{
    return s_Frame && s_Frame->IsFinishedBuilding();
}

bool wxPlonixFrame::IsMenuOpen()
{
    return IsAnyMenuOpen();
}

void wxPlonixFrame::OnSize(wxSizeEvent& event)
{
    event.Skip();
    if (!m_FinishedBuilding || m_Appearing)
        return LogDebug("Size event ignored because gui is not finished building");
    if (event.GetSize() == m_Size)
        return LogDebug("Size event ignored because it is a duplicate event");

    const wxSize before = std::exchange(m_Size, event.GetSize());
    const bool wasMaximized = std::exchange(m_Maximized, IsMaximized());
    const bool wasFullScreen = std::exchange(m_FullScreen, IsFullScreen());
    const bool restoring = (wasMaximized && !m_Maximized) || (wasFullScreen && !m_FullScreen);
    const wxRect restored(m_Position, m_RestoredSize);
    if (restoring && GetRect() != restored) {
        SetSize(restored);
        return LogDebug("Size event ignored because we're restoring the correct size");
    }

    // The move to the maximized place can arrive before the frame counts as maximized.
    if (!wasMaximized && m_Maximized && m_Position == GetPosition())
        m_Position = m_PreviousPosition;
    if (IsShrunk())
        return LogDebug("Size not kept because the window is still opening");
    if (!m_Maximized && !m_FullScreen)
        m_RestoredSize = m_Size;
    SizeHasChanged(m_Size, before, restoring);
}

void wxPlonixFrame::OnMove(wxMoveEvent& event)
{
    event.Skip();
    if (!m_FinishedBuilding || m_Appearing || IsIconized() || IsMaximized() || IsFullScreen())
        return;
    if (m_Maximized || m_FullScreen)
        return; // OnSize will restore the position
    m_PreviousPosition = std::exchange(m_Position, GetPosition());
    PositionHasChanged(m_Position, m_PreviousPosition);
}

void wxPlonixFrame::LoadWindowPosition(const String& section)
{
    wxSetWindowPos(this, section);
    m_Position = m_PreviousPosition = GetPosition();
    m_Size = m_RestoredSize = GetSize();

    OptionsFile& options = PlonixApp::GetOptions();
    m_Maximized = options.GetValue(section, "IsMaximized", false);
    m_FullScreen = options.GetValue(section, "IsFullScreen", false);
    Maximize(m_Maximized);
    ShowFullScreen(m_FullScreen);
}

void wxPlonixFrame::SaveWindowPosition(const String& section)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    options.SetValue(
        section, "Window",
        SFormat("%d, %d, %d, %d", m_Position.x, m_Position.y, m_RestoredSize.x, m_RestoredSize.y));
    options.SetValue(section, "IsMinimized", IsIconized());
    options.SetValue(section, "IsMaximized", m_Maximized);
    options.SetValue(section, "IsFullScreen", m_FullScreen);
}

}
