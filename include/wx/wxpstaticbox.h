#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/sizer.h>
#include <wx/statbox.h>

namespace plonix {

class wxpStaticBox : public wxStaticBox, public wxpColorManaged {
public:
    wxpStaticBox(wxWindow* parent, int id, const wxString& label,
                 const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize,
                 long style = 0, const wxString& name = wxASCII_STR(wxStaticBoxNameStr));
};

/// Manages the colors of the box that it draws around its items.
class wxpStaticBoxSizer : public wxStaticBoxSizer, public wxpColorManaged {
public:
    wxpStaticBoxSizer(wxStaticBox* box, int orientation);
    wxpStaticBoxSizer(int orientation, wxWindow* parent, const wxString& label = {});

    wxSize CalcMin() override;
};

} // namespace plonix
