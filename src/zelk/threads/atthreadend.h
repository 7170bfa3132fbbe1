#pragma once

namespace zelk {

/// Calls `function` with `data` when the calling thread ends, whoever started it. The last one asked
/// for is called first, after the thread's own thread_local objects have gone.
void AtThreadEnd(void (*function)(void*), void* data);

}
