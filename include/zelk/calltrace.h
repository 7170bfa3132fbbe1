#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <source_location>

#include <zelk/string.h>

namespace zelk {

/// One frame of a call trace. The strings have static storage duration.
struct _CallItem {
    const char* function = nullptr;
    const char* file = nullptr;
    int line = 0;
};

/// The traced functions that are active on one thread, outermost first. Only that thread writes it;
/// any thread may read it.
struct _ThreadCallStack {
    static constexpr unsigned k_Depth = 32;

    std::atomic<std::source_location> calls[k_Depth];
    std::atomic<unsigned> depth = 0;
};

/// The calling thread's stack; null until its first traced call.
extern constinit thread_local _ThreadCallStack* _t_CallStack
    __attribute__((tls_model("initial-exec")));
_ThreadCallStack* _NewThreadCallStack();

/// Adds the enclosing function to its thread's call trace until it returns: `_CallEntry here;`.
///
/// Exceptions, log dumps and the heartbeat print these traces. An entry costs a few stores and
/// neither locks nor allocates. Calls nested deeper than 32 are not recorded. Use it only as a
/// local variable; it is not thread-safe.
class _CallEntry {
public:
    [[nodiscard]] explicit _CallEntry(std::source_location where = std::source_location::current())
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

/// Returns the calling thread's trace, innermost call first, with a newline before each call.
String _GetCallStack();
/// Copies up to `max` calls of the calling thread, innermost first, and returns their number.
size_t _GetCallStack(_CallItem* items, size_t max);
/// Gets the innermost call. Returns false, and leaves the arguments unchanged, if there is none.
[[nodiscard]] bool _GetCallStackTop(const char*& file, int& line);
/// Returns the traces of all threads, formatted for a log.
String _CallStackSnapshot();

/// Write printf-style output to standard error or to `stream`, truncated to 2047 characters. A null
/// stream is ignored.
[[gnu::format(printf, 1, 2)]] void _DoTrace(const char* format, ...);
[[gnu::format(printf, 1, 0)]] void _DoTraceV(const char* format, va_list args);
[[gnu::format(printf, 2, 3)]] void _DoFTrace(FILE* stream, const char* format, ...);
[[gnu::format(printf, 2, 0)]] void _DoFTraceV(FILE* stream, const char* format, va_list args);

}
