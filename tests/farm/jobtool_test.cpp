// The program Job against a real master.

#include <plonix/jobfile.h>
#include <plonix/poolmessages.h>
#include <plonix/rendernames.h>

#include "farm/fixture/toolrun.h"

namespace test {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;
using testing::UnorderedElementsAre;

class JobTool : public testing::Test {
protected:
    JobTool()
    {
        m_Farm.Master().SetOption("Distribution", "ArchiveOnDelete", "yes");
        m_Farm.StartMaster();
    }

    FarmClient& Client() { return m_Farm.Client(); }

    /// Returns the ID. The job runs only on an engine that the test provides.
    String Submit(const String& name, OptionMap values = {})
    {
        values[p_Name] = name;
        return m_Farm.SubmitScript("1", "exit 0", values).ToString();
    }

    ToolResult Run(const vector<String>& arguments, int exitCode = 0)
    {
        ToolResult result = RunTool(m_Farm, "Job", arguments);
        EXPECT_EQ(result.exitCode, exitCode)
            << JoinStrings(arguments, " ").c_str() << result.output;
        return result;
    }

    /// Changes are not acknowledged, so a listing may have to be repeated.
    bool Prints(const vector<String>& arguments, const String& output)
    {
        return WaitFor([&] { return Run(arguments).output == output.c_str(); });
    }

    void AwaitStatus(const String& job, int status)
    {
        Client().AwaitJob(UID(job), [&](const Job& held) { return held.Status() == status; });
    }

    void SetStatus(const String& job, int status)
    {
        Client().SetParameter(UID(job), p_Status, std::to_string(status));
        AwaitStatus(job, status);
    }

    FarmProgram& StartWaiting(const vector<String>& jobs, const std::string& lastName)
    {
        vector<String> arguments = {"WaitFor"};
        arguments.insert(arguments.end(), jobs.begin(), jobs.end());
        FarmProgram& tool = m_Farm.AddProgram("Job", arguments);
        tool.Start();
        EXPECT_TRUE(tool.WaitForLog("Waiting for Job: " + lastName));
        return tool;
    }

