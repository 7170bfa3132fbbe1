#include <gmock/gmock.h>
#include <zelk/format.h>

#include "plonixlib/testprocess.h"
#include "process/processlimits.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using test::ScriptedUnit;
using testing::ElementsAre;
using testing::StartsWith;

TEST(ErrorDetection, FindsErrorTextsWhereTheEngineLooksForThem)
{
    const struct {
        const char* position;
        const char* line;
        const char* marked;
    } cases[] = {
        {"0", "  ERROR: disk full ", ">>>ERROR<<<: disk full"},
        {"0", "Render ERROR: x", ""},
        {"1", "Render ERROR: x", "Render >>>ERROR<<<: x"},
        {"0", "Fatal: from the engine's list", ">>>Fatal<<<: from the engine's list"},
        {"1", "fatal error", "fatal >>>error<<<"}, // the job's texts come first
        {"1", "err", ""},
    };
    for (const auto& [position, line, marked] : cases) {
        SCOPED_TRACE(line);
        ScriptedUnit unit("", {{p_ErrorStarts, "oops; error"}, {p_ErrorDetectPosition, "1"}});
        unit.SetEngineOption(p_ErrorStarts, "FATAL");
        unit.SetEngineOption(p_ErrorDetectPosition, position);
        EXPECT_EQ(unit->DetectErrorLine(line), *marked != 0);
        EXPECT_EQ(unit->ErrorSeen(), *marked != 0);
        EXPECT_EQ(unit.reports.Last(p_LastError), marked);
    }
}

TEST(ErrorDetection, AQuoteInOneTextDoesNotHideTheOthers)
{
    for (const char* line :
         {"Cannot find file \"a\"", "Cannot open \"a\"", "a; b", "Fatal", "\"x"}) {
        ScriptedUnit unit("", {{p_ErrorStarts, R"(Cannot find file "; Cannot open "; a\; b)"}});
        unit.SetEngineOption(p_ErrorStarts, "\"x;fatal");
        EXPECT_TRUE(unit->DetectErrorLine(line)) << line;
    }
}

TEST(ErrorDetection, ReportsEachIgnoredErrorOnceUpToTheLimit)
{
    ScriptedUnit unit("", {{p_ErrorStarts, "error"}, {p_ErrorIgnores, "disk"}});
    unit.SetEngineOption(p_ErrorDetectPosition, "1");
    for (const char* line : {"ERROR: disk full", " ERROR: disk full", "Disk error"})
        EXPECT_FALSE(unit->DetectErrorLine(line));
    EXPECT_THAT(unit.reports.Of(p_Note),
                ElementsAre("Ignored: >>>ERROR<<<: (((disk))) full",
                            "Will ignore process exit code due to ignored error message",
                            "Ignored: (((Disk))) >>>error<<<"));

    for (int i = 0; i < 20; ++i)
        unit->DetectErrorLine(SFormat("error on disk %d", i));
    EXPECT_EQ(unit.reports.Of(p_Note).size(), 12U);
    EXPECT_THAT(unit.reports.Last(p_Note), StartsWith("Too many ignored errors to report"));
    EXPECT_FALSE(unit->ErrorSeen());
}

TEST(ErrorDetection, FollowsChangesToTheRunningUnit)
{
    const std::function<void(ScriptedUnit&, const char*, const char*)> changes[] = {
        [](auto& unit, auto name, auto value) { unit->SetParameter(name, value); },
        [](auto& unit, auto name, auto value) {
            unit.job->Set(name, value);
            unit->UpdateFromParent(*unit.job);
        },
    };
    for (const auto& change : changes) {
        ScriptedUnit unit;
        EXPECT_FALSE(unit->DetectErrorLine("error one"));
        change(unit, p_ErrorStarts, "error");
        EXPECT_TRUE(unit->DetectErrorLine("error two"));
        change(unit, p_DetectErrors, "no");
        EXPECT_FALSE(unit->DetectErrorLine("error three"));
        change(unit, p_DetectErrors, "on"); // the default
        EXPECT_TRUE(unit->DetectErrorLine("error four"));

        change(unit, p_ErrorIgnores, "five");
        EXPECT_FALSE(unit->DetectErrorLine("error five"));
        EXPECT_EQ(unit->CheckResult(1), JobStatus::Complete);
        change(unit, p_ExtendIgnoredErrors, "no");
        EXPECT_THAT(unit.reports.Last(p_Note), StartsWith("Reset the error-ignored flag"));
        EXPECT_EQ(unit->CheckResult(1), JobStatus::Unsuccessful);
    }
}

