#include "shell/mainsplitter.h"

#include <algorithm>
#include <utility>

#include <plonix/plonixapp.h>
#include <zelk/optionsfile.h>

#include "panels/infopane.h"
#include "views/viewmanager.h"

namespace plonix {

namespace {

constexpr const char* o_Window = "Window";
constexpr const char* o_InfoPane = "InfoPane";
constexpr const char* o_Splitter = "Splitter";
constexpr double k_DefaultRatio = 0.75;

double StoredRatio()
{
    const double ratio = PlonixApp::GetOptions().GetValue(o_Window, o_Splitter, k_DefaultRatio);
    return ratio > 0 && ratio < 1 ? ratio : k_DefaultRatio;
}

}

MainSplitter::MainSplitter(wxWindow* parent)
    : wxpSplitterWindow(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize,
                        wxSP_3DSASH | wxSP_LIVE_UPDATE | wxSP_PERMIT_UNSPLIT, "splitterWindow"),
      m_Views(new ViewManager(this)),
      m_InfoPane(new InfoPane(this)),
      m_Ratio(StoredRatio())
{
    SetMinimumPaneSize(150);
    Initialize(m_Views);
    m_InfoPane->Hide();
    if (PlonixApp::GetOptions().GetValue(o_Window, o_InfoPane, true))
        Split();

    Bind(wxEVT_SIZE, &MainSplitter::OnSize, this);
    Bind(wxEVT_SPLITTER_SASH_POS_CHANGING, &MainSplitter::OnDrag, this);
    Bind(wxEVT_SPLITTER_SASH_POS_CHANGED, &MainSplitter::OnSashMoved, this);
    Bind(wxEVT_SPLITTER_UNSPLIT, &MainSplitter::OnUnsplit, this);
}

void MainSplitter::ShowInfoPane(bool show)
{
    if (show == IsInfoPaneShown())
        return;
    if (show)
        Split();
    else
        Unsplit(m_InfoPane);
    PlonixApp::GetOptions().SetValue(o_Window, o_InfoPane, show);
}

void MainSplitter::Split()
{
    m_InfoPane->Show();
    SplitVertically(m_Views, m_InfoPane, static_cast<int>(GetClientSize().x * m_Ratio));
}

/// The panes keep their shares of the width. With gravity instead, the sash would stay where the
/// smallest of the sizes has put it that the window passes through before it is first shown.
void MainSplitter::OnSize(wxSizeEvent& event)
{
    event.Skip();
    if (IsSplit())
        SetSashPosition(static_cast<int>(GetClientSize().x * m_Ratio));
}

void MainSplitter::OnDrag(wxSplitterEvent& event)
{
    event.Skip();
    if (event.GetEventObject() != this)
        return;
    m_Dragged = true;
    // At an edge, the sash removes the pane there. The views always stay.
    event.SetSashPosition(std::max(event.GetSashPosition(), GetMinimumPaneSize()));
}

/// Resizing the window moves the sash too. The views have splitters of their own.
void MainSplitter::OnSashMoved(wxSplitterEvent& event)
{
    event.Skip();
    if (event.GetEventObject() != this || !std::exchange(m_Dragged, false))
        return;
    m_Ratio = static_cast<double>(event.GetSashPosition()) / GetClientSize().x;
    PlonixApp::GetOptions().SetValue(o_Window, o_Splitter, m_Ratio);
}

void MainSplitter::OnUnsplit(wxSplitterEvent& event)
{
    event.Skip();
    if (event.GetEventObject() != this)
        return;
    m_Dragged = false;
    PlonixApp::GetOptions().SetValue(o_Window, o_InfoPane, false);
}

}
