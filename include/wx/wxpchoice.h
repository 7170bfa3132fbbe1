#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/choice.h>
#include <wx/odcombo.h>

namespace plonix {

/// A list to choose one entry from, also by typing its name. Sends wxEVT_COMBOBOX.
class wxpChoice : public wxOwnerDrawnComboBox, public wxpColorManaged {
public:
    wxpChoice(wxWindow* parent, int id, const wxPoint& position = wxDefaultPosition,
              const wxSize& size = wxDefaultSize, int count = 0, const wxString choices[] = nullptr,
              long style = 0, const wxValidator& validator = wxDefaultValidator,
              const wxString& name = wxASCII_STR(wxChoiceNameStr));
    wxpChoice(wxWindow* parent, int id, const wxPoint& position, const wxSize& size,
              const wxArrayString& choices, long style = 0,
              const wxValidator& validator = wxDefaultValidator,
              const wxString& name = wxASCII_STR(wxChoiceNameStr));
    ~wxpChoice() override;

    void SetFocus() override;
    void SetCanFocus(bool canFocus) override;

    /// The selected entry, or an empty string.
    wxString GetStringSelection() const override;

protected:
    wxSize DoGetBestSize() const override;
    wxSize GetMinClientSize() const override;
    void OnDrawItem(wxDC& dc, const wxRect& rectangle, int item, int flags) const override;
    wxCoord OnMeasureItem(size_t item) const override;
    void OnDrawBackground(wxDC& dc, const wxRect& rectangle, int item, int flags) const override;

private:
    void Initialize(const wxArrayString& choices);
};

} // namespace plonix
