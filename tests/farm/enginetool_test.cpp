#include <plonix/machinemessages.h>
#include <plonix/poolmessages.h>

#include "farm/fixture/toolrun.h"

namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class EngineTool : public testing::Test {
protected:
    EngineTool() { m_Farm.StartMaster(); }

    ToolResult Run(const vector<String>& arguments, int exitCode = 0)
    {
        const ToolResult result = RunTool(m_Farm, "Engine", arguments);
        EXPECT_EQ(result.exitCode, exitCode)
            << JoinStrings(arguments, " ").c_str() << result.output;
        return result;
    }

    SimulatedEngine& Connect(const String& name)
    {
        return m_Engines.emplace_back(m_Farm.Address(), SimulatedEngine::Describe(name));
    }

    /// The tool does not wait until the master has handled a change.
    bool Eventually(const vector<String>& arguments, const String& text)
    {
        return WaitFor([&] { return String(Run(arguments).output).Contains(text); });
    }

    static std::string Row(const SimulatedEngine& engine, const String& rest)
    {
        return std::string(engine.ID().ToString() + "\t" + rest);
    }

    LocalFarm m_Farm;
    list<SimulatedEngine> m_Engines;
};

TEST_F(EngineTool, ListsEnginesWithTheirInheritedSettings)
{
    EXPECT_EQ(Run({"List"}).output, "No Engines found\n");
    Connect("a");
    Connect("b");
    EXPECT_THAT(Run({"List", "A"}).output, HasSubstr("Status:       Enabled\n"));

    const String note = "\"quoted\" back\\slash\nnext line \xc3\xa4";
    Run({"SetNote", note, "-regex", "[ab]"});
    Run({"Set", "Default", "{Priority=77}"});
    EXPECT_TRUE(WaitFor([&] {
        const picojson::array engines = Run({"List", "-JSON"}).JSON().get<picojson::array>();
        return std::ranges::count_if(engines,
                                     [&](const picojson::value& engine) {
                                         return String(engine.get("Note").to_str()) == note
                                             && engine.get("Priority").to_str() == "77";
                                     })
            == 2;
    }));
    EXPECT_NE(RunToolIntoClosedPipe(m_Farm, "Engine", {"List"}), 0);
}

TEST_F(EngineTool, ChangesOneProductSettingAtATime)
{
    const SimulatedEngine& engine = Connect("a");
    Run({"ProductOption", "Generic", "First", "1", "a"});
    ASSERT_TRUE(Eventually({"List", "-JSON"}, R"({"First":"1"})"));
    // A value that looks like a query is still a value.
    Run({"ProductOption", "Generic", "Second", "--version", "a"});
    EXPECT_TRUE(Eventually({"List", "-JSON"}, R"({"First":"1","Second":"--version"})"));

    const String inherited = UID(/*generate=*/true).ToString();
    Run({"Set", "Default", "{DisableProducts=" + inherited + "}"});
    ASSERT_TRUE(Eventually({"List", "-JSON"}, inherited));
    Run({"DisableProduct", "Generic Script", engine.ID().ToString()});
    EXPECT_TRUE(Eventually({"List", "-JSON"}, inherited + "," + k_GenericScriptType.ToString()));

    EXPECT_THAT(Run({"ProductOption", "None", "A", "1", "a"}, 2).output,
                StartsWith("Error: The Product 'None' does not exist\nEngine <Command>"));
    EXPECT_EQ(Run({"EnableProduct", "None", "a"}, 1).output, "Error: Cannot find product: None\n");
}

TEST_F(EngineTool, SetsPoolsByNameAndCopiesAnEngine)
{
    const UID pool(/*generate=*/true);
    const auto message = PoolMsg::Create();
    message->m_Pools = {{pool, "Lighting"}};
    m_Farm.Client().Send(message);
    Connect("a");
    Connect("b");
    ASSERT_TRUE(WaitFor([&] {
        return RunTool(m_Farm, "Engine", {"Set", "{Pools=Lighting,Note=x/y}", "a"}).exitCode == 0;
    }));
    Run({"ProductOption", "Generic", "First", "1", "a"});
    ASSERT_TRUE(Eventually({"List", "a", "-JSON"}, R"({"First":"1"})"));
    EXPECT_EQ(Run({"Set", "{Pools=Nope}", "a"}, 1).output, "Error: There is no Pool 'Nope'\n");
    EXPECT_EQ(Run({"Set", "Default", "{Pools=Nope}"}, 1).output,
              "Error: There is no Pool 'Nope'\n");

    Run({"Set", Run({"List", "a", "-JSON"}).output, "b"});
    EXPECT_TRUE(Eventually({"List", "b", "-JSON"}, R"({"First":"1"})"));
    EXPECT_EQ(Run({"List", "b", "-Raw", "Pools", "Note", "Name"}).output,
              std::string("Pools = " + pool.ToString() + "\nNote = x/y\nName = b\n\n"));
}

