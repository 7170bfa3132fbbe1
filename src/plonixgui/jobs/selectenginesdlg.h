#pragma once

#include <wx/wxplonixdlg.h>

namespace plonix {

class EngineCheckList;

/// Lets the user tick pools and engines. Takes and returns their IDs, joined by commas.
class SelectEnginesDlg : public wxPlonixDlg {
public:
    SelectEnginesDlg(wxWindow* parent, const String& selected);

    String GetSelectedEngines() const;
    /// Whether the user has ticked or unticked anything.
    bool HasChanged() const { return m_HasChanged; }

private:
    bool m_HasChanged = false;
    EngineCheckList* m_List;
};

}
