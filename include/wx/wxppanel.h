#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/panel.h>

namespace plonix {

class wxpPanel : public wxPanel, public wxpColorManaged {
public:
    explicit wxpPanel(wxWindow* parent, int id = wxID_ANY,
                      const wxPoint& position = wxDefaultPosition,
                      const wxSize& size = wxDefaultSize, long style = wxTAB_TRAVERSAL,
                      const wxString& name = wxASCII_STR(wxPanelNameStr));
};

} // namespace plonix
