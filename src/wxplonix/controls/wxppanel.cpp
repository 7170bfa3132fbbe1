#include <wx/wxppanel.h>

namespace plonix {

wxpPanel::wxpPanel(wxWindow* parent, int id, const wxPoint& position, const wxSize& size,
                   long style, const wxString& name)
    : wxPanel(parent, id, position, size, style, name),
      wxpColorManaged(this)
{
}

}
