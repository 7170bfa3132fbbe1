#pragma once

#include <wx/scrolwin.h>
#include <wx/wxppanel.h>

class wxSizer;

namespace plonix {

class ViewManager;
class wxpButton;
class wxpChoice;

/// The tab in which the user adds, edits and removes views.
class CustomizePage : public wxpPanel {
public:
    CustomizePage(wxWindow* parent, ViewManager& views);

    /// Shows the current views and presets.
    void Rebuild();

private:
    wxSizer* BuildTopRow();
    wxScrolledWindow* BuildRows();
    wxSizer* BuildRow(wxWindow* parent, size_t view);
    void OnIdle(wxIdleEvent& event);
    void ResetViews();
    void ChoosePreset(wxpChoice& choice);
    void SavePreset();

    ViewManager& m_Views;
    wxpButton* m_SavePreset;
    wxScrolledWindow* m_Rows = nullptr;
    wxPoint m_ScrollTo; // in scroll units
};

}
