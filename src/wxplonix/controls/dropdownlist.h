#pragma once

#include <wx/odcombo.h>

/// What wxpChoice and wxpComboBox have in common.
namespace plonix {

/// The list that opens below the control. If the control has no text field, typing selects the first
/// entry that begins with the typed text, whether the list is open or not.
class DropDownList : public wxVListBoxComboPopup {
public:
    DropDownList();

    void OnPopup() override;
    void OnDismiss() override;
    void OnComboCharEvent(wxKeyEvent& event) override;
    void PaintComboControl(wxDC& dc, const wxRect& rectangle) override;

private:
    void SelectTyped();

    wxString m_Typed;
    long m_LastKey = 0; // when it was pressed, in milliseconds
};

/// Adds wxBORDER_NONE unless the style has a border.
long WithoutBorder(long style);

enum class ListText { Normal, Selected, Disabled };

void DrawListText(wxDC& dc, const wxRect& rectangle, const wxString& text, ListText look);
void DrawListBackground(wxDC& dc, const wxRect& rectangle, bool selected);

/// Returns true if Enter and Escape belong to an open list of choices or completions.
bool IsListOpen(wxWindow* focused);

}
