#include <wx/wxpstaticbox.h>

namespace plonix {

wxpStaticBox::wxpStaticBox(wxWindow* parent, int id, const wxString& label, const wxPoint& position,
                           const wxSize& size, long style, const wxString& name)
    : wxStaticBox(parent, id, label, position, size, style, name),
      wxpColorManaged(this)
{
}

wxpStaticBoxSizer::wxpStaticBoxSizer(wxStaticBox* box, int orientation)
    : wxStaticBoxSizer(box, orientation),
      wxpColorManaged(box)
{
}

wxpStaticBoxSizer::wxpStaticBoxSizer(int orientation, wxWindow* parent, const wxString& label)
    : wxStaticBoxSizer(orientation, parent, label),
      wxpColorManaged(GetStaticBox())
{
}

}
