#include <wx/wxpbitmapbutton.h>

namespace plonix {

wxpBitmapButton::wxpBitmapButton(wxWindow* parent, int id, const wxBitmapBundle& bitmap)
    : wxBitmapButton(parent, id, bitmap, wxDefaultPosition, wxDefaultSize,
                     wxBORDER_NONE | wxBU_EXACTFIT),
      wxpColorManaged(this)
{
    SetBGColor(ColorName::WindowBG);
}

}
