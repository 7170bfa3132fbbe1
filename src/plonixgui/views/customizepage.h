#pragma once

#include <wx/wxppanel.h>

class wxSizer;

namespace plonix {

class ViewManager;

/// The tab in which the user adds, edits and removes views.
class CustomizePage : public wxpPanel {
public:
    CustomizePage(wxWindow* parent, ViewManager& views);

private:
    wxSizer* BuildTopRow();
    wxWindow* BuildRows();
    wxSizer* BuildRow(wxWindow* parent, size_t view);
    void ChoosePreset(wxCommandEvent& event);
    void SavePreset();

    ViewManager& m_Views;
};

}
