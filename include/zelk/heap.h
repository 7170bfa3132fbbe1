#pragma once

namespace zelk {

/// Returns the heap's free pages to the OS. The allocator itself keeps them as long as a block
/// behind them is in use. Other threads' allocations may have to wait for some milliseconds.
void ReleaseFreeMemory();

}
