#include <csignal>
#include <future>
#include <thread>

#include <gmock/gmock.h>
#include <plonix/processinfo.h>

#include "plonixlib/testprocess.h"
#include "process/outputtext.h"
#include "support/application.h"
#include "support/files.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using test::ScriptedUnit;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

std::vector<std::string> LinesPrintedBy(ScriptedUnit& unit)
{
    std::vector<std::string> lines;
    unit->onLine = [&](const String& line) { lines.push_back(line); };
    EXPECT_EQ(unit->Execute(), JobStatus::Complete) << unit.reports.Last(p_LastError);
    return lines;
}

TEST(ProcessJob, EndsWithTheRightStatusAndReason)
{
    const std::string windowsScript = test::NewDirectory() + "/my render.sh";
    test::Fill(windowsScript, "#!/bin/sh\r\n");
    std::filesystem::permissions(windowsScript, std::filesystem::perms::owner_all);

    const struct {
        const char* script;
        OptionMap values;
        int status;
        const char* lastError;
    } cases[] = {
        {"out fine", {}, JobStatus::Complete, ""},
        {"exit 3", {}, JobStatus::Unsuccessful, "Process returned an unsuccessful exit code: 3"},
        {"crash", {}, JobStatus::Unsuccessful, "Process returned an unsuccessful exit code: 139"},
        {"exit 3", {{p_CheckReturnValue, "no"}}, JobStatus::Complete, ""},
        {"ignore-signals; err Error: no license; hang",
         {{p_ErrorStarts, "error"}},
         JobStatus::Unsuccessful,
         ">>>Error<<<: no license"},
        {"raw error at the very end",
         {{p_ErrorStarts, "error"}},
         JobStatus::Unsuccessful,
         ">>>error<<< at the very end"},
        {"raw a\\0b\\n; wide error",
         {{p_ErrorStarts, "error"}},
         JobStatus::Unsuccessful,
         ">>>error<<<"},
        {"out error in texture; exit 1",
         {{p_ErrorStarts, "error"}, {p_ErrorIgnores, "texture"}},
         JobStatus::Complete,
         ""},
        {"out error in texture; exit 137", // out of memory
         {{p_ErrorStarts, "error"}, {p_ErrorIgnores, "texture"}},
         JobStatus::Unsuccessful,
         "Process returned an unsuccessful exit code: 137"},
        {"out almost",
         {{p_SuccessMessage, "done"}},
         JobStatus::Unsuccessful,
         "Failed to detect required success message: done"},
        {"raw all done", {{p_SuccessMessage, "done"}}, JobStatus::Complete, ""},
        {"out done; hang",
         {{p_SuccessMessage, "done"}, {p_SuccessMessageTimeout, "0"}},
         JobStatus::Complete,
         "Successful Job 'Unit' process still running after 0 seconds\\. .*"},
        {"input answer", {{p_IdleTimeout, "60"}}, JobStatus::Complete, ""}, // nobody answers
        {"cpu 0.1; close; hang", {{p_IdleTimeout, "0.1"}}, JobStatus::TimedOut, ".* been idle .*"},
        {"flood 1e15 endless",
         {{p_StartupMessage, "ready"}, {p_StartupMessageTimeout, "0"}},
         JobStatus::TimedOut,
         "Job 'Unit' no startup message after 0 seconds\\. .*"},
        {"",
         {{p_MinimumTime, "500"}},
         JobStatus::TimedOut,
         "Work failed because it took less time .* minimum successful time .500\\.0 seconds."},
        {"cpu 0.2", {{p_MinimumTime, "0.1"}}, JobStatus::Complete, ""},
        {"",
         {{p_Executable, "/opt/No Such/render"}},
         JobStatus::Unsuccessful,
         "Could not create process: 'render' cannot be found\\. Check the executable and PATH\\."},
        {"",
         {{p_Executable, windowsScript}},
         JobStatus::Unsuccessful,
         "Could not create process: 'my render\\.sh' exists, but its interpreter is missing\\. .*"},
        {"", {{p_Executable, "/dev/null"}}, JobStatus::Unsuccessful, ".*: Permission denied"},
        {"",
         {{p_StartDirectory, "/no/such/share"}},
         JobStatus::Unsuccessful,
         "The start directory '/no/such/share' does not exist or is not accessible"},
    };
    for (const auto& [script, values, status, lastError] : cases) {
        SCOPED_TRACE(script);
        ScriptedUnit unit(script, values);
        EXPECT_EQ(unit->Execute(), status);
        EXPECT_THAT(unit.reports.Last(p_LastError), testing::MatchesRegex(lastError));
        EXPECT_EQ(unit->GetProcess(), nullptr);
    }
}

