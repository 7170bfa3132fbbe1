#include <wx/wxpsplitterwindow.h>

namespace plonix {

wxpSplitterWindow::wxpSplitterWindow(wxWindow* parent, int id, const wxPoint& position,
                                     const wxSize& size, long style, const wxString& name)
    : wxSplitterWindow(parent, id, position, size, style, name),
      wxpColorManaged(this)
{
    SetBGColor(ColorName::WindowBGLighter);
}

}
