#include <gmock/gmock.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/thread.h>
#include <zelk/trigger.h>

#include <atomic>
#include <thread>

#include "support/application.h"
#include "support/print.h"

using namespace zelk;
using testing::HasSubstr;
using testing::Not;

namespace {

/// Returns the calling function as it appears in a trace.
String Name()
{
    return _GetCallStack().RightFirst("): ").LeftFirst("\n");
}

struct Traced {
    Traced()
    {
        _CallEntry here;
        constructor = Name();
    }
    static const String& Static(const std::function<bool(int)>&)
    {
        _CallEntry here;
        static String name;
        return name = Name();
    }
    String operator()(int) const
    {
        _CallEntry here;
        return Name();
    }
    operator const char*() const
    {
        _CallEntry here;
        static String name;
        return (name = Name()).c_str();
    }
    String operator<(int) const
    {
        _CallEntry here;
        return Name();
    }
    template <class T>
    vector<T> Template(T)
        requires(sizeof(T) > 1)
    {
        _CallEntry here;
        return {T(Name())};
    }

    String constructor;
};

template <class T>
struct TracedTemplate {
    virtual String Virtual(T) const noexcept
    {
        _CallEntry here;
        return Name();
    }
    virtual ~TracedTemplate() = default;
};

auto TracedLambda()
{
    return [](auto) {
        _CallEntry here;
        return Name();
    }(1);
}

/// Recurses through `depth` traced calls, copies the trace there, and returns its length.
size_t Nest(size_t depth, _CallItem* items, size_t max)
{
    _CallEntry here;
    return depth > 1 ? Nest(depth - 1, items, max) : _GetCallStack(items, max);
}

}

TEST(CallTrace, NamesFunctionsWithoutTheirTypes)
{
    Traced object;
    EXPECT_EQ(object.constructor, "Traced::Traced");
    EXPECT_EQ(Traced::Static({}), "Traced::Static");
    EXPECT_EQ(object(1), "Traced::operator()");
    EXPECT_EQ(String(static_cast<const char*>(object)), "Traced::operator const char*");
    EXPECT_EQ(object < 1, "Traced::operator<");
    EXPECT_EQ(object.Template(String())[0], "Traced::Template");
    EXPECT_EQ(TracedTemplate<vector<int>>().Virtual({}), "TracedTemplate::Virtual");
    EXPECT_EQ(TracedLambda(), "TracedLambda");
}

TEST(CallTrace, ShowsTheInnermostCallFirst)
{
    EXPECT_EQ(_GetCallStack(), "");
    const char* file = "unchanged";
    int line = 5;
    EXPECT_FALSE(_GetCallStackTop(file, line));
    EXPECT_STREQ(file, "unchanged");

    const std::source_location where = std::source_location::current();
    const _CallEntry outer(where);
    {
        const _CallEntry inner;
        EXPECT_EQ(_GetCallStack(),
                  SFormat("\n%s (%d): CallTrace_ShowsTheInnermostCallFirst_Test::TestBody"
                          "\n%s (%d): CallTrace_ShowsTheInnermostCallFirst_Test::TestBody",
                          where.file_name(), where.line() + 3, where.file_name(), where.line()));
    }
    EXPECT_TRUE(_GetCallStackTop(file, line));
    EXPECT_STREQ(file, where.file_name());
    EXPECT_EQ(line, where.line());
}

TEST(CallTrace, KeepsTheOutermostCalls)
{
    _CallItem items[64];
    EXPECT_EQ(Nest(33, items, 64), 32U);
    EXPECT_EQ(Nest(5, items, 3), 3U);
    EXPECT_EQ(_GetCallStack(), "") << "Calls that have returned are still in the trace";
}

TEST(CallTrace, CanBeReadWhileOtherThreadsRun)
{
    struct Busy final : Thread {
        Busy() : Thread("Busy") {}
        bool Execute() override
        {
            _CallEntry here;
            _CallItem items[2];
            Nest(20, items, 2);
            return true;
        }
    };
    struct Waiting final : Thread {
        Waiting() : Thread("Waiting") {}
        bool Execute() override
        {
            _CallEntry here;
            arrived.Signal();
            goOn.Wait();
            return false;
        }
        Trigger arrived;
        Trigger goOn;
    };

    Busy busy[3];
    Waiting waiting;
    for (Busy& thread : busy)
        thread.Start();
    waiting.Start();
    waiting.arrived.Wait();

    const String expected =
        SFormat("o------  Thread: 0x%08lX Waiting ------o\r\n\r\n\n", waiting.ThreadID());
    for (int i = 0; i < 200; ++i)
        EXPECT_THAT(_CallStackSnapshot(), HasSubstr(expected.c_str()));

    waiting.goOn.Signal();
    waiting.WaitFor();
    for (Busy& thread : busy) {
        thread.Signal(0);
        thread.WaitFor();
    }
    EXPECT_THAT(_CallStackSnapshot(), Not(HasSubstr("Waiting")));
}

TEST(CallTrace, TruncatesLongTraceOutput)
{
    char* text = nullptr;
    size_t length = 0;
    FILE* stream = open_memstream(&text, &length);
    _DoFTrace(stream, "%s", std::string(3000, 'x').c_str());
    _DoFTrace(nullptr, "nowhere");
    fclose(stream);
    EXPECT_EQ(length, 2047U);
    free(text);
}
