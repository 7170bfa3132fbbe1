#include "lists/sortarrows.h"

#include <wx/dcmemory.h>
#include <wx/imaglist.h>

namespace plonix {

wxImageList& SortArrows()
{
    static wxImageList& s_Images = *[] {
        auto* const images = new wxImageList(12, 12);
        for (const SortArrow arrow : {k_Ascending, k_Descending}) {
            wxBitmap bitmap(12, 12);
            wxMemoryDC dc(bitmap);
            dc.SetBackground(*wxWHITE_BRUSH);
            dc.Clear();
            dc.SetBrush(*wxBLACK_BRUSH);
            const bool up = arrow == k_Ascending;
            const int tip = up ? 3 : 8;
            const int base = up ? 8 : 3;
            const wxPoint corners[] = {{6, tip}, {1, base}, {11, base}};
            dc.DrawPolygon(std::size(corners), corners);
            dc.SelectObject(wxNullBitmap);
            images->Add(bitmap, *wxWHITE);
        }
        return images;
    }();
    return s_Images;
}

}
