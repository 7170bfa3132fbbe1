#pragma once

#include <wx/wxppanel.h>

namespace plonix {

class wxpCheckBox;
class wxpTextCtrl;
class wxTextLineCtrl;

/// The search bar of a text viewer.
class wxTextLineSearchPanel : public wxpPanel {
public:
    wxTextLineSearchPanel(wxTextLineCtrl& viewer, wxWindow* parent);

    void Toggle();

private:
    void Search(bool down);
    void OnKey(wxKeyEvent& event);

    wxTextLineCtrl& m_Viewer;
    wxpTextCtrl* m_Text;
    wxpCheckBox* m_MatchCase;
};

}
