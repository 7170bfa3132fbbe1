#include <wx/wxpline.h>

#include <wx/dcclient.h>

#include <wx/wxpdrawing.h>

namespace plonix {

wxpLine::wxpLine(wxWindow* parent) : wxpPanel(parent)
{
    m_container.DisableSelfFocus();
    SetMinSize(wxSize(-1, 25));
    Bind(wxEVT_PAINT, &wxpLine::Paint, this);
}

void wxpLine::Paint(wxPaintEvent&)
{
    wxPaintDC dc(this);
    dc.SetPen(ThinPen(wxpGetColor(ColorName::TextGrey)));
    const wxSize size = GetClientSize();
    const int y = size.y * 3 / 5;
    dc.DrawLine(0, y, size.x, y);
}

}
