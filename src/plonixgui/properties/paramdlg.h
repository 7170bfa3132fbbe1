#pragma once

#include <memory>

#include <wx/wxplonixdlg.h>

namespace plonix {

class Parameter;
class PropertyGrid;

/// Edits a value that consists of several named values.
class ParamDlg : public wxPlonixDlg {
public:
    /// `section` and `gridStyle` are those of a PropertyGrid.
    ParamDlg(wxWindow* parent, std::shared_ptr<const Parameter> parameter, const String& value,
             const String& section, long gridStyle);

    String GetValue() const;

private:
    const std::shared_ptr<const Parameter> m_Parameter;
    PropertyGrid* m_Grid;
};

}
