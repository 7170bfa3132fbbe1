#include <gmock/gmock.h>
#include <zelk/calltrace.h>
#include <zelk/commandstring.h>
#include <zelk/format.h>
#include <zelk/memory.h>
#include <zelk/outstream.h>
#include <zelk/thread.h>

#include <memory>

#include "support/application.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace zelk;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

// Unusual sizes, which identify these blocks in the report.
constexpr int k_Before = 100'001;
constexpr int k_Kept = 100'003;
constexpr int k_Freed = 100'005;
constexpr int k_Ours = 100'007;

/// The library allocates the stream's buffer.
std::unique_ptr<OutStream> AllocateTraced(int size)
{
    _CallEntry here;
    return std::make_unique<OutStream>(size);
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

TEST(Memory, ReportsBlocksThatHaveNotBeenFreed)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "Sanitizers have their own operator new";
#endif

    _CallEntry here;
    auto before = AllocateTraced(k_Before);
    _Memory_StartLogging();
    const auto kept = AllocateTraced(k_Kept);
    const auto ours = std::make_unique<char[]>(k_Ours);
    const std::string report = Report();
    EXPECT_THAT(report,
                ContainsRegex(SFormat("\n%d bytes by thread <%lx> [-0-9]+ [:0-9]+ \\([0-9]+ "
                                      "seconds ago\\)\r\n(\t.*\r\n)*"
                                      "\t.*memory_test.cpp \\([0-9]+\\): AllocateTraced\r\n"
                                      "\t.*TestBody\r\n\r\n",
                                      k_Kept, Thread::CurrentThreadID())
                                  .c_str()));
    EXPECT_THAT(report, HasSubstr(SFormat("\n%d bytes", k_Ours).c_str()))
        << "An allocation outside the library was not recorded";

    before.reset();
    AllocateTraced(k_Freed).reset();
    for (int i = 0; i < 1000; ++i) // allocated by the library, freed by this program
        EXPECT_EQ(SplitCommand("a b c d e f g h").size(), 8U);
    const std::string next = Report();
    EXPECT_THAT(next, Not(HasSubstr(SFormat("\n%d bytes", k_Freed).c_str())));
    EXPECT_NEAR(CurrentBytes(next), CurrentBytes(report), 50'000);

    _Memory_StopLogging();
    EXPECT_THAT(Report(), Not(HasSubstr("Memory:")));
    _Memory_StartLogging();
    EXPECT_THAT(Report(), Not(HasSubstr(SFormat("\n%d bytes", k_Kept).c_str())));
    _Memory_StopLogging();
}
