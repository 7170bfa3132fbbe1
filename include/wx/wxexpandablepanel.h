#pragma once

#include <wx/wxppanel.h>

#include <zelk/string.h>

class wxBoxSizer;

namespace plonix {

class wxpBitmapButton;
class wxpStaticText;

/// A panel whose content the user can show and hide. The options file remembers which.
///
/// Derived classes set the option and the labels, call CreateInfrastructure once, and add their
/// controls to ExpandableSizer.
class wxExpandablePanel : public wxpPanel {
public:
    /// The ID of the button, and of the event that a click on the label sends too.
    static constexpr int k_ExpandID = 8313;

    wxExpandablePanel(wxWindow* parent, wxOrientation orientation);

    /// Without a button the panel is always open.
    void CreateInfrastructure(const wxString& tooltip, bool withButton);
    wxSizer* ExpandableSizer();

    bool IsExpanded() const { return m_Expanded; }
    /// The labels are shown from the next change of the state on.
    void SetClosedLabel(const wxString& label) { m_ClosedLabel = label; }
    void SetOpenLabel(const wxString& label) { m_OpenLabel = label; }

protected:
    /// Shows or hides the content, as m_Expanded says.
    void Expand();
    /// Changes and stores the state.
    void OnExpand(wxCommandEvent& event);

    bool m_Expanded = false;
    String m_OptionSection;
    String m_OptionKey;
    wxString m_ClosedLabel;
    wxString m_OpenLabel;

private:
    wxOrientation m_Orientation;
    wxpBitmapButton* m_Button = nullptr;
    wxpStaticText* m_Label = nullptr;
    wxBoxSizer* m_ContentSizer = nullptr;
};

} // namespace plonix
