#pragma once

#include <wx/frame.h>

#include <wx/wxpcolormanaged.h>
#include <zelk/signal.h>
#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// The base class of all frames. The first one is the program's main window: dialogs belong to it,
/// and the other frames close with it.
class wxPlonixFrame : public wxFrame, public wxpColorManaged {
public:
    static wxPlonixFrame* s_Frame; ///< The main window, or null.
    static Signal0<> s_WinClosed; ///< A frame was destroyed.

    explicit wxPlonixFrame(const wxString& title, const wxPoint& position = wxDefaultPosition,
                           const wxSize& size = wxDefaultSize, long style = wxDEFAULT_FRAME_STYLE);
    /// A small frame that floats on its parent.
    wxPlonixFrame(wxWindow* parent, const wxString& title, long style);
    ~wxPlonixFrame() override;

    bool Show(bool show = true) override;

    /// Restores and saves position, size and whether the frame is maximized or shown full screen,
    /// in a section of the options.
    void LoadWindowPosition(const String& section = "Window");
    void SaveWindowPosition(const String& section = "Window");

    /// Position and size are recorded from this call on.
    void FinishedBuilding() { m_FinishedBuilding = true; }
    bool IsFinishedBuilding() const { return m_FinishedBuilding; }
    /// Returns true if the main window exists and has finished building.
    static bool SIsGuiBuilt();

    const wxPoint& GetCurrontPosition() const { return m_Position; }
    const wxSize& GetCurrentSize() const { return m_Size; }
    /// The size that the frame has, or will have again, when it is not maximized.
    const wxSize& GetRestoredSize() const { return m_RestoredSize; }

    /// Returns true while a menu of any frame is open.
    static bool IsMenuOpen();

protected:
    /// Called after the size was recorded. `restoring` is true if the frame has just stopped being
    /// maximized or shown full screen.
    virtual void SizeHasChanged(const wxSize& /*size*/, const wxSize& /*before*/,
                                bool /*restoring*/)
    {
    }
    virtual void PositionHasChanged(const wxPoint& /*position*/, const wxPoint& /*before*/) {}

private:
    void BindEvents();
    void BecomeMainWindow();
    bool IsShrunk() const;
    void OnMove(wxMoveEvent& event);
    void OnSize(wxSizeEvent& event);

    wxPoint m_Position;
    wxPoint m_PreviousPosition;
    wxSize m_Size;
    wxSize m_RestoredSize;
    wxSize m_OpeningSize; // empty once GTK no longer shrinks the window
    bool m_Maximized = false;
    bool m_FullScreen = false;
    bool m_FinishedBuilding = false;
    bool m_WasShown = false;
    bool m_Appearing = false; // the user has not seen the window yet
};

}
