#pragma once

#include <wx/odcombo.h>

/// What wxpChoice and wxpComboBox have in common.
namespace plonix {

/// The list that opens below the control. If the control has no text field, typing selects the first
/// entry that begins with the typed text, whether the list is open or not.
class DropDownList : public wxVListBoxComboPopup {
public:
    DropDownList();

    void Init() override;
    void OnPopup() override;
    void OnDismiss() override;
    void OnComboCharEvent(wxKeyEvent& event) override;
    void PaintComboControl(wxDC& dc, const wxRect& rectangle) override;

private:
    /// Selects the first entry that begins with the typed text. Returns false if there is none.
    bool SelectFirst(const wxString& typed);

    wxString m_Typed;
    int m_Found = wxNOT_FOUND; // the entry that m_Typed has selected
};

/// Adds wxBORDER_NONE unless the style has a border.
long WithoutBorder(long style);

enum class ListText { Normal, Selected, Disabled };

void DrawListText(wxDC& dc, const wxRect& rectangle, const wxString& text, ListText look);
void DrawListBackground(wxDC& dc, const wxRect& rectangle, bool selected);

/// Returns true if Enter and Escape belong to an open list of choices or completions.
bool IsListOpen(wxWindow* focused);

}
