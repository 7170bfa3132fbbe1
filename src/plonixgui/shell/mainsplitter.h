#pragma once

#include <wx/wxpsplitterwindow.h>

namespace plonix {

class InfoPane;
class ViewManager;

/// The farm pane: the views on the left and the info pane on the right. Remembers the position of
/// the sash and whether the info pane is shown.
class MainSplitter : public wxpSplitterWindow {
public:
    explicit MainSplitter(wxWindow* parent);

    ViewManager& GetViews() { return *m_Views; }
    InfoPane& GetInfoPane() { return *m_InfoPane; }

    bool IsInfoPaneShown() const { return IsSplit(); }
    void ShowInfoPane(bool show);

private:
    void OnSize(wxSizeEvent& event);
    void OnDrag(wxSplitterEvent& event);
    void OnSashMoved(wxSplitterEvent& event);
    void OnUnsplit(wxSplitterEvent& event);
    void Split();

    ViewManager* m_Views;
    InfoPane* m_InfoPane;
    double m_Ratio; // the views' share of the width
    bool m_Dragged = false;
};

}
