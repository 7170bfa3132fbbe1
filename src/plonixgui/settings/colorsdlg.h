#pragma once

#include <array>

#include <wx/wxplonixcolors.h>
#include <wx/wxplonixdlg.h>

class wxColourPickerCtrl;

namespace plonix {

/// Edits the colors of the custom scheme.
class ColorsDlg : public wxPlonixDlg {
public:
    explicit ColorsDlg(wxWindow* parent);

    /// Switches to the custom scheme, with the chosen colors.
    void UpdateColors() const;

private:
    std::array<wxColourPickerCtrl*, k_ColorCount> m_Pickers{};
};

}
