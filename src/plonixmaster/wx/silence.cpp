#include <wx/debug.h>
#include <wx/log.h>

namespace plonix {
namespace {

/// Keeps wxWidgets from writing to the console or aborting when it is given malformed input. Callers
/// check its results instead.
const struct Silence {
    Silence()
    {
        wxLog::EnableLogging(false);
        wxDisableAsserts();
    }
} s_Silence;

}
}
