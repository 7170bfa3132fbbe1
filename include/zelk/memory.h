#pragma once

namespace zelk {

/// Records every block that the library itself allocates, with its call trace, until told to stop.
/// Statistics reports then list the blocks that are still alive, and those that somebody else freed:
/// the library doesn't see that.
void _Memory_StartLogging();
void _Memory_StopLogging();

}
