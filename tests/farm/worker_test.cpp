#include <signal.h>

#include <filesystem>

#include <plonix/infoclient.h>
#include <plonix/infomessages.h>
#include <plonix/machinemessages.h>
#include <plonix/processnames.h>
#include <zelk/format.h>

#include "farm/fixture/localfarm.h"
#include "support/files.h"

namespace {

using namespace test;
using testing::HasSubstr;
using namespace std::chrono_literals;

class RealWorker : public testing::Test {
protected:
    RealWorker()
    {
        m_Farm.StartMaster();
        m_Farm.StartWorker(m_Worker);
    }

    bool Journaled(const std::string& line, size_t times = 1) const
    {
        return WaitFor([&] { return m_Farm.CountInJournal(line) >= times; });
    }

    String File(const char* name) const { return m_Farm.Directory() / name; }

    /// Returns once the master has booked the start of the job's first unit.
    UID SubmitAndAwaitStart(const String& script, const OptionMap& values = {})
    {
        const UID job = m_Farm.SubmitScript("1", script, values);
        m_Farm.Client().AwaitJob(job, [](const Job& now) { return now.IsStarted(); });
        EXPECT_TRUE(Journaled("start 1"));
        return job;
    }

    /// The number of entries in one of the worker's directories in /proc.
    size_t CountOf(const char* directory) const
    {
        const String path = SFormat("/proc/%lu/%s", m_Worker.ProcessID(), directory);
        return std::ranges::distance(std::filesystem::directory_iterator(path.c_str()));
    }

