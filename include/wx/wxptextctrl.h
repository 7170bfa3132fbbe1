#pragma once

#include <wx/textctrl.h>

namespace plonix {

/// A text box with a button that empties it and, if the user has switched it on, completion of the
/// words that the farm knows.
///
/// wxTE_READONLY and wxTE_RICH2 omit the button; wxTE_READONLY, wxTE_MULTILINE, wxTE_PASSWORD and
/// wxTE_RICH omit the completion.
class wxpTextCtrl : public wxTextCtrl {
public:
    wxpTextCtrl(wxWindow* parent, int id, const wxString& value = {},
                const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize,
                long style = 0, const wxValidator& validator = wxDefaultValidator,
                const wxString& name = wxASCII_STR(wxTextCtrlNameStr));

    /// For filters: Escape first empties the box, and closes a dialog only if the box is empty.
    void EmptyWithEscape();

    bool Enable(bool enable = true) override;
    /// True while Enter and Escape belong to the list of completions.
    bool IsCompletionListShown() const;

private:
    void ApplyColors();
    void AddClearButton();
    void ShowClearButton(bool show);
};

/// For boxes with numbers: digits and signs of other scripts, as Japanese and Persian keyboards type
/// them, become those of ASCII. Those in words stay.
void UseASCIIDigits(wxTextCtrl* box);

} // namespace plonix
