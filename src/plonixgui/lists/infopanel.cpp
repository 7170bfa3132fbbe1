#include "lists/infopanel.h"

#include <wx/wxpstatictext.h>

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
    auto* const text = new wxpStaticText(parent, wxID_ANY, wxControl::EscapeMnemonics(label));
    wxFont font = text->GetFont();
    if (bold)
        font.MakeBold();
    if (italic)
        font.MakeItalic();
    font.SetPointSize(font.GetPointSize() + sizeChange);
    text->SetFont(font);
    return text;
}

}
