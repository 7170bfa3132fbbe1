#pragma once

#include <mutex>

#include <wx/debug.h>
#include <wx/log.h>

namespace plonix {

/// Keeps wxWidgets from writing to the console or aborting when it is given malformed input. Callers
/// check its results instead. Thread-safe.
inline void SilenceWx()
{
    static std::once_flag s_Done;
    std::call_once(s_Done, [] {
        wxLog::EnableLogging(false);
        wxDisableAsserts();
    });
}

}
