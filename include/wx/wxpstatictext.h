#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/stattext.h>

namespace plonix {

class wxpStaticText : public wxStaticText, public wxpColorManaged {
public:
    wxpStaticText(wxWindow* parent, int id, const wxString& label,
                  const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize,
                  long style = 0, const wxString& name = wxASCII_STR(wxStaticTextNameStr));
};

} // namespace plonix
