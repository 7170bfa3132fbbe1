#pragma once

#include <sys/resource.h>

namespace zelk {

/// The limit of open files that the program was started with. The program raises its own; its
/// children get this one, which programs that use `select` need.
const rlimit& OpenFilesAtStart();

}
