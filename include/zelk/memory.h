#pragma once

namespace zelk {

/// Records every block that the program allocates, with its call trace, until told to stop.
/// Statistics reports then list the blocks that are still alive.
void _Memory_StartLogging();
void _Memory_StopLogging();

}
