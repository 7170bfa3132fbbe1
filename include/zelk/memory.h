#pragma once

namespace zelk {

/// Start and stop recording allocations with their call traces. While recording is on, statistics
/// reports list the blocks that have not been freed. Thread-safe.
void _Memory_StartLogging();
void _Memory_StopLogging();

}
