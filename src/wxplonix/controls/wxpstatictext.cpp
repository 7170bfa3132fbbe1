#include <wx/wxpstatictext.h>

namespace plonix {

wxpStaticText::wxpStaticText(wxWindow* parent, int id, const wxString& label,
                             const wxPoint& position, const wxSize& size, long style,
                             const wxString& name)
    : wxStaticText(parent, id, label, position, size, style, name),
      wxpColorManaged(this)
{
}

}
