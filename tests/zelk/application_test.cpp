#include <gmock/gmock.h>
#include <sched.h>
#include <zelk/format.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include <filesystem>
#include <thread>

#include "support/application.h"
#include "support/print.h"
#include "support/sample.h"

using namespace zelk;
using test::ReadFile;
using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

/// Runs the sample program for one iteration and expects it to succeed.
class ShortRun {
public:
    explicit ShortRun(const vector<String>& switches)
    {
        vector<String> command{test::Program("sample"), "-Do", "return"};
        command.insert(command.end(), switches.begin(), switches.end());
        m_Process.Start(command);
        m_Process.WaitFor();
        EXPECT_EQ(m_Process.Result(), 0);
    }

    String ID() const { return SFormat("%lu", m_Process.ProcessID()); }

private:
    Process m_Process{0};
};

size_t CountFiles(const std::string& folder)
{
    std::error_code missing;
    const std::filesystem::directory_iterator files(folder, missing);
    return std::distance(begin(files), end(files));
}

}

TEST(Application, ChoosesTheLogDirectory)
{
    const String folder = test::Folder() + "/choice";
    const String user = Platform::GetEnv("PLONIX_USER_FOLDER_BASE");
    const auto has = [](const String& path) { return File::Exists(path + "/History.log"); };

    ShortRun({});
    EXPECT_TRUE(has(user + "/Logs/sample"));
    ShortRun({"-LogFolder", folder, "-LogSubFolder", "a", "b:c"});
    EXPECT_TRUE(has(folder + "/a b_c"));

    Platform::TempEnvMap environment;
    environment.Set("PLONIX_MACHINE_LOGS", folder);
    const ShortRun run({"-LogWithPID"});
    EXPECT_TRUE(has(folder + "/sample/" + run.ID()));
}

TEST(Application, FailsToStartIfTheRequestedLogDirectoryIsUnusable)
{
    test::Sample run({"-LogFolder", "/dev/null/logs", "-Do", "return"});
    EXPECT_NE(run.Result(), 0);
    EXPECT_THAT(ReadFile(run.StartupLogFile()),
                AllOf(HasSubstr("/dev/null/logs"), HasSubstr("The application failed to start.")));
}

TEST(Application, RunsIfTheDefaultLogDirectoryIsUnusable)
{
    Platform::TempEnvMap environment;
    environment.Set("PLONIX_MACHINE_LOGS", "/dev/null/logs");
    const ShortRun run({});
    const String log = File::GetTempDir() + SFormat("Startup-%04x.log", run.ID().Int());
    EXPECT_THAT(ReadFile(log),
                AllOf(HasSubstr("The log folder can't be used. Logging goes on in: " + log),
                      HasSubstr("sample Shut down")));
}

TEST(Application, RotatesItsLogAtStartupOnlyIfNoInstanceHasItOpen)
{
    // This LogFolder switch precedes the one that Sample adds, so it takes effect.
    const String folder = test::Folder() + "/instances";
    const auto header = [](const auto& id) { return HasSubstr("(PID " + std::string(id) + ")"); };
    test::Sample first({"-LogFolder", folder});
    ASSERT_EQ(first.Line(), "running");
    const ShortRun second({"-LogFolder", folder});
    const ShortRun third({"-LogFolder", folder});

    const auto allThree =
        AllOf(header(std::to_string(first.ID())), header(second.ID()), header(third.ID()));
    EXPECT_THAT(ReadFile(folder + "/History.log"), allThree);
    EXPECT_FALSE(File::Exists(folder + "/History_old.log"));

    first.Send(SIGKILL);
    first.Result();
    ShortRun({"-LogFolder", folder});
    EXPECT_THAT(ReadFile(folder + "/History_old.log"), allThree);
}

TEST(Application, LogsAtTheRequestedLevel)
{
    const std::pair<const char*, LogLevel> cases[] = {
        {"", LogLevel::Info},   {"-1", LogLevel::Nothing}, {"2", LogLevel::System},
        {"6", LogLevel::Debug}, {"9", LogLevel::Debug}, // out of range: the level is unchanged
    };
    for (const auto& [argument, level] : cases) {
        test::Sample run(*argument
                             ? vector<String>{"-Do", "info", "return", "-LogFileLevel", argument}
                             : vector<String>{"-Do", "info", "return"});
        run.Result();
        const std::string log = run.Log();
        EXPECT_EQ(log.find(" System ") != log.npos, level >= LogLevel::System) << argument;
        EXPECT_EQ(log.find("  Info  ") != log.npos, level >= LogLevel::Info) << argument;
        EXPECT_EQ(log.find(" Debug] ") != log.npos, level >= LogLevel::Debug) << argument;
    }
}

