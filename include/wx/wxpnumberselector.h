#pragma once

#include <wx/wxppanel.h>

#include <zelk/string.h>

#include <map>

namespace plonix {

class wxpChoice;
class wxpTextCtrl;

/// Edits a number, some values of which have names.
class wxpNumberSelector : public wxpPanel {
public:
    /// Display names by value.
    using Presets = std::map<String, String, String::ciless>;

    struct Labels {
        /// The entry for other numbers.
        String custom = "Custom:";
        /// The entry for negative numbers, which are then shown without their sign. May be empty.
        String negative;
        /// What replaces the value of a preset when the user chooses one of these entries.
        String customValue;
        String negativeValue;
    };

    enum Flags { k_ReadOnly = 1, k_ProcessEnter = 2 };

    wxpNumberSelector(wxWindow* parent, int id, const Presets& presets, const Labels& labels,
                      long flags = 0);

    wxString GetValue() const;
    /// Sends no event.
    void SetValue(const wxString& value);
    /// Lets the user type a number, or the name of a preset.
    void SetFocus() override;
    /// Lets the user choose a preset.
    void OpenList();

protected:
    /// Selects the preset with this value or name. Returns false if there is none.
    bool SelectValue(const wxString& value);
    bool CanBeNegative() const { return !m_Labels.negative.Empty(); }
    bool IsNegative() const;
    void SelectCustom();
    void SelectNegative();

    wxpTextCtrl* m_Text = nullptr;
    wxpChoice* m_Choice = nullptr;

private:
    void OnValueChange(wxCommandEvent& event);
    void OnChoiceChange(wxCommandEvent& event);
    /// Lets the owner see that a part of this control has lost the focus.
    void Focus(wxFocusEvent& event);

    Presets m_Presets;
    Labels m_Labels;
};

} // namespace plonix
