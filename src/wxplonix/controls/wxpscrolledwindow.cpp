#include <wx/wxpscrolledwindow.h>

namespace plonix {

wxpScrolledWindow::wxpScrolledWindow(wxWindow* parent, int id, const wxPoint& position,
                                     const wxSize& size, long style, const wxString& name)
    : wxScrolledWindow(parent, id, position, size, style, name),
      wxpColorManaged(this)
{
}

}
