#pragma once

#include <wx/odcombo.h>

/// What wxpChoice and wxpComboBox have in common.
namespace plonix {

/// The list that opens below the control.
class DropDownList : public wxVListBoxComboPopup {
public:
    void OnPopup() override;
    void OnDismiss() override;
    void PaintComboControl(wxDC& dc, const wxRect& rectangle) override;
};

/// Adds wxBORDER_NONE unless the style has a border.
long WithoutBorder(long style);

enum class ListText { Normal, Selected, Disabled };

void DrawListText(wxDC& dc, const wxRect& rectangle, const wxString& text, ListText look);
void DrawListBackground(wxDC& dc, const wxRect& rectangle, bool selected);

/// Returns true if Enter and Escape belong to an open list of choices or completions.
bool IsListOpen(wxWindow* focused);

}
