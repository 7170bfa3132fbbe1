#include <zelk/heap.h>

#include <malloc.h>

namespace zelk {

void ReleaseFreeMemory()
{
    malloc_trim(0);
}

void UseOneHeap()
{
    constexpr int k_Growth = 1 << 20;
    constexpr int k_KeptForReuse = 32 << 20;

    mallopt(M_ARENA_MAX, 1);
    mallopt(M_TOP_PAD, k_Growth);
    // The first use of new pages would take half of the time in which a long list is sorted.
    mallopt(M_MMAP_THRESHOLD, k_KeptForReuse);
    mallopt(M_TRIM_THRESHOLD, k_KeptForReuse);
}

}
