#include <zelk/heap.h>

#include <malloc.h>

namespace zelk {

void ReleaseFreeMemory()
{
    malloc_trim(0);
}

}
