#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/odcombo.h>

#include <memory>

namespace plonix {

/// A text box with a list of suggestions.
class wxpComboBox : public wxOwnerDrawnComboBox, public wxpColorManaged {
public:
    wxpComboBox(wxWindow* parent, int id, const wxString& value, const wxPoint& position,
                const wxSize& size, const wxArrayString& choices, long style = 0,
                const wxValidator& validator = wxDefaultValidator,
                const wxString& name = wxASCII_STR(wxComboBoxNameStr));
    wxpComboBox(wxWindow* parent, int id, const wxString& value = {},
                const wxPoint& position = wxDefaultPosition, const wxSize& size = wxDefaultSize,
                int count = 0, const wxString choices[] = nullptr, long style = 0,
                const wxValidator& validator = wxDefaultValidator,
                const wxString& name = wxASCII_STR(wxComboBoxNameStr));

    ~wxpComboBox() override;
    bool Enable(bool enable = true) override;

protected:
    void OnDrawItem(wxDC& dc, const wxRect& rectangle, int item, int flags) const override;
    wxCoord OnMeasureItem(size_t item) const override;
    void OnDrawBackground(wxDC& dc, const wxRect& rectangle, int item, int flags) const override;

private:
    void Initialize(const wxArrayString& choices);
    void PlaceTextField(const wxSize& size);
    void DrawFace(wxDC& dc) const;

    class TextColors;
    std::unique_ptr<TextColors> m_TextColors;
};

} // namespace plonix
