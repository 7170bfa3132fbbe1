#pragma once

namespace zelk {

/// Returns the heap's free pages to the OS. The allocator itself keeps them as long as a block
/// behind them is in use. Other threads' allocations may have to wait for some milliseconds.
void ReleaseFreeMemory();

/// Makes all threads allocate from one heap. The heaps that other threads would use grow by a page at
/// a time, which takes a quarter of the time in which a thread receives a large farm. Call it before
/// the first thread starts.
void UseOneHeap();

}
