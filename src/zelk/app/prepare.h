#pragma once

namespace zelk {

/// Installs the fault and interrupt handlers, ignores SIGPIPE, and raises the limit on open files
/// to its maximum. Call it once per process, before anything else.
void PrepareProcess();

}
