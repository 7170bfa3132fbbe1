#pragma once

namespace zelk {

/// Start and stop recording every `operator new` of the process with its call trace. While
/// recording is on, statistics reports list the blocks that have not been freed. Sanitizer builds
/// record nothing. Thread-safe.
void _Memory_StartLogging();
void _Memory_StopLogging();

}
