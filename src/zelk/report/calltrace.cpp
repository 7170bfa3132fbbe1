#include <zelk/calltrace.h>

#include <cctype>
#include <cstdlib>
#include <mutex>
#include <new>

#include <zelk/format.h>
#include <zelk/thread.h>

#include "report/calltext.h"
#include "threads/atthreadend.h"

namespace zelk {

constinit thread_local _ThreadCallStack* _t_CallStack = nullptr;

namespace {

/// Allocated with malloc, because our `operator new` reads the call trace.
struct CallRecord : _ThreadCallStack {
    unsigned long threadID = 0;
    CallRecord* next = nullptr;
};

/// A linked list of the records of all live threads.
constinit std::mutex s_CallRecordsLock;
constinit CallRecord* s_CallRecords = nullptr;

void ReleaseCallRecord(void* data)
{
    CallRecord* record = static_cast<CallRecord*>(data);
    _t_CallStack = nullptr;
    {
        std::lock_guard hold(s_CallRecordsLock);
        CallRecord** link = &s_CallRecords;
        while (*link != record)
            link = &(*link)->next;
        *link = record->next;
    }
    free(record);
}

/// The owning thread keeps running, so the copy may mix frames from slightly different moments.
size_t CopyCalls(const _ThreadCallStack& stack, _CallItem* items, size_t max)
{
    const size_t depth = stack.depth.load(std::memory_order_acquire);
    const size_t count = std::min(depth, max);
    for (size_t i = 0; i < count; ++i) {
        const std::source_location where =
            stack.calls[depth - 1 - i].load(std::memory_order_relaxed);
        items[i] = {where.function_name(), where.file_name(), static_cast<int>(where.line())};
    }
    return count;
}

struct Trace {
    _CallItem calls[_ThreadCallStack::k_Depth];
    size_t count = 0;

    explicit Trace(const _ThreadCallStack& stack) : count(CopyCalls(stack, calls, std::size(calls)))
    {
    }

    String Text() const
    {
        String text;
        for (size_t i = 0; i < count; ++i)
            text += "\n" + CallText(calls[i]);
        return text;
    }
};

/// Returns the non-empty traces by thread ID.
map<unsigned long, Trace> CopyAllTraces()
{
    map<unsigned long, Trace> traces;
    std::lock_guard hold(s_CallRecordsLock);
    for (const CallRecord* record = s_CallRecords; record; record = record->next) {
        const Trace trace(*record);
        if (trace.count > 0)
            traces.emplace(record->threadID, trace);
    }
    return traces;
}

bool IsNameChar(char c)
{
    return isalnum(static_cast<unsigned char>(c)) || c == '_';
}

/// Extracts the qualified name, without template arguments, from a signature such as "static
/// zelk::String& zelk::Signal<Policy, Args>::Emit(Args ...) const [with Args = {}]".
String ExtractFunctionName(std::string_view signature)
{
    String name;
    int templates = 0;
    for (size_t i = 0; i < signature.size(); ++i) {
        const char c = signature[i];
        const std::string_view rest = signature.substr(i);
        if (c == '<') {
            ++templates;
        } else if (c == '>') {
            --templates;
        } else if (templates > 0) {
            continue;
        } else if (c == ' ') {
            name.Clear(); // what came before was the return type
        } else if (c == '(' && !name.Empty()) {
            break;
        } else if (rest.starts_with("operator") && rest.size() > 8 && !IsNameChar(rest[8])
                   && (name.Empty() || name.EndsWith(":"))) {
            // An operator's name can contain parentheses and spaces: "operator const char*".
            return name + String(rest.substr(0, rest.find('(', 9)));
        } else {
            name += c;
        }
    }
    return name;
}

/// Relies on our convention that namespaces start in lower case and classes do not.
String StripNamespaces(String name)
{
    while (name.Contains("::") && (islower(static_cast<unsigned char>(name[0])) || name[0] == '{'))
        name = name.RightFirst("::");
    return name;
}

}

_ThreadCallStack* _NewThreadCallStack()
{
    void* memory = malloc(sizeof(CallRecord));
    if (!memory)
        throw std::bad_alloc();
    CallRecord* record = new (memory) CallRecord;

    // Set this first, because the calls below may be traced themselves.
    _t_CallStack = record;
    record->threadID = Thread::CurrentThreadID();
    {
        std::lock_guard hold(s_CallRecordsLock);
        record->next = s_CallRecords;
        s_CallRecords = record;
    }
    AtThreadEnd(ReleaseCallRecord, record);
    return record;
}

String CallText(const _CallItem& call)
{
    return call.file + SFormat(" (%d): ", call.line)
        + StripNamespaces(ExtractFunctionName(call.function));
}

String _GetCallStack()
{
    return _t_CallStack ? Trace(*_t_CallStack).Text() : String();
}

size_t _GetCallStack(_CallItem* items, size_t max)
{
    return _t_CallStack ? CopyCalls(*_t_CallStack, items, max) : 0;
}

bool _GetCallStackTop(const char*& file, int& line)
{
    _CallItem top;
    if (_GetCallStack(&top, 1) == 0)
        return false;
    file = top.file;
    line = top.line;
    return true;
}

String _CallStackSnapshot()
{
    _CallEntry here;

    String text = "\r\n***************** Performing Heartbeat callstack analysis "
                  "*****************\r\n\r\n\r\n";
    for (const auto& [id, trace] : CopyAllTraces()) {
        const String name = Thread::GetThreadName(id);
        text += SFormat("o------  Thread: 0x%08lX ", id) + (name.Empty() ? "Unknown" : name)
            + " ------o\r\n\r\n" + trace.Text() + "\r\n\r\n";
    }
    return text + k_NL;
}

void _DoTrace(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    _DoTraceV(format, args);
    va_end(args);
}

void _DoTraceV(const char* format, va_list args)
{
    _DoFTraceV(stderr, format, args);
}

void _DoFTrace(FILE* stream, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    _DoFTraceV(stream, format, args);
    va_end(args);
}

void _DoFTraceV(FILE* stream, const char* format, va_list args)
{
    char text[2048];
    if (!stream || rvsnprintf(text, sizeof text, format, args) < 0)
        return;
    text[sizeof text - 1] = 0;
    fputs(text, stream);
}

}