TEST(ExpectedMessage, ComparesByType)
{
    const struct {
        const char* type;
        const char* message;
        bool matches;
    } cases[] = {
        {"match", "Render done", true}, {"Match", "Render", false},  {"Start", "Render", true},
        {"Start", "done", false},       {"End", "done", true},       {"End", "Render", false},
        {"Regex", "R.*e", true},        {"Regex", "R.*r", false},    {"Regex", "(", false},
        {"", "der do", true},           {"Contains", "DONE", false}, {"Contains", "", false},
    };
    for (const auto& [type, message, matches] : cases) {
        ExpectedMessage expected("Test");
        expected.Set(message, type);
        EXPECT_EQ(expected.Matches("Render done"), matches) << type << ' ' << message;
    }
}

class ProcessLimitsTest : public testing::Test {
protected:
    /// Returns the status that a check gives at this time after the start, or 0.
    int StatusAt(std::chrono::milliseconds time, Time processor = {}, unsigned int megabytes = 0)
    {
        const auto violation = m_Limits.Check({processor, megabytes}, m_Start + time);
        m_Reason = violation ? violation->reason : String();
        return violation ? violation->status : 0;
    }

    const ProcessLimits::Clock::time_point m_Start = ProcessLimits::Clock::now();
    ScriptedUnit m_Unit{"", {{p_StartupMessage, "ready"}, {p_SuccessMessage, "done"}}};
    ProcessLimits m_Limits{*m_Unit.unit, m_Start};
    std::string m_Reason;
};

TEST_F(ProcessLimitsTest, TheStartupMessageMustArriveInTime)
{
    for (const char* unlimited : {"", "-1", "never", "1e30"}) {
        m_Unit->Set(p_StartupMessageTimeout, unlimited);
        EXPECT_EQ(StatusAt(100h), 0) << unlimited;
    }
    m_Unit->Set(p_StartupMessageTimeout, "2.5");
    EXPECT_EQ(StatusAt(2499ms), 0);
    EXPECT_EQ(StatusAt(2500ms), JobStatus::TimedOut);

    m_Limits.OnLine("ready now", m_Start);
    m_Limits.OnLine("ready again", m_Start);
    EXPECT_EQ(StatusAt(100h), 0);
    EXPECT_THAT(m_Unit.reports.Of(p_Note), ElementsAre("Detected startup: ready now"));
}

TEST_F(ProcessLimitsTest, TheSuccessTimeoutRunsFromTheFirstSuccessMessage)
{
    m_Unit->Set(p_SuccessMessageTimeout, "10");
    EXPECT_EQ(StatusAt(59s), 0);
    m_Limits.OnLine("done", m_Start + 60s);
    m_Limits.OnLine("done", m_Start + 65s);
    EXPECT_EQ(StatusAt(69s), 0);
    EXPECT_EQ(StatusAt(70s), JobStatus::Complete);
}

TEST_F(ProcessLimitsTest, IdlenessCountsFromTheLastUseOfTheProcessor)
{
    EXPECT_EQ(StatusAt(1000s), 0) << "it has not used the processor yet";
    EXPECT_EQ(StatusAt(1001s, 10ms), 0);
    EXPECT_EQ(StatusAt(1400s, 20ms), 0);
    EXPECT_EQ(StatusAt(1700s, 20ms), 0);
    EXPECT_EQ(StatusAt(1700500ms, 20ms), JobStatus::TimedOut);
    EXPECT_EQ(m_Reason,
              "Job 'Unit' has been idle for 300.500 seconds. Attempting to kill and requeue it.");

    m_Unit->Set(p_IdleTimeout, "0");
    EXPECT_EQ(StatusAt(100h, 20ms), 0);
}

TEST_F(ProcessLimitsTest, TheStartupMemoryMustBeReachedInTime)
{
    m_Unit.SetEngineOption(p_StartupMemoryEngine, "500/60");
    m_Unit->Set(p_StartupMemoryJob, "/");
    EXPECT_EQ(StatusAt(59s, {}, 499), 0);
    EXPECT_EQ(StatusAt(60s, {}, 500), 0);
    EXPECT_EQ(StatusAt(60s, {}, 499), JobStatus::Unsuccessful);
    EXPECT_THAT(m_Reason, testing::EndsWith("Used 499 MB Requires 500MB (60 seconds)"));

    for (const char* disabled : {"500", "0/60", "500/0"}) {
        m_Unit->Set(p_StartupMemoryJob, disabled);
        EXPECT_EQ(StatusAt(100h), 0) << disabled;
    }
}

}
