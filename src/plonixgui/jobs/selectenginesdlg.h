#pragma once

#include <wx/wxplonixdlg.h>

namespace plonix {

class EngineCheckList;

/// Lets the user tick pools and engines. Takes and returns their IDs, joined by commas.
class SelectEnginesDlg : public wxPlonixDlg {
public:
    SelectEnginesDlg(wxWindow* parent, const String& selected);

    String GetSelectedEngines() const;
    /// Whether the user has checked all engines, or none, with one command.
    bool HasChangedAll() const { return m_HasChangedAll; }

private:
    bool m_HasChangedAll = false;
    EngineCheckList* m_List;
};

}
