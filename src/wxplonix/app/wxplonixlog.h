#pragma once

#include <wx/log.h>

namespace plonix {

/// Writes the toolkit's messages to the program's log.
class wxPlonixLog : public wxLog {
protected:
    void DoLogRecord(wxLogLevel level, const wxString& text, const wxLogRecordInfo& info) override;
};

}
