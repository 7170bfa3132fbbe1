#include "app/wxplonixlog.h"

#include <wx/wxpstring.h>
#include <zelk/log.h>

namespace plonix {
namespace {

LogLevel OurLevel(wxLogLevel level)
{
    switch (level) {
    case wxLOG_FatalError: return LogLevel::FatalError;
    case wxLOG_Error: return LogLevel::Error;
    case wxLOG_Warning: return LogLevel::Warning;
    case wxLOG_Message:
    case wxLOG_Status: return LogLevel::Status;
    case wxLOG_Debug:
    case wxLOG_Trace: return LogLevel::Debug;
    default: return LogLevel::Info;
    }
}

}

void wxPlonixLog::DoLogRecord(wxLogLevel level, const wxString& text, const wxLogRecordInfo&)
{
    // Scripts that search the logs of a farm rely on this prefix, so it does not follow the version.
    GlobalLog(OurLevel(level), "wxWidgets 3.2.1: " + FromWx(text));
}

}
