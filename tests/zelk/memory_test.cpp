#include <gmock/gmock.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/memory.h>
#include <zelk/thread.h>

#include <memory>
#include <new>

#include "support/application.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace zelk;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

// Sizes that nobody else asks for.
constexpr size_t k_Before = 100'001;
constexpr size_t k_Kept = 100'003;
constexpr size_t k_Freed = 100'005;

struct Block {
    char bytes[k_Kept];
};

std::unique_ptr<Block> AllocateTraced()
{
    _CallEntry here;
    return std::make_unique<Block>();
}

std::string Report()
{
    const Path file = Application::GetApplication()->ReportStatistics(test::Folder() + "/report");
    std::ifstream report(file.c_str());
    return std::string(std::istreambuf_iterator<char>(report), {});
}

long long CurrentBytes(const std::string& report)
{
    return String(report).RightFirst("Memory:   ").Int64();
}

}

TEST(Memory, ReportsTheBlocksThatAreAlive)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "Sanitizers have their own operator new";
#endif

    _CallEntry here;
    auto before = std::make_unique<char[]>(k_Before);
    _Memory_StartLogging();
    const auto kept = AllocateTraced();
    const std::string report = Report();
    EXPECT_THAT(
        report,
        ContainsRegex(SFormat("\n%zu bytes by thread <%lx> [-0-9]+ [:0-9]+ \\([0-9]+ seconds "
                              "ago\\)\r\n\t.*memory_test.cpp \\([0-9]+\\): AllocateTraced\r\n"
                              "\t.*TestBody\r\n\r\n",
                              k_Kept, Thread::CurrentThreadID())
                          .c_str()));

    before.reset();
    std::make_unique<char[]>(k_Freed).reset();
    const std::string next = Report();
    EXPECT_THAT(next, Not(HasSubstr(SFormat("\n%zu bytes", k_Freed).c_str())));
    EXPECT_NEAR(CurrentBytes(next), CurrentBytes(report), 50'000);

    _Memory_StopLogging();
    EXPECT_THAT(Report(), Not(HasSubstr("Memory:")));
    _Memory_StartLogging();
    EXPECT_THAT(Report(), Not(HasSubstr(SFormat("\n%zu bytes", k_Kept).c_str())));
    _Memory_StopLogging();
}

TEST(Memory, OfEveryKindIsAlignedAndRunsOut)
{
    struct alignas(256) Aligned {
        char bytes[300];
    };
    for (int i = 0; i < 10; ++i) {
        const std::unique_ptr<Aligned[]> block(new Aligned[3]);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(block.get()) % 256, 0U);
    }

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    volatile size_t tooMuch = size_t(1) << 60;
    EXPECT_THROW(operator delete(operator new(tooMuch)), std::bad_alloc);
    EXPECT_EQ(operator new(tooMuch, std::nothrow), nullptr);
    static bool s_Asked = false;
    std::set_new_handler([] {
        s_Asked = true;
        std::set_new_handler(nullptr);
    });
    EXPECT_THROW(operator delete(operator new(tooMuch)), std::bad_alloc);
    EXPECT_TRUE(s_Asked) << "Whoever could make room wasn't asked to";
#endif
}
