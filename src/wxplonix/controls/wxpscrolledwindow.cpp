#include <wx/wxpscrolledwindow.h>

namespace plonix {

wxpScrolledWindow::wxpScrolledWindow(wxWindow* parent, int id, const wxPoint& position,
                                     const wxSize& size, long style, const wxString& name)
    : wxScrolledWindow(parent, id, position, size, style, name),
      wxpColorManaged(this)
{
}

void ScrollPageWithWheel(wxWindow* control)
{
    constexpr int k_Lines = 3;
    control->Bind(wxEVT_MOUSEWHEEL, [control](wxMouseEvent& event) {
        wxWindow* page = control->GetParent();
        while (page && !dynamic_cast<wxpScrolledWindow*>(page))
            page = page->GetParent();
        if (page)
            page->ScrollLines(event.GetWheelRotation() > 0 ? -k_Lines : k_Lines);
    });
    for (wxWindow* const child : control->GetChildren())
        ScrollPageWithWheel(child);
}

}