TEST(Application, ReportsAMalformedTime)
{
    const std::pair<vector<String>, const char*> cases[] = {
        {{"2026/12/26"}, "Unknown date time format\n"},
        {{"2026/12", "23:59:59.000"}, "Unknown date format\n"},
        {{"2026/13/26", "23:59:59.000"}, "Unknown date format\n"},
        {{"2026/12/26", "23:59:59"}, "Unknown time format\n"},
        {{"2026/12/26", "23:59.000"}, "Unknown hour:min:sec format\n"},
    };
    for (const auto& [time, error] : cases) {
        vector<String> switches{"--to-time"};
        switches.insert(switches.end(), time.begin(), time.end());
        test::Sample run(switches);
        EXPECT_EQ(run.Result(), 1);
        EXPECT_THAT(run.Errors(), testing::StartsWith(error));
        EXPECT_EQ(run.Line(), "");
    }
}

TEST(Application, AppliesTheProcessorAffinity)
{
    cpu_set_t all;
    sched_getaffinity(0, sizeof all, &all);
    if (!CPU_ISSET(1, &all))
        GTEST_SKIP() << "There is no second processor";

    for (const auto& [mask, count] : {std::pair("0x2", 1), {"1", CPU_COUNT(&all)}}) {
        test::Sample run({"-SetProcAffinity", mask});
        run.Line();
        cpu_set_t processors;
        sched_getaffinity(static_cast<pid_t>(run.ID()), sizeof processors, &processors);
        EXPECT_EQ(CPU_COUNT(&processors), count) << mask;
    }
}

TEST(Application, WritesPeriodicStatisticsAndHeartbeats)
{
    const std::string folder = test::Folder() + "/reports";
    Process run(0);
    run.Start({test::Program("sample"), "-LogFolder", folder, "-ReportStatistics", "0.1",
               "-Heartbeat", "0.1"});
    const std::string beat = "Performing Heartbeat callstack analysis";
    const auto countBeats = [&] {
        const std::string log = ReadFile(folder + "/Heartbeat.log");
        return (log.find(beat) != log.npos) + (log.find(beat) != log.rfind(beat));
    };
    while (CountFiles(folder + "/Statistics") < 2 || countBeats() < 2)
        std::this_thread::yield();
    EXPECT_TRUE(Application::SendShutdownRequest(SFormat("%lu", run.ProcessID())));
    run.WaitFor();

    size_t first = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder + "/Statistics"))
        first += file.path().string().ends_with("_Startup.log");
    EXPECT_EQ(first, 1U);
    EXPECT_THAT(ReadFile(folder + "/Statistics.log"), HasSubstr("sample: Started "));
}

TEST(Application, WritesAHeartbeatOnRequest)
{
    const std::string folder = test::Folder() + "/request";
    Process run(Process::k_OutputPipe);
    run.Start({test::Program("sample"), "-LogFolder", folder, "-Heartbeat", "0"});
    InStream output;
    output.Attach(run.OutputPipe());
    EXPECT_EQ(output.Line(), "running");
    EXPECT_FALSE(std::filesystem::exists(folder + "/Heartbeat.log"));

    const String pipe = SFormat("%lu", run.ProcessID());
    EXPECT_TRUE(Application::SendRequest(pipe, "heartbeat"));
    EXPECT_TRUE(Application::SendShutdownRequest(pipe));
    run.WaitFor();
    EXPECT_THAT(ReadFile(folder + "/Heartbeat.log"), HasSubstr("Main Thread ------o"));
}

TEST(Application, WritesStatisticsToTheRequestedFile)
{
    struct Receiver : HasSlots<ThreadPolicy::LocalThreaded> {
        void Report(FILE* file)
        {
            fputs("my line\n", file);
            Exception::Throw("M", "", 1, "No more");
        }
    } receiver;
    Application& application = *Application::GetApplication();
    application.StatisticsReport.Connect(&receiver, &Receiver::Report);

    EXPECT_EQ(application.ReportStatistics("name.txt"), "") << "There is no log directory";
    EXPECT_EQ(application.ReportStatistics("/dev/null/name.txt"), "");

    const Path file = test::Folder() + "/deep/folder/name.txt";
    for (int i : {0, 1}) {
        EXPECT_EQ(application.ReportStatistics(file), file);
        EXPECT_THAT(ReadFile(file),
                    ContainsRegex("^: Started .*, Analyzed .*, Elapsed .*\r\n"
                                  "CPU Usage: [0-9]+ ms total CPU time "
                                  "\\([0-9]+ ms kernel time [0-9]+ ms user time\\)\r\n"
                                  "Average: [0-9]+%\r\n\r\n"
                                  "Log 'Startup-[0-9a-f]+'\r\n\t0 items\r\n\tLogging to: .*\r\n\r\n"
                                  "Logs Total Usage: 0 items\r\n\r\nmy line\r\n$"))
            << i;
    }
    EXPECT_THAT(test::Logged(), HasSubstr("Exception during statistics!"));
}