    LocalFarm m_Farm;
    const String m_Unknown = UID(true).ToString();
};

TEST(JobToolAlone, ExplainsItselfWithoutAMaster)
{
    LocalFarm farm;
    for (const vector<String>& arguments :
         {vector<String>{}, {"Bogus"}, {"List", "-h"}, {"Delete", "--help"}}) {
        const ToolResult result = RunTool(farm, "Job", arguments);
        EXPECT_EQ(result.exitCode, 2);
        EXPECT_THAT(result.output,
                    AllOf(StartsWith("To get information about currently installed"),
                          HasSubstr("\nUsurp [<priority>]\n       Stops")));
    }
    EXPECT_THAT(RunTool(farm, "Job", {"Fly"}).output, EndsWith("\nerror: Unknown command: Fly\n"));
    for (const vector<String>& arguments : {vector<String>{"List", "-x"}, {"WaitFor", "a"}}) {
        const ToolResult result = RunTool(farm, "Job", arguments);
        EXPECT_EQ(result.exitCode, 2);
        EXPECT_THAT(result.Lines(), ElementsAre(StartsWith("error: ")));
    }
    EXPECT_EQ(RunTool(farm, "Job", {"List", "-ConnectTimeout", "0.1"}).exitCode, 3);
}

TEST(JobToolAlone, LoadsNoLibrariesFromTheCurrentDirectory)
{
    LocalFarm farm;
    FarmProgram& tool = farm.AddProgram("Job");
    tool.SetLauncher({"sh", "-c", R"(: >libstdc++.so.6; exec "$@")", "sh"});
    tool.Start();
    EXPECT_EQ(tool.Result(), 2) << tool.Errors();
}

TEST_F(JobTool, ListsAndCounts)
{
    EXPECT_EQ(Run({"Count"}).output, "No Jobs found\n0 Jobs Found.\n");

    const UID pool(true);
    const auto pools = PoolMsg::Create();
    pools->m_Pools[pool] = "Night";
    Client().Send(pools);
    const String a = Submit("a", {{p_Pool, pool.ToString()}});
    const String b = Submit("b");

    ASSERT_TRUE(Prints({"list", "Name", "-Pool", "night"}, "a\n\n"));
    EXPECT_EQ(Run({"List", "-Name", "b"}).output,
              b + "\nb\n" + k_GenericScriptType.ToString() + "\nGeneric Script\n\n");
    EXPECT_THAT(Run({"List", "Name", "ID", "-Comma", "-Header"}).Lines(),
                UnorderedElementsAre("Name,ID", "a," + a, "b," + b));
    EXPECT_THAT(Run({"List", "*", "-Header"}).output, HasSubstr("\nCommand:\t"));
    EXPECT_THAT(Run({"Info", b, m_Unknown, "-Header"}).output, HasSubstr("Name:\tb\n"));
    EXPECT_EQ(Run({"Count", "-Type", "Generic"}).output, "2 Jobs Found.\n");
    EXPECT_THAT(Run({"List", "-Type", "Nope"}, 2).output,
                StartsWith("Cannot find product: Nope\nTo get information"));
    EXPECT_NE(RunToolIntoClosedPipe(m_Farm, "Job", {"List"}), 0);
}

TEST_F(JobTool, PrintsValidJSON)
{
    const std::string note = "\"quoted\" back\\slash\r\nnew\tline \x01 Größe";
    const String id = Submit("odd", {{p_Note, note}, {"Password", "sesame"}});
    Submit("plain");

    const picojson::value found = Run({"Query", R"(["all", ["Name", "contains", "odd"]])"}).JSON();
    ASSERT_EQ(found.get("Jobs").get<picojson::array>().size(), 1u);
    const picojson::value& job = found.get("Jobs").get(0);
    EXPECT_EQ(job.get("id").to_str(), id);
    EXPECT_EQ(job.get("parent").to_str(), UID::Null.ToString());
    EXPECT_EQ(job.get("Note").to_str(), note);
    EXPECT_FALSE(job.contains("Password"));

    EXPECT_EQ(Run({"Query"}).JSON().get("Jobs").get<picojson::array>().size(), 2u);
    EXPECT_EQ(
        Run({"Query", R"(["all", ["Name", "contains", "z"]])"}).JSON().get("Jobs").serialize(),
        "[]");
    EXPECT_EQ(Run({"GetProductInfo", "-JSON"}).JSON(), found.get("Products"));
    EXPECT_TRUE(Run({"GetProductInfo", "Generic", "-JSON"}).JSON().is<picojson::object>());
    EXPECT_EQ(Run({"GetProductInfo", "Nope"}).errors, "Cannot find a product 'Nope'\n");
}

TEST_F(JobTool, NeverWaitsForAnUnknownJob)
{
    for (const char* command : {"Info", "Pause", "History", "ReportStatus", "WaitFor", "Failures"})
        EXPECT_EQ(Run({command, m_Unknown}).output, "No Jobs found\n") << command;
    EXPECT_EQ(Run({"DispatchLog"}).output, "Invalid Job ID\n");

    const String id = Submit("known");
    EXPECT_THAT(Run({"History", m_Unknown, id}).output, StartsWith("Job ID: " + id + "\n"));
    EXPECT_THAT(Run({"ReportStatus", m_Unknown, id}).output, StartsWith("Report for " + id + "\n"));
    EXPECT_THAT(Run({"DispatchLog", m_Unknown, id}).output,
                AllOf(HasSubstr("Report for " + id + "\nknown\n"), HasSubstr("is not found")));
}

TEST_F(JobTool, ChangesTheStatusOfUnfinishedJobs)
{
    const String id = Submit("a");
    Run({"Pause", id});
    AwaitStatus(id, JobStatus::Paused);
    Run({"Resume", id});
    AwaitStatus(id, JobStatus::Pending);
    Run({"Status", "paused", id});
    AwaitStatus(id, JobStatus::Paused);
    EXPECT_THAT(Run({"Status", "Pausd", id}, 1).output,
                StartsWith("error: \"Status\" of the job 'a'"));
    EXPECT_EQ(Run({"Info", p_Status, id}).output, "-1\n\n");
    Run({"Status", "8", id});
    AwaitStatus(id, JobStatus::PermanentlyCanceled);

    EXPECT_EQ(Run({"Resume", id}).output,
              "warning: Job 'a' is already finished. The status cannot be changed.\n");
}

TEST_F(JobTool, ResubmitsAndSavesEachJobOnce)
{
    const String a = Submit("a", {{p_ImageFormat, "a%d;b%d"}, {p_DetectedFormats, "b%d"}});
    const String b = Submit("b", {{p_WaitForJobID, a}});
    const Path file = m_Farm.Directory() / "saved.pj";

    Run({"Save", file, a, b});
    EXPECT_EQ(JobFile(file).size(), 2u);
    for (const auto& saved : JobFile(file))
        EXPECT_EQ(saved->Get(p_ImageFormat), saved->Name() == "a" ? "a%d" : "");
    EXPECT_EQ(Run({"Save", file, m_Unknown}, 1).output, "No Jobs found\n");
    EXPECT_EQ(JobFile(file).size(), 2u) << "the file was emptied";
    EXPECT_EQ(Run({"Save", file / "below", a}, 1).output,
              "error: Cannot save the Jobs: " + file / "below" + ": Not a directory\n");

    Run({"Resubmit", a, b});
    ASSERT_TRUE(Prints({"Count"}, "4 Jobs Found.\n"));
    EXPECT_THAT(
        Run({"List", "WaitForJobID", "-Name", "b", "-Tab"}).Lines(),
        testing::UnorderedElementsAre(a, testing::AllOf(testing::Ne(a), testing::SizeIs(36))))
        << "the new job waits for the old one";
    vector<std::string> formats;
    const auto query = Run({"Query", R"(["all", ["Name", "contains", "a"]])"}).JSON();
    for (const picojson::value& job : query.get("Jobs").get<picojson::array>())
        formats.push_back(job.get(p_ImageFormat).to_str());
    EXPECT_THAT(formats, UnorderedElementsAre("a%d;b%d", "a%d"));
}

TEST_F(JobTool, DeletesAndRevives)
{
    EXPECT_EQ(Run({"Archived"}).output, "No archived jobs found.\n");
    const String done = Submit("done");
    const String open = Submit("open");
    SetStatus(done, JobStatus::Complete);
    const auto archives = [&](const String& id) {
        return WaitFor(
            [&] { return String(Run({"Archived", "-Tab"}).output).Contains(id + "\t"); });
    };

    EXPECT_EQ(Run({"DeleteFinished"}).output, "Deleting job: " + done + ": done\n");
    ASSERT_TRUE(archives(done));
    Run({"DeleteArchive", done});
    ASSERT_TRUE(Prints({"Archived"}, "No archived jobs found.\n"));

    Run({"Delete", open});
    ASSERT_TRUE(archives(open));
    Run({"Revive", open});
    EXPECT_TRUE(Prints({"List", "Name", "-Tab"}, "open\n"));
}

TEST_F(JobTool, StopsRunningWork)
{
    const String id = Submit("low", {{p_Priority, "20"}});
    const String high = Submit("high", {{p_Priority, "80"}, {p_Status, "-1"}});
    SimulatedEngine engine(m_Farm.Address(), SimulatedEngine::Describe("node"));
    const auto stoppedBy = [&](const vector<String>& arguments) {
        const std::shared_ptr<Job> unit = engine.StartNext();
        Run(arguments);
        const auto stop =
            engine.Await<StopWorkMsg>([&](const auto& stop) { return stop.m_ID == unit->ID(); });
        engine.Finish(*unit, JobStatus::UserAborted);
        return stop->m_Status;
    };

    EXPECT_EQ(stoppedBy({"Preempt", id}), JobStatus::UserAborted);
    EXPECT_EQ(stoppedBy({"Preempt", "5", id}), JobStatus::Unsuccessful);
    stoppedBy({"Usurp", id, high});
    stoppedBy({"Usurp", "30"});
    stoppedBy({"Delete", "yes", id});
}

TEST_F(JobTool, ReportsFailuresAndHistory)
{
    const String id = Submit("a");
    SimulatedEngine engine(m_Farm.Address(), SimulatedEngine::Describe("node"));
    engine.Finish(*engine.StartNext(), JobStatus::Unsuccessful);

    ASSERT_TRUE(Prints({"Failures", id}, id + ": 1\ttotal: 1\n"));
    EXPECT_THAT(Run({"FailedEngines", id}).Lines(),
                ElementsAre("Engines that failed on " + id + ": a", engine.ID().ToString(), ""));
    EXPECT_THAT(Run({"History", id, "-Dump", "-Comma"}).output,
                AllOf(StartsWith("Job ID: " + id + "\nName,Work ID,Time,Status,Engine ID,Note\n"),
                      HasSubstr(",5," + engine.ID().ToString() + ",")));

    Run({"ResetFailures", id});
    EXPECT_TRUE(Prints({"Failures", id}, id + ": 0\ttotal: 1\n"));
}

TEST_F(JobTool, WaitsForAllJobsAndReportsAFailure)
{
    const String good = Submit("good");
    const String bad = Submit("bad");
    FarmProgram& tool = StartWaiting({good, bad}, "bad");

    SetStatus(bad, JobStatus::PermanentlyFailed);
    ASSERT_TRUE(tool.WaitForLog("Job 'bad' Finished!"));
    EXPECT_TRUE(tool.IsRunning());
    SetStatus(good, JobStatus::Complete);
    EXPECT_EQ(tool.Result(), 1);

    EXPECT_EQ(Run({"WaitFor", good}).output, "Job 'good' Finished.\n    Complete (7)\n\n");
}

TEST_F(JobTool, AWaitEndsWithADeletionButFailsWhenInterrupted)
{
    const String id = Submit("a");
    EXPECT_EQ(StartWaiting({id}, "a").Stop(), 1);

    FarmProgram& tool = StartWaiting({id}, "a");
    Client().Send(DeleteJobMsg::Create(UID(id)));
    EXPECT_EQ(tool.Result(), 0);
}

TEST_F(JobTool, AWaitSurvivesARestartOfTheMaster)
{
    const String done = Submit("done");
    const String id = Submit("a");
    SetStatus(done, JobStatus::Complete);
    FarmProgram& tool = StartWaiting({done, id}, "a");
    ASSERT_TRUE(tool.WaitForLog("Job 'done' Finished!"));

    ASSERT_EQ(m_Farm.Master().Stop(), 0);
    m_Farm.StartMaster();
    SetStatus(id, JobStatus::Complete);

    EXPECT_EQ(tool.Result(), 0);
    const std::string output = tool.Output();
    EXPECT_THAT(output, HasSubstr("Job 'a' Finished."));
    EXPECT_EQ(output.find("Job 'done'"), output.rfind("Job 'done'"));
}

}
}
