#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/splitter.h>

namespace plonix {

class wxpSplitterWindow : public wxSplitterWindow, public wxpColorManaged {
public:
    explicit wxpSplitterWindow(wxWindow* parent, int id = wxID_ANY,
                               const wxPoint& position = wxDefaultPosition,
                               const wxSize& size = wxDefaultSize, long style = wxSP_3D,
                               const wxString& name = "splitter");
};

} // namespace plonix