TEST(ProcessJob, ReportsItsOutputAndThenItsUsage)
{
    // A peak below this program's own is known only from samples, so wait for one.
    ScriptedUnit unit("memory 50; cpu 0.2; out ready; wait sampled");
    unit->onLine = [&](const String&) {
        unit->GetProcess()->PeakMemoryUsage();
        test::Fill(unit.directory + "/sampled", "");
    };
    ASSERT_EQ(unit->Execute(), JobStatus::Complete);

    using testing::Key;
    std::vector<test::WorkReports::Report> reports = unit.reports.All();
    std::erase_if(reports, [](const auto& report) { return report.first == p_Note; });
    EXPECT_THAT(reports,
                ElementsAre(Key(p_OutputPeer), Key(p_OutputLogFile), Key(p_ElapsedRealTime),
                            Key(p_ElapsedProcessTime), Key(p_PeakMemoryUsage)));
    EXPECT_GE(std::stoi(unit.reports.Last(p_ElapsedRealTime)), 190);
    EXPECT_GE(std::stoi(unit.reports.Last(p_ElapsedProcessTime)), 190);
    EXPECT_GE(std::stoi(unit.reports.Last(p_PeakMemoryUsage)), 50);
}

TEST(ProcessJob, StartsTheProgramWithItsDirectoryEnvironmentAndPriority)
{
    ScriptedUnit unit("out {cwd}; out {env:SHOT}; out {nice}",
                      {{p_EnvironmentOverrides, "SHOT=s010"},
                       {p_ProcessPriority, "Normal Priority"}}); // only the engine's counts
    unit.SetEngineOption(p_ProcessPriority, "idle priority");
    test::Fill(unit.directory + "/scenes/a.scene", "");
    unit->Set(p_StartDirectory, unit.directory + "/scenes/a.scene");

    EXPECT_THAT(LinesPrintedBy(unit), ElementsAre(EndsWith("/scenes"), "s010", "19"));
    EXPECT_EQ(Platform::GetEnv("SHOT"), "");
}

TEST(ProcessJob, LimitsMemoryOnlyOnRequest)
{
    ScriptedUnit unit("", {{p_RAM, "2048"}});
    EXPECT_EQ(unit->CreateProcessObject()->process.MaxMemoryMB(), 0);
    EXPECT_TRUE(unit->CreateProcessObject()->process.HasOption(Process::k_LowPriority));
    unit.SetEngineOption(p_LimitMemoryUsage, "yes");
    EXPECT_EQ(unit->CreateProcessObject()->process.MaxMemoryMB(), 2048);
}

TEST(ProcessJob, AStopBeforeTheStartKeepsTheProgramFromRunning)
{
    ScriptedUnit early("write ran");
    early->Interrupt(JobStatus::UserAborted);
    EXPECT_EQ(early->Execute(), JobStatus::UserAborted);
    EXPECT_THAT(test::Entries(early.directory), IsEmpty());

    ScriptedUnit late("write ran");
    Receiver stopper;
    WorkParameterChangedEvt::AddHandler(
        &stopper, [&](WorkParameterChangedEvt&) { late->Interrupt(JobStatus::UserAborted); });
    EXPECT_EQ(late->Execute(), JobStatus::UserAborted);
    EXPECT_THAT(test::Entries(late.directory), ElementsAre("Unit.log"));
}

TEST(ProcessJob, AStopAtAnyMomentEndsTheUnit)
{
    for (auto delay = 0us; delay < 10ms; delay += 500us) {
        ScriptedUnit unit("ignore-signals; child hang; hang");
        auto status = std::async(std::launch::async, [&] { return unit->Execute(); });
        std::this_thread::sleep_for(delay);
        unit->Interrupt(JobStatus::AdministratorAbort);
        EXPECT_EQ(status.get(), JobStatus::AdministratorAbort);
    }
}

