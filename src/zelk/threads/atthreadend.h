#pragma once

namespace zelk {

/// Registers `function(data)` to run when the calling thread exits, even if Zelk did not start it.
/// Callbacks run in reverse order of registration, after the destructors of thread_local objects.
void AtThreadEnd(void (*function)(void*), void* data);

}
