#pragma once

#include <zelk/log.h>

#include "tools/output.h"

/// Problems go to both the log and standard output.
namespace plonix {

inline void ReportError(const String& text)
{
    LogError(text);
    PrintLine("error: " + text);
}

inline void ReportWarning(const String& text)
{
    LogWarning(text);
    PrintLine("warning: " + text);
}

}
