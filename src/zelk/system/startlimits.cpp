#include "system/startlimits.h"

namespace zelk {
namespace {

rlimit ReadOpenFilesLimit()
{
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    return limit;
}

/// Captured when the library is loaded, before the application raises the limit.
[[maybe_unused]] const rlimit& s_OpenFilesAtLoad = OpenFilesAtStart();

}

const rlimit& OpenFilesAtStart()
{
    static const rlimit limit = ReadOpenFilesLimit();
    return limit;
}

}
