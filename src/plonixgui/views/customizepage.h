#pragma once

#include <wx/scrolwin.h>
#include <wx/wxppanel.h>

class wxSizer;

namespace plonix {

class ViewManager;
class wxpButton;

/// The tab in which the user adds, edits and removes views.
class CustomizePage : public wxpPanel {
public:
    CustomizePage(wxWindow* parent, ViewManager& views);

    // In scroll units. The page is built again after each change of the set of views.

    int GetScrollPosition() const;
    void SetScrollPosition(int position);

private:
    wxSizer* BuildTopRow();
    wxScrolledWindow* BuildRows();
    wxSizer* BuildRow(wxWindow* parent, size_t view);
    void OnIdle(wxIdleEvent& event);
    void ChoosePreset(wxCommandEvent& event);
    void SavePreset();

    ViewManager& m_Views;
    wxpButton* m_SavePreset;
    wxScrolledWindow* m_Rows;
    int m_ScrollTo = 0;
};

}
