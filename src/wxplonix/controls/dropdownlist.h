#pragma once

#include <wx/dc.h>

/// What wxpChoice and wxpComboBox have in common.
namespace plonix {

/// Adds wxBORDER_NONE unless the style has a border.
long WithoutBorder(long style);

void DrawListText(wxDC& dc, const wxRect& rectangle, const wxString& text, bool selected);
void DrawListBackground(wxDC& dc, const wxRect& rectangle, bool selected);

}