    LocalFarm m_Farm;
    FarmProgram& m_Worker = m_Farm.AddProgram("PlonixEngine");
};

TEST_F(RealWorker, DescribesItselfToTheMasterAndToItsRenderers)
{
    const UID job = m_Farm.SubmitScript(
        "1", "append " + File("seen") + " {env:PLONIX_ENGINE_ID} {env:PLONIX_JOB_ID}");
    EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
    EXPECT_EQ(String(ContentsOf(File("seen"))),
              m_Worker.ID().ToString() + " " + job.ToString() + "\n");

    const Engine engine = *m_Farm.Client().GetEngine(m_Worker.ID());
    EXPECT_EQ(engine.MaxCores(), Platform::GetCPUCount());
    EXPECT_TRUE(engine.SharedHistoryLog());
    InfoClient status(engine.InfoPeer());
    ASSERT_TRUE(status.Receive(2min));
    EXPECT_EQ(status.TotalPhysicalMemoryMB(), engine.RAM());
    EXPECT_THAT(m_Worker.Output(), HasSubstr("Connected to Master: "));
}

TEST_F(RealWorker, SharesItsMachineOnlyWithAllowMultiple)
{
    FarmProgram& second = m_Farm.AddProgram("PlonixEngine");
    second.SetVariable("PLONIX_MACHINE_FOLDER_BASE", m_Worker.Directory() / "machine");
    second.Start();
    EXPECT_EQ(second.Result(), 1);

    second.Arguments().insert(second.Arguments().end(), {"-AllowMultiple", "extra-$(PID)"});
    second.Start();
    EXPECT_TRUE(m_Farm.Master().WaitForLog(
        SFormat("Engine connected: extra-%lu", second.ProcessID()).c_str()));
}

TEST_F(RealWorker, ASecondInstanceCanStopIt)
{
    FarmProgram& query =
        m_Farm.AddProgram("PlonixEngine", {"-SendShutdown", SFormat("%lu", m_Worker.ProcessID())});
    query.SetVariable("PLONIX_MACHINE_FOLDER_BASE", m_Worker.Directory() / "machine");
    query.Start();
    EXPECT_EQ(query.Result(), 0);
    EXPECT_EQ(m_Worker.Result(), 0);
}

TEST_F(RealWorker, InheritsTheDefaultEnginesCommandsFromItsFirstUnitOn)
{
    m_Worker.Stop();
    const auto defaults = DefaultEngineMsg::Create();
    defaults->SetEventCommand(p_FirstWorkEvt, "touch " + File("prepared"));
    m_Farm.Client().Send(defaults);
    const UID job = m_Farm.SubmitScript("1", "exit 0");

    m_Farm.StartWorker(m_Worker);
    EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
    EXPECT_TRUE(std::filesystem::exists(File("prepared").c_str()));
}

TEST_F(RealWorker, StopsARendererWithinASecond)
{
    const UID job = SubmitAndAwaitStart("ignore-signals; child hang; hang");
    const auto follow = FollowJobMsg::Create();
    follow->AddID(job);
    m_Farm.Client().Send(follow);

    // An aborted unit is started again. The best of several attempts discounts a busy machine.
    std::chrono::steady_clock::duration best = 1h;
    for (size_t attempt = 1; attempt <= 20 && best >= 1s; ++attempt) {
        const auto start = std::chrono::steady_clock::now();
        m_Farm.Client().Send(StopAllWorkMsg::Create(job, JobStatus::UserAborted, "Test"));
        EXPECT_EQ(m_Farm.Client().Await<FinishedWorkMsg>()->m_Status, JobStatus::UserAborted);
        best = std::min(best, std::chrono::steady_clock::now() - start);
        ASSERT_TRUE(Journaled("start 1", attempt + 1));
    }
    EXPECT_LT(best, 1s);
}

TEST_F(RealWorker, HandsItsWorkBackWhenItIsTerminated)
{
    const UID job = SubmitAndAwaitStart("wait " + File("go"));
    EXPECT_EQ(m_Worker.Stop(), 0);
    EXPECT_TRUE(m_Farm.Master().WaitForLog("with status: Administrator Abort"));

    m_Farm.Touch("go");
    m_Farm.StartWorker(m_Worker);
    EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
    EXPECT_EQ(m_Farm.CountInJournal("end 1"), 1u);
}

/// A worker with harmless power scripts. It creates the file "slept" and wakes at once, may not
/// reboot, and only seems to shut down.
class SleepingWorker : public RealWorker {
protected:
    SleepingWorker()
    {
        // A copy of the program runs the scripts next to it instead of the real ones.
        WriteScript("Linux_Standby.sh", "touch " + std::string(File("slept")));
        WriteScript("Linux_Reboot.sh", "echo Access denied >&2; exit 1");
        WriteScript("Linux_Shutdown.sh", "exit 0");
        std::filesystem::copy_file(m_Worker.ProgramFile().c_str(), m_Sleeper.ProgramFile().c_str());
        std::filesystem::create_directory_symlink(
            (m_Worker.ProgramFile().Branch() / "../lib").c_str(), File("lib").c_str());
        m_Worker.Stop();

        m_Sleeper.SetOption("Communication", "KeepAliveTimeout", "0.2");
        m_Farm.StartWorker(m_Sleeper);
    }

    void WriteScript(const char* name, const std::string& command) const
    {
        const std::filesystem::path script = m_Utilities / name;
        Fill(script, "#!/bin/sh\n" + command + "\n");
        std::filesystem::permissions(script, std::filesystem::perms::owner_all);
    }

    void Request(MachineMsg::Action action)
    {
        const auto request = MachineMsg::Create();
        request->m_Action = action;
        request->m_Target = m_Sleeper.ID();
        m_Farm.Client().Send(request);
    }

