#include <wx/wxpstaticbox.h>

#include <gtk/gtk.h>

namespace plonix {
namespace {

/// An empty label leaves a gap in the frame.
void RemoveEmptyLabel(wxStaticBox& box)
{
    if (box.GetLabel().empty())
        gtk_frame_set_label_widget(GTK_FRAME(box.GetHandle()), nullptr);
}

}

wxpStaticBox::wxpStaticBox(wxWindow* parent, int id, const wxString& label, const wxPoint& position,
                           const wxSize& size, long style, const wxString& name)
    : wxStaticBox(parent, id, label, position, size, style, name),
      wxpColorManaged(this)
{
    RemoveEmptyLabel(*this);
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
    RemoveEmptyLabel(*GetStaticBox());
}

/// The toolkit leaves space for the best width of the box, to which GTK adds the current width of the
/// controls. The box would never become narrower.
wxSize wxpStaticBoxSizer::CalcMin()
{
    int top = 0;
    int other = 0;
    GetStaticBox()->GetBordersForSizer(&top, &other);
    wxSize size = wxBoxSizer::CalcMin();
    size.IncTo(wxSize(GetStaticBox()->GetTextExtent(GetStaticBox()->GetLabel()).x, 0));
    return size + wxSize(2 * other, top + other);
}

}
