#pragma once

#include <sys/resource.h>

namespace zelk {

/// Returns the RLIMIT_NOFILE that the program was started with. We raise our own limit, but
/// children get the original one, because programs that use `select` depend on it.
const rlimit& OpenFilesAtStart();

}
