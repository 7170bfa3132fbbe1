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

    mallopt(M_ARENA_MAX, 1);
    mallopt(M_TOP_PAD, k_Growth);
}

}
