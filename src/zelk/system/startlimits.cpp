#include "system/startlimits.h"

namespace zelk {
namespace {

rlimit ReadOpenFilesLimit()
{
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    return limit;
}

/// Read while the library loads, before anything changes it.
[[maybe_unused]] const rlimit& s_OpenFilesAtLoad = OpenFilesAtStart();

}

const rlimit& OpenFilesAtStart()
{
    static const rlimit limit = ReadOpenFilesLimit();
    return limit;
}

}
