#include <zelk/memory.h>

#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <new>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/thread.h>

#include "report/calltext.h"

namespace zelk {
namespace {

/// An allocator that bypasses `operator new`, so that recording does not record itself.
template <class T>
struct MallocAllocator {
    using value_type = T;

    MallocAllocator() = default;
    template <class U>
    MallocAllocator(const MallocAllocator<U>&)
    {
    }

    T* allocate(size_t count)
    {
        if (void* memory = malloc(count * sizeof(T)))
            return static_cast<T*>(memory);
        throw std::bad_alloc();
    }
    void deallocate(T* memory, size_t) { free(memory); }
    bool operator==(const MallocAllocator&) const { return true; }
};

struct MemoryBlock {
    time_t when;
    size_t size;
    unsigned long threadID;
    _CallItem calls[15];
    size_t callCount;
};

using MemoryBlocks =
    std::map<void*, MemoryBlock, std::less<>, MallocAllocator<std::pair<void* const, MemoryBlock>>>;

constinit std::atomic<bool> s_RecordingMemory = false;
constinit std::atomic<uint64> s_CurrentBytes = 0;
constinit std::atomic<uint64> s_TotalBytes = 0;
constinit std::mutex s_MemoryBlocksLock;

/// Never destroyed, because memory is freed until the process exits.
MemoryBlocks& GetMemoryBlocks()
{
    static MemoryBlocks& blocks = *new (malloc(sizeof(MemoryBlocks))) MemoryBlocks;
    return blocks;
}

void RecordMemory(void* address, size_t size)
{
    s_CurrentBytes += size;
    s_TotalBytes += size;

    MemoryBlock block{time(nullptr), size, Thread::CurrentThreadID(), {}, 0};
    block.callCount = _GetCallStack(block.calls, std::size(block.calls));
    if (block.callCount == 0)
        return;

    std::lock_guard hold(s_MemoryBlocksLock);
    if (s_RecordingMemory)
        GetMemoryBlocks().insert_or_assign(address, block);
}

void ForgetMemory(void* address)
{
    std::lock_guard hold(s_MemoryBlocksLock);
    const auto found = GetMemoryBlocks().find(address);
    if (found == GetMemoryBlocks().end())
        return;
    s_CurrentBytes -= found->second.size;
    GetMemoryBlocks().erase(found);
}

template <class Allocate>
void* AllocateMemory(size_t size, Allocate allocate)
{
    void* memory = allocate();
    while (!memory) {
        const std::new_handler handler = std::get_new_handler();
        if (!handler)
            throw std::bad_alloc();
        handler();
        memory = allocate();
    }
    if (s_RecordingMemory.load(std::memory_order_relaxed)) [[unlikely]]
        RecordMemory(memory, size);
    return memory;
}

[[maybe_unused]] void FreeMemory(void* memory)
{
    if (s_RecordingMemory.load(std::memory_order_relaxed) && memory) [[unlikely]]
        ForgetMemory(memory);
    free(memory);
}

/// Appends the blocks that have not been freed to each statistics report.
struct MemoryReporter : HasSlots<ThreadPolicy::LocalThreaded> {
    static MemoryReporter& Get()
    {
        static MemoryReporter& reporter = *new MemoryReporter;
        return reporter;
    }

    void Report(FILE* out);
};

void MemoryReporter::Report(FILE* out)
{
    // Work on a copy: formatting allocates, and recording an allocation takes this lock.
    std::unique_lock hold(s_MemoryBlocksLock);
    const MemoryBlocks blocks = GetMemoryBlocks();
    hold.unlock();

    _DoFTrace(out, "Memory:   %llu bytes currently,   %llu bytes ever\n", s_CurrentBytes.load(),
              s_TotalBytes.load());
    _DoFTrace(out, "Dumping allocated memory objects:\n\n");
    const time_t now = time(nullptr);
    for (const auto& [address, block] : blocks) {
        const String when = Time().FromTimeT(block.when).Format("%Y-%m-%d %H:%M:%S");
        _DoFTrace(out, "%zu bytes by thread <%lx> %s (%ld seconds ago)", block.size, block.threadID,
                  when.c_str(), now - block.when);
        for (size_t i = 0; i < block.callCount; ++i)
            _DoFTrace(out, "\n\t%s", CallText(block.calls[i]).c_str());
        _DoFTrace(out, "\n\n");
    }
}

}

void _Memory_StartLogging()
{
    _CallEntry here;

    Application* application = Application::GetApplication();
    if (!s_RecordingMemory.exchange(true) && application)
        application->StatisticsReport.Connect(&MemoryReporter::Get(), &MemoryReporter::Report);
}

void _Memory_StopLogging()
{
    _CallEntry here;

    MemoryReporter::Get().DisconnectAll();

    MemoryBlocks forgotten;
    std::lock_guard hold(s_MemoryBlocksLock);
    s_RecordingMemory = false;
    forgotten.swap(GetMemoryBlocks());
}

}

// These replace the allocation functions of the whole process, because a block is often allocated
// in one module and freed in another. The nothrow forms call them. Sanitizers provide their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

void* operator new(size_t size)
{
    return zelk::AllocateMemory(size, [size] { return malloc(size); });
}

void* operator new(size_t size, std::align_val_t alignment)
{
    return zelk::AllocateMemory(size,
                                [=] { return memalign(static_cast<size_t>(alignment), size); });
}

void* operator new[](size_t size)
{
    return operator new(size);
}

void* operator new[](size_t size, std::align_val_t alignment)
{
    return operator new(size, alignment);
}

void operator delete(void* memory) noexcept
{
    zelk::FreeMemory(memory);
}

void operator delete[](void* memory) noexcept
{
    zelk::FreeMemory(memory);
}

void operator delete(void* memory, size_t) noexcept
{
    zelk::FreeMemory(memory);
}

void operator delete[](void* memory, size_t) noexcept
{
    zelk::FreeMemory(memory);
}

void operator delete(void* memory, std::align_val_t) noexcept
{
    zelk::FreeMemory(memory);
}

void operator delete[](void* memory, std::align_val_t) noexcept
{
    zelk::FreeMemory(memory);
}

void operator delete(void* memory, size_t, std::align_val_t) noexcept
{
    zelk::FreeMemory(memory);
}

void operator delete[](void* memory, size_t, std::align_val_t) noexcept
{
    zelk::FreeMemory(memory);
}

#endif