    FarmProgram& m_Sleeper = m_Farm.AddProgram(File("copy/PlonixEngine"));
    const std::filesystem::path m_Utilities =
        std::filesystem::path(m_Sleeper.ProgramFile().c_str()).parent_path() / "Utilities";
};

TEST_F(SleepingWorker, ContinuesIfItsMachineRefusesToReboot)
{
    Request(MachineMsg::Reboot);
    ASSERT_TRUE(m_Sleeper.WaitForLog("Access denied"));
    EXPECT_EQ(m_Farm.Client().AwaitEnd(m_Farm.SubmitScript("1", "exit 0")), JobStatus::Complete);

    Request(MachineMsg::Shutdown);
    EXPECT_EQ(m_Sleeper.Result(), 0);
}

TEST_F(SleepingWorker, HandsItsWorkBackAndReconnectsAfterwards)
{
    const UID job = SubmitAndAwaitStart("wait " + File("slept"));

    Request(MachineMsg::Sleep);
    EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
    EXPECT_EQ(m_Farm.CountInJournal("start 1"), 2u);
    EXPECT_TRUE(m_Sleeper.WaitForLog("Messenger offline beyond standby timeout"));
}

TEST_F(SleepingWorker, DoesNotStartAUnitThatArrivedAfterTheRequest)
{
    m_Sleeper.Signal(SIGSTOP);
    Request(MachineMsg::Sleep);
    const UID stale = m_Farm.SubmitScript("1", "exit 0", {{p_Name, "Stale"}});
    ASSERT_TRUE(m_Farm.Master().WaitForLog("Assigned work:"));
    m_Farm.Client().SetParameter(stale, p_Status, SFormat("%d", JobStatus::Paused));
    m_Sleeper.Signal(SIGCONT);

    m_Farm.SubmitScript("2", "exit 0", {{p_Name, "Next"}});
    ASSERT_TRUE(m_Sleeper.WaitForLog("Finished Work Next"));
    EXPECT_THAT(m_Sleeper.Log(), testing::Not(HasSubstr("Requested to start job 'Stale")));
}

TEST_F(RealWorker, DeletesTheLocalCopiesOfAJobThatEndedWhileItWasOff)
{
    const UID job = SubmitAndAwaitStart("write $(JobLocalFolder)/copy; append " + File("seen")
                                        + " $(JobLocalFolder); hang");
    ASSERT_TRUE(WaitFor([&] { return ContentsOf(File("seen")).ends_with("\n"); }));
    const std::string folder(String(ContentsOf(File("seen"))).Trim());
    m_Worker.Stop();
    EXPECT_TRUE(std::filesystem::exists(folder));

    m_Farm.Client().SetParameter(job, p_Status, std::to_string(JobStatus::PermanentlyCanceled));
    m_Farm.Client().AwaitEnd(job);
    m_Farm.StartWorker(m_Worker);
    EXPECT_TRUE(WaitFor([&] { return !std::filesystem::exists(folder); }));
}

TEST_F(RealWorker, StillChecksItsRenderersWithoutAMaster)
{
    SubmitAndAwaitStart("wait " + File("go") + "; out Oops: no license",
                        {{"ErrorStarts", "Oops:"}, {"DetectErrors", "yes"}});
    m_Farm.Master().Kill();
    ASSERT_TRUE(m_Worker.WaitForLog("Set standby timeout"));

    m_Farm.Touch("go");
    ASSERT_TRUE(m_Worker.WaitForLog("Finished Work"));
    EXPECT_THAT(m_Worker.Log(), HasSubstr("with status Unsuccessful"));
}

TEST_F(RealWorker, DoesNotRevealAPasswordInARenderersCommandLine)
{
    const UID job = m_Farm.SubmitScript("1", "append " + File("seen") + " $(Password)",
                                        {{p_Password, "hunter2"}, {p_OutputPath, File("logs")}});
    EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
    EXPECT_EQ(ContentsOf(File("seen")), "hunter2\n");

    const std::vector<std::string> captured = Entries(File("logs").c_str());
    ASSERT_EQ(captured.size(), 1u);
    EXPECT_THAT(m_Worker.Log() + ContentsOf(File("logs") + "/" + captured[0]),
                testing::Not(HasSubstr("hunter2")));
}

TEST_F(RealWorker, DoesNotAccumulateThreadsOrDescriptors)
{
    const auto render = [this](const String& range) {
        const UID job = m_Farm.SubmitScript(range, "out done", {{"PacketSize", "1"}});
        EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
    };
    render("1-10");
    const size_t threads = CountOf("task");
    const size_t descriptors = CountOf("fd");

    render("11-50");
    EXPECT_EQ(m_Farm.CountInJournal("end 50"), 1u);
    EXPECT_TRUE(WaitFor([&] { return CountOf("task") <= threads && CountOf("fd") <= descriptors; }))
        << CountOf("task") << " threads after " << threads << ", " << CountOf("fd")
        << " descriptors after " << descriptors;
}

}