TEST_F(EngineTool, SendsOptionValuesWithoutLoggingThem)
{
    Connect("a");
    const vector<String> k_Commands[] = {{"ProductOption", "Generic", "Token", "sesame1", "a"},
                                         {"Set", "{Note=sesame2}", "a"}};
    for (const vector<String>& command : k_Commands) {
        EXPECT_THAT(m_Farm.RunTool("Engine", command).Log(),
                    testing::AllOf(HasSubstr("Processed"), testing::Not(HasSubstr("sesame"))));
    }
    EXPECT_TRUE(Eventually({"List", "-JSON"}, "sesame1"));
    EXPECT_TRUE(Eventually({"List", "-JSON"}, "sesame2"));
}

TEST_F(EngineTool, SaysOnceThatNothingMatches)
{
    Connect("a");
    const vector<String> k_Cases[] = {{"Disable"},
                                      {"History", "x"},
                                      {"DispatchLog", "x"},
                                      {"DownloadFile", "f", "x"},
                                      {"FollowLog", "-", "x"},
                                      {"Failures", "x"}};
    for (const vector<String>& arguments : k_Cases)
        EXPECT_EQ(Run(arguments, 1).output, "Error: No Engines matched the given names or IDs\n");
    EXPECT_EQ(Run({"WakeOnLan", "x"}).output, "No Engines found\n");
    EXPECT_THAT(Run({"Shutdown", "--help"}, 2).output, StartsWith("Engine <Command>"));
    EXPECT_EQ(Run({"List", "-x"}, 2).output, "Error: Unknown switch: -x\n");
}

TEST_F(EngineTool, ShowsAndStopsRunningWork)
{
    SimulatedEngine& engine = Connect("a");
    EXPECT_THAT(Run({"Work", "a"}).Lines(), ElementsAre(Row(engine, "a\t")));

    const UID job = m_Farm.SubmitScript("1", "");
    const UID unit = engine.StartNext()->ID();
    m_Farm.Client().AwaitJob(job, [](const Job& now) { return now.IsStarted(); });
    EXPECT_THAT(Run({"Work", "a"}).Lines(), ElementsAre(Row(engine, "a\t" + unit.ToString())));
    EXPECT_THAT(Run({"Active", "-regex", "."}).Lines(), ElementsAre(Row(engine, "a\t1")));

    Run({"Disable", "true", "a"});
    EXPECT_EQ(engine.Await<StopWorkMsg>()->m_ID, unit);
    EXPECT_FALSE(m_Farm.Client().GetEngine(engine.ID())->Get(p_Enabled, false).Bool());
}

TEST_F(EngineTool, ShowsAndResetsFailures)
{
    SimulatedEngine& engine = Connect("a");
    const UID job = m_Farm.SubmitScript("1", "");
    engine.Finish(*engine.StartNext(), JobStatus::Unsuccessful);

    EXPECT_TRUE(Eventually({"Failures", "a"}, "Jobs\tWork\n" + Row(engine, "a\t1\t1\t1\n")));
    EXPECT_EQ(String(Run({"JobFailures", "a"}).output),
              "Job failures on " + engine.ID().ToString() + " a\n" + job.ToString() + "\n\n");
    Run({"ResetFailures", "a"});
    EXPECT_TRUE(Eventually({"Failures", "a"}, "\ta\t0\t0\t0\n"));
}

TEST_F(EngineTool, WaitsForOneAnswerPerMatchingEngine)
{
    for (const char* name : {"a1", "a2", "a3", "b"})
        Connect(name);

    for (const auto& [command, heading] :
         {std::pair{"History", "History for Engine: a"}, {"DispatchLog", "Report for: "}}) {
        EXPECT_THAT(Run({command, "unknown", "-regex", "a."}).Lines(),
                    testing::Contains(StartsWith(heading)).Times(3));
    }
}

