// What happens to jobs when the master or its database fails.

#include <signal.h>

#include <fstream>
#include <random>
#include <thread>

#include <support/files.h>
#include <zelk/file.h>
#include <zelk/format.h>

#include "farm/fixture/failuretest.h"

namespace test {
namespace {

using testing::HasSubstr;
using testing::Not;

class MasterFailure : public FailureTest {
protected:
    /// The worker's timeout for a silent master is longer than any test, so it reconnects only if it
    /// notices at once that the connection has closed.
    FarmProgram& StartPatientWorker()
    {
        FarmProgram& worker = m_Farm.AddProgram("PlonixEngine");
        std::ranges::find(worker.Arguments(), String("-LostClient"))[1] = "1000";
        return m_Farm.StartWorker(worker);
    }

    /// Submits four frames to two workers, and returns once the first is finished and saved in
    /// `database` and the next two run.
    UID RenderAQuarter(const Path& database)
    {
        Release({1});
        const UID job = Submit("1-4");
        AwaitRun(2);
        AwaitRun(3);
        AwaitProgress(job, 25);
        AwaitSaved(job, database);
        return job;
    }

    void ExpectTheRestToRenderOnce(const UID& job)
    {
        Release({2, 3, 4});
        ExpectComplete(job, {{1, 1}, {2, 1}, {3, 1}, {4, 1}});
    }
};

TEST_F(MasterFailure, UnitsKeepRunningWhileTheMasterRestarts)
{
    FarmProgram& master = m_Farm.StartMaster();
    StartPatientWorker();
    StartPatientWorker();
    const UID job = RenderAQuarter(m_Farm.Database());

    master.Kill();
    m_Farm.StartMaster();
    // An idle worker would now be given the running frames if the master took them for pending.
    const FarmProgram& idle = m_Farm.StartWorker();
    EXPECT_EQ(AwaitRun(4).engine, idle.ID());
    ExpectTheRestToRenderOnce(job);
}

TEST_F(MasterFailure, AResultCountsThatTheMasterDidNotReceive)
{
    FarmProgram& master = m_Farm.StartMaster();
    FarmProgram* workers[] = {&StartPatientWorker(), &StartPatientWorker()};
    const UID job = RenderAQuarter(m_Farm.Database());
    const auto finish = [&](int frame) {
        Release({frame});
        const FarmProgram& worker = *workers[AwaitRun(frame).engine == workers[1]->ID()];
        return worker.WaitForLog(SFormat("Finished Work Job: %04d", frame).c_str());
    };

    // One result is sent and dies with the master; the other cannot be sent.
    master.Signal(SIGSTOP);
    ASSERT_TRUE(finish(2));
    master.Kill();
    ASSERT_TRUE(finish(3));

    m_Farm.StartMaster();
    ExpectTheRestToRenderOnce(job);
}

TEST_F(MasterFailure, AMirrorTakesOverAndTheOldPrimaryBecomesItsMirror)
{
    FarmProgram& first = m_Farm.StartMaster();
    const FarmProgram& second = m_Farm.StartMirror();
    StartPatientWorker();
    StartPatientWorker();
    const UID job = RenderAQuarter(m_Farm.Database(1));

    first.Kill();
    m_Farm.Reconnect(1);
    ASSERT_TRUE(second.WaitForLog("Master is now ready to dispatch work!"));
    EXPECT_THAT(TriesOf(job, 1), testing::ElementsAre(JobStatus::Complete));

    first.SetOption("Communication", "BecomeMasterTimeout", "100");
    first.Start();
    ASSERT_TRUE(first.WaitForLog("Mirror is synchronized with the primary Master"));
    ExpectTheRestToRenderOnce(job);
    AwaitSaved(job, m_Farm.Database(0));
}

TEST_F(MasterFailure, ADeletedJobWaitsForItsUnitsWhenAMirrorTakesOver)
{
    FarmProgram& first = m_Farm.StartMaster();
    const FarmProgram& second = m_Farm.StartMirror();
    StartPatientWorker();
    const UID job = Submit("1-2");
    AwaitRun(1);
    Client().Send(DeleteJobMsg::Create(job));
    AwaitInJobFile(job, m_Farm.Database(1), p_JobIsDeleted);

    first.Kill();
    m_Farm.Reconnect(1);
    ASSERT_TRUE(second.WaitForLog("Master is now ready to dispatch work!"));
    EXPECT_TRUE(Client().GetJob(job));
    Release({1, 2});
    Await("the job to be deleted", [&] { return !Client().GetJob(job); });
    EXPECT_EQ(ContentsOf(FileNamed("rendered")), "1\n");
}

TEST_F(MasterFailure, DamagedJobFilesAreReportedAndKept)
{
    FarmProgram& master = m_Farm.StartMaster();
    const UID truncated = Submit("1");
    const UID zeroed = Submit("2");
    const UID intact = Submit("3");
    EXPECT_EQ(master.Stop(), 0);

    const auto fileOf = [&](const UID& job) { return JobFile(m_Farm.Database(), job); };
    const std::string whole = ContentsOf(fileOf(truncated));
    const map<UID, std::string> damaged = {{truncated, whole.substr(0, whole.size() / 2)},
                                           {zeroed, std::string(whole.size(), '\0')}};
    for (const auto& [job, contents] : damaged)
        Fill(fileOf(job).c_str(), contents);

    m_Farm.StartMaster();
    m_Farm.StartWorker();
    Release({1, 2, 3});
    ExpectComplete(intact, {{3, 1}});
    EXPECT_FALSE(Client().GetJob(truncated) || Client().GetJob(zeroed));

    EXPECT_EQ(master.Stop(), 0);
    for (const auto& [job, contents] : damaged) {
        EXPECT_THAT(master.Log(), HasSubstr("Ignored file because of exception: " + fileOf(job)));
        EXPECT_EQ(ContentsOf(fileOf(job)), contents);
    }
}

TEST_F(MasterFailure, AFullDiskRefusesNewJobsAndDelaysChanges)
{
    const String mount = "mount -t tmpfs -o size=4m tmpfs " + m_Farm.Database();
    m_Farm.Database().MakeDir();
    if (!CanRunInNamespaces(mount))
        GTEST_SKIP() << "Needs the permission to mount in a namespace";

    FarmProgram& master = m_Farm.Master();
    master.SetLauncher({"unshare", "-Urm", "sh", "-ec", mount + R"(; exec "$@")", "sh"});
    m_Farm.StartMaster();
    const Path disk = SFormat("/proc/%lu/root", master.ProcessID()) + m_Farm.Database();
    const UID job = Submit("1-2");

    // Larger than the few pages that a save in progress can still release.
    const std::string large(200'000, 'x');
    std::ofstream((disk / "filler").c_str()) << std::string(4 << 20, 'x');
    const auto refused = LocalFarm::NewJob(k_GenericScriptType, {{"Command", "true " + large}});
    EXPECT_FALSE(Client().Submit(refused));
    EXPECT_FALSE(Client().GetJob(refused->ID()));

    Client().SetParameter(job, p_Note, large);
    ASSERT_TRUE(master.WaitForLog("unable to save " + std::string(job.ToString())));
    m_Farm.StartWorker();
    Release({1, 2});
    ExpectComplete(job, {{1, 1}, {2, 1}});

    // Only a save of the completed job has this note. AwaitSaved would not depend on a retry.
    const std::string lastNote = "last" + large;
    Client().SetParameter(job, p_Note, lastNote);
    Client().AwaitJob(job, [&](const Job& now) { return now.Get(p_Note) == String(lastNote); });
    File::Delete(disk / "filler");
    AwaitInJobFile(job, disk, lastNote);
    EXPECT_TRUE(Client().Submit(refused));

    // The small disk vanishes with the master.
    Fill(JobFile(m_Farm.Database(), job).c_str(), ContentsOf(JobFile(disk, job)));
    master.Kill();
    master.SetLauncher({});
    m_Farm.StartMaster();
    EXPECT_EQ(Client().GetJob(job)->Status(), JobStatus::Complete);
}

/// A job's version is both its name and, many times over, its note.
class KilledWhileSaving : public FailureTest {
protected:
    struct Versions {
        int oldest; // that the master may still have
        int newest;
    };

    static String NoteOf(int version)
    {
        return SFormat("<%d>", version)
            + std::string(20'000, static_cast<char>('a' + version % 26));
    }

    void Send(const UID& id, int version)
    {
        const auto job = LocalFarm::NewJob(
            k_GenericScriptType,
            {{"Command", "true"}, {p_Name, SFormat("%d", version)}, {p_Note, NoteOf(version)}});
        job->SetID(id);
        Client().Send(JobMsg::Create(job));
    }

    /// Sends new jobs, each followed by edits of known ones.
    void SendChanges(int submissions)
    {
        for (int i = 0; i < submissions; ++i) {
            Send(UID(/*generate=*/true), 0);
            for (auto& [id, versions] : m_Answered) {
                if (m_Random() % m_Answered.size() < 2)
                    Send(id, ++versions.newest);
            }
        }
    }

    /// Edits a known job and waits for its file, so that it must not return to an older version.
    void SaveAnEdit()
    {
        auto& [id, versions] = *std::next(m_Answered.begin(), m_Random() % m_Answered.size());
        Send(id, ++versions.newest);
        AwaitInJobFile(id, m_Farm.Database(), NoteOf(versions.newest).c_str());
        versions.oldest = versions.newest;
    }

    void NoteAnswer(const std::shared_ptr<Message>& message)
    {
        if (message->Type() == JobMsg::TYPE())
            m_Answered.try_emplace(JobMsg::From(message)->m_Job->ID());
    }

    void ExpectAnsweredJobs()
    {
        for (auto& [id, versions] : m_Answered) {
            const std::shared_ptr<Job> job = Client().GetJob(id);
            ASSERT_TRUE(job) << "An answered submission is lost";
            const int version = job->Name().Int();
            EXPECT_GE(version, versions.oldest);
            EXPECT_LE(version, versions.newest);
            EXPECT_TRUE(job->Get(p_Note) == NoteOf(version)) << "A job mixes two versions";
            versions.oldest = version;
        }
    }

    std::mt19937 m_Random;
    map<UID, Versions> m_Answered;
};

TEST_F(KilledWhileSaving, TheMasterKeepsEveryJobThatItHasAnswered)
{
    constexpr int k_Submissions = 12;

    FarmProgram& master = m_Farm.StartMaster();
    for (int round = 0; round < 10; ++round) {
        SendChanges(k_Submissions);
        for (int answers = 1 + m_Random() % k_Submissions; answers > 0; --answers)
            NoteAnswer(Client().Await<JobMsg>());
        std::this_thread::sleep_for(std::chrono::microseconds(m_Random() % 2000));
        master.Kill();
        for (const auto& message : Client().TakeReceived())
            NoteAnswer(message);

        m_Farm.StartMaster();
        ExpectAnsweredJobs();
        EXPECT_THAT(master.Log(), Not(HasSubstr("Ignored file")));
        SaveAnEdit();
    }
}

}
}