TEST(ProcessJob, DoesNotWaitForDescendantsThatHoldItsPipes)
{
    for (const char* child : {"hang", "flood 1e15 chatter\\n"}) {
        ScriptedUnit unit(String("child ") + child + "; err done", {{p_SuccessMessage, "done"}});
        unsigned long group = 0;
        unit->onSpawned = [&] { group = unit->GetProcess()->ProcessID(); };
        EXPECT_EQ(unit->Execute(), JobStatus::Complete) << child;
        ASSERT_NE(group, 0U);
        kill(-static_cast<int>(group), SIGKILL);
    }
}

TEST(ProcessJob, DeliversEveryLineOfALargeOutput)
{
    ScriptedUnit unit("flood 200000 a line of output\\n");
    EXPECT_EQ(std::ranges::count(LinesPrintedBy(unit), "a line of output"), 200000);
}

TEST(ProcessJob, AHookCanDriveTheProgramThroughItsInput)
{
    ScriptedUnit unit("input commands quit");
    unit->onSpawned = [&] { WriteText(*unit->GetProcess()->InputPipe(), "render\nquit\n"); };
    EXPECT_EQ(unit->Execute(), JobStatus::Complete);
    EXPECT_EQ(test::Content(unit.directory + "/commands"), "render\nquit\n");
}

TEST(ProcessJob, SurvivesHooksThatThrow)
{
    ScriptedUnit lines("out one; out two");
    int calls = 0;
    lines->onLine = [&](const String&) { throw std::out_of_range(std::to_string(++calls)); };
    EXPECT_EQ(lines->Execute(), JobStatus::Complete);
    EXPECT_EQ(calls, 1);
    EXPECT_THAT(test::Content(lines.directory + "/Unit.log"), EndsWith("one\r\ntwo\r\n"));

    ScriptedUnit spawned("flood 100000 more than a pipe holds\\n");
    spawned->onSpawned = [] { throw std::runtime_error("no channel"); };
    EXPECT_EQ(spawned->Execute(), JobStatus::Unsuccessful);
    EXPECT_EQ(spawned.reports.Last(p_LastError), "no channel");
}

TEST(ProcessJob, LeavesNoThreadsOrDescriptorsBehind)
{
    const auto usage = [] {
        return test::Entries("/proc/self/task").size() + test::Entries("/proc/self/fd").size();
    };
    ScriptedUnit("out starts the shared threads")->Execute();
    const size_t before = usage();

    for (int i = 0; i < 10; ++i) {
        ScriptedUnit("out line")->Execute();
        ScriptedUnit("", {{p_Executable, "/missing"}})->Execute();
    }
    const auto deadline = std::chrono::steady_clock::now() + 30s;
    while (usage() > before && std::chrono::steady_clock::now() < deadline)
        std::this_thread::sleep_for(10ms);
    EXPECT_LE(usage(), before);
}

TEST(ProcessJob, SumsTheTimesOfItsUnits)
{
    ScriptedUnit unit;
    for (const char* name : {p_ElapsedRealTime, p_ElapsedProcessTime}) {
        EXPECT_EQ(unit.job->OnChildChange(*unit.unit, name, "1000"), name);
        EXPECT_EQ(unit.job->OnChildChange(*unit.unit, String(name).to_lower(), "2500"), name);
        EXPECT_EQ(unit.job->Get(name), "3500");
    }
    EXPECT_EQ(unit.job->OnChildChange(*unit.unit, p_PeakMemoryUsage, "7"), "");
}

TEST(ProcessJob, FillsAProductWithWorkingSetHandlers)
{
    Product product("Class", UID(/*generate=*/true), /*standardParameters=*/false);
    ProcessJob::FillProduct(product);
    EXPECT_TRUE(product.FindParam(p_PeakMemoryUsage));

    ScriptedUnit unit;
    unit->SetParameter(p_PeakMemoryUsage, "512");
    EXPECT_EQ(unit->Note(), "Peak memory usage: 512 MB");
    unit.job->SetParameter(p_PeakMemoryUsage, "512");
    EXPECT_EQ(unit.job->Note(), "");
}

}