TEST_F(EngineTool, ControlsMachines)
{
    SimulatedEngine& engine = Connect("a");
    Run({"Run", "echo hello", "a"});
    EXPECT_EQ(engine.Await<ExecuteCommandMsg>()->m_Command, "echo hello");
    Run({"Reboot", "a"});
    EXPECT_EQ(engine.Await<MachineMsg>()->m_Action, MachineMsg::Reboot);

    // The master's order to stop also reaches a tool on the same machine.
    FarmProgram& local = m_Farm.AddProgram("Engine", {"Stop"});
    local.SetVariable("PLONIX_UNIQUE_ID", engine.ID().ToString());
    local.Start();
    EXPECT_EQ(local.Result(), 0);
    EXPECT_THAT(engine.Await<StopPlonixOnNodeMsg>()->m_Machines, ElementsAre(engine.ID()));
}

TEST_F(EngineTool, WakesOnlyEnginesThatAreNotOnline)
{
    Connect("online");
    Connect("offline");
    m_Engines.pop_back();
    ASSERT_TRUE(Eventually({"List", "offline"}, "Status:       Offline"));

    EXPECT_EQ(Run({"WakeOnLan"}).output, "No hardware address is known for engine: offline\n");

    const Path woken = m_Farm.Directory() / "woken";
    FarmProgram& tool = m_Farm.AddProgram("Engine", {"WakeOnLan"});
    tool.SetVariable("PLONIX_WAKE_COMMAND", "touch " + woken);
    tool.Start();
    EXPECT_EQ(tool.Result(), 0);
    EXPECT_EQ(tool.Output(), "Sent WOL packet to engine: offline\n");
    EXPECT_TRUE(WaitFor([&] { return File::Exists(woken); }));
}

TEST_F(EngineTool, DownloadsAndFollowsTheFilesOfAWorker)
{
    FarmProgram& worker = m_Farm.StartWorker();
    const String id = worker.ID().ToString();
    ASSERT_TRUE(worker.WaitForLog("Messenger connected to Master"));

    const std::string downloaded = Run({"DownloadLog", "-", id}).output;
    EXPECT_THAT(downloaded, HasSubstr("Messenger connected to Master"));
    EXPECT_THAT(worker.Log(), StartsWith(downloaded));
    EXPECT_THAT(Run({"DownloadFile", "/etc/passwd", id}, 1).output,
                StartsWith("Error: Attempt to download file failed\n\t/etc/passwd\n\t"));
    EXPECT_NE(RunToolIntoClosedPipe(m_Farm, "Engine", {"FollowLog", "-", id}), 0);

    FarmProgram& follower = m_Farm.AddProgram("Engine", {"FollowLog", "-", id});
    follower.Start();
    const auto prints = [&](const String& text) {
        return WaitFor([&] { return String(follower.Output()).Contains(text); });
    };
    ASSERT_TRUE(prints("Messenger connected to Master"));

    // A reconnection must not start the file again.
    EXPECT_EQ(m_Farm.Master().Stop(), 0);
    m_Farm.StartMaster();
    m_Farm.SubmitScript("1", "", {{"Name", "After the restart"}});
    EXPECT_TRUE(prints("After the restart"));
    EXPECT_EQ(follower.Stop(), 0);
    EXPECT_THAT(worker.Log(), StartsWith(follower.Output()));
}

TEST(EngineToolWithoutMaster, FailsWhenItIsStoppedOrTimesOut)
{
    LocalFarm farm;
    const ToolResult timedOut =
        RunTool(farm, "Engine", {"Set", "Default", "{}", "-ConnectTimeout", "0.2"});
    EXPECT_EQ(timedOut.exitCode, 3);
    EXPECT_THAT(timedOut.errors, HasSubstr("Timed out connecting to the Master"));

    FarmProgram& waiting = farm.AddProgram("Engine", {"Enable"});
    waiting.Start();
    ASSERT_TRUE(waiting.WaitForLog("Messenger starting up!"));
    EXPECT_EQ(waiting.Stop(), 1);
}

}
