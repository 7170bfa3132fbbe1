#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/bmpbuttn.h>

namespace plonix {

class wxpBitmapButton : public wxBitmapButton, public wxpColorManaged {
public:
    wxpBitmapButton(wxWindow* parent, int id, const wxBitmapBundle& bitmap);
};

} // namespace plonix
