#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <source_location>

#include <zelk/string.h>

namespace zelk {

/// One line of a call trace. The texts live as long as the program.
struct _CallItem {
    const char* function = nullptr;
    const char* file = nullptr;
    int line = 0;
};

/// What one thread is doing: the traced functions that run on it, the outermost first. Only the
/// thread itself writes; any thread may read.
struct _ThreadCallStack {
    static constexpr unsigned k_Depth = 32;

    std::atomic<std::source_location> calls[k_Depth];
    std::atomic<unsigned> depth = 0;
};

/// The calling thread's record; null until its first traced call.
extern constinit thread_local _ThreadCallStack* _t_CallStack
    __attribute__((tls_model("initial-exec")));
_ThreadCallStack* _NewThreadCallStack();

/// Puts a function on its thread's call trace for as long as it runs: `_CallEntry here;`.
///
/// Exceptions, log dumps and the heartbeat show the traces. It costs a few stores, no lock and no
/// allocation. Calls nested deeper than 32 aren't recorded.
class _CallEntry {
public:
    explicit _CallEntry(std::source_location where = std::source_location::current())
    {
        _ThreadCallStack* stack = _t_CallStack ? _t_CallStack : _NewThreadCallStack();
        unsigned depth = stack->depth.load(std::memory_order_relaxed);
        if (depth >= _ThreadCallStack::k_Depth)
            return;
        stack->calls[depth].store(where, std::memory_order_relaxed);
        stack->depth.store(depth + 1, std::memory_order_release);
        m_Stack = stack;
    }
    ~_CallEntry()
    {
        if (m_Stack)
            m_Stack->depth.store(m_Stack->depth.load(std::memory_order_relaxed) - 1,
                                 std::memory_order_release);
    }
    _CallEntry(const _CallEntry&) = delete;
    _CallEntry& operator=(const _CallEntry&) = delete;

private:
    _ThreadCallStack* m_Stack = nullptr;
};

/// The calling thread's trace, innermost call first; each line begins with a line end.
String _GetCallStack();
/// Copies up to `max` calls of the calling thread, innermost first; returns how many.
size_t _GetCallStack(_CallItem* items, size_t max);
/// The innermost call; false, and nothing changed, when there is none.
bool _GetCallStackTop(const char*& file, int& line);
/// The traces of all threads.
String _CallStackSnapshot();

/// Writes printf-style to standard error or to a stream (nothing when that is null), at most 2047
/// characters at a time.
[[gnu::format(printf, 1, 2)]] void _DoTrace(const char* format, ...);
[[gnu::format(printf, 1, 0)]] void _DoTraceV(const char* format, va_list args);
[[gnu::format(printf, 2, 3)]] void _DoFTrace(FILE* stream, const char* format, ...);
[[gnu::format(printf, 2, 0)]] void _DoFTraceV(FILE* stream, const char* format, va_list args);

}
