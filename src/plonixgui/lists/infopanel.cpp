#include "lists/infopanel.h"

#include <wx/wxplonixdlg.h>

namespace plonix {

InfoPanel::InfoPanel(wxWindow* parent) : wxpPanel(parent)
{
    SetBGColor(ColorName::WindowBG);
    Hide();
}

void InfoPanel::DoHide()
{
    Hide();
}

void InfoPanel::Redraw()
{
    Refresh();
}

wxpStaticText* InfoPanel::NewStatic(wxWindow* parent, const wxString& label, bool bold, bool italic,
                                    int sizeChange)
{
    return wxPlonixDlg::_NewStatic(parent, label, bold, italic, sizeChange);
}

}
