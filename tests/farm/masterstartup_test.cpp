#include <filesystem>

#include <plonix/infomessages.h>
#include <plonix/settingmessages.h>
#include <support/files.h>
#include <support/sandbox.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/socket.h>

#include "farm/fixture/localfarm.h"
#include "plonixlib/rawpeer.h"

namespace test {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class MasterStartup : public testing::Test {
protected:
    /// Removes a switch of the first master, with its one argument.
    void RemoveSwitch(const char* name)
    {
        vector<String>& arguments = m_Farm.Master().Arguments();
        const auto found = std::ranges::find(arguments, String(name));
        arguments.erase(found, found + 2);
    }

    UID Submit() { return m_Farm.SubmitScript("1-3", "exit 0"); }

    LocalFarm m_Farm;
};

TEST_F(MasterStartup, ConvertsATime)
{
    FarmProgram& valid = m_Farm.RunTool("PlonixMaster", {"-RTime", "63000000000000"});
    EXPECT_EQ(valid.Result(), 0);
    EXPECT_THAT(valid.Output(), StartsWith("63000000000000\n1997/05/2"));

    FarmProgram& invalid = m_Farm.RunTool("PlonixMaster", {"-RTime", "no", "such"});
    EXPECT_EQ(invalid.Result(), 1);
    EXPECT_EQ(invalid.Output(), "Failed to parse into a time: no such\n");
}

TEST_F(MasterStartup, AQuestionForHelpStartsNothing)
{
    for (const char* program : {"PlonixMaster", "PlonixEngine"}) {
        for (const char* question : {"-h", "--help"}) {
            FarmProgram& tool = m_Farm.RunTool(program, {question});
            EXPECT_EQ(tool.Result(), 0);
            EXPECT_THAT(tool.Output(), StartsWith(program + std::string(" [<switches>]\n")));
        }
    }
}

TEST_F(MasterStartup, GeneratesKeysThatOnlyTheOwnerCanUse)
{
    using std::filesystem::perms;

    FarmProgram& tool = m_Farm.RunTool("PlonixMaster", {"-keygen"});
    EXPECT_EQ(tool.Result(), 0);
    const Path privateKey = tool.Directory() / "run1" / k_PrivateKeyFile;
    EXPECT_THAT(tool.Output(), HasSubstr(("Saved: " + privateKey).c_str()));
    EXPECT_TRUE(IsValidKey(ContentsOf(privateKey).c_str()));
    EXPECT_EQ(std::filesystem::status(privateKey.c_str()).permissions(),
              perms::owner_read | perms::owner_write);
}

TEST_F(MasterStartup, NewKeysDoNotReplaceOldOnes)
{
    FarmProgram& tool = m_Farm.AddProgram("PlonixMaster", {"-keygen"});
    const Path privateKey = tool.Directory() / "run1" / k_PrivateKeyFile;
    Fill(privateKey.c_str(), "old");
    Fill((privateKey + ".old1").c_str(), "older");

    tool.Start();
    EXPECT_EQ(tool.Result(), 0);
    EXPECT_THAT(tool.Output(), HasSubstr(("Kept the old key as: " + privateKey + ".old2").c_str()));
    EXPECT_EQ(ContentsOf(privateKey + ".old2"), "old");
    EXPECT_TRUE(IsValidKey(ContentsOf(privateKey).c_str()));
}

TEST_F(MasterStartup, RefusesASecondMasterOnTheMachine)
{
    FarmProgram& first = m_Farm.StartMaster();
    EXPECT_THAT(first.Output(), HasSubstr("Listening on Port"));

    FarmProgram& second = m_Farm.Master(1);
    second.SetVariable("PLONIX_MACHINE_FOLDER_BASE", first.Directory() / "machine");
    second.Start();
    EXPECT_EQ(second.Result(), 98);
    EXPECT_THAT(second.Errors(), HasSubstr("PlonixMaster. It is already running as process "));
    EXPECT_TRUE(m_Farm.Client().GetJob(Submit()));

    second.Arguments() = {"--version"};
    second.Start();
    EXPECT_EQ(second.Result(), 0);
    EXPECT_EQ(String(second.Output()), VER_STRING(k_PlonixVersion) + "\n");

    second.Arguments() = {"-SendShutdown", SFormat("%lu", first.ProcessID())};
    second.Start();
    EXPECT_EQ(second.Result(), 0);
    EXPECT_EQ(first.Result(), 0);
}

TEST_F(MasterStartup, AnExtraMasterNeedsNoLockAndKeepsNoFiles)
{
    RemoveSwitch("-MasterDatabase");
    FarmProgram& master = m_Farm.Master();
    master.Arguments().push_back("-AllowMultiple");
    master.Start();

    FarmClient client(m_Farm.Address());
    EXPECT_TRUE(client.Submit(LocalFarm::NewJob(k_GenericScriptType, {{"Command", "true"}})));
    const Path machine = master.Directory() / "machine" / "PlonixMaster";
    EXPECT_FALSE(File::Exists(machine / "PlonixMaster.lock"));
    EXPECT_EQ(master.Stop(), 0);
    EXPECT_THAT(Entries((machine / "Data").c_str()), testing::IsEmpty());
}

TEST_F(MasterStartup, ServesOnceItsPortIsFree)
{
    std::optional<TCPSocketServer> squatter(std::in_place, m_Farm.Address().port);
    squatter->BeginUsing();
    FarmProgram& master = m_Farm.Master();
    master.Start();
    ASSERT_TRUE(master.WaitForLog("restarting Master search process"));

    squatter.reset();
    m_Farm.Reconnect(0);
    EXPECT_TRUE(m_Farm.Client().GetJob(Submit()));
}

TEST_F(MasterStartup, DoesNotTakeOverWhileAnotherMasterIsLoadingItsData)
{
    FarmProgram& master = m_Farm.Master();
    master.SetOption("Communication", "BecomeMasterTimeout", "5");
    const raw::Keys keys;
    Fill((master.OptionsDirectory() / k_PrivateKeyFile).c_str(), keys.secretKey);
    std::optional<raw::Master> loading(std::in_place, m_Farm.Address(1).port, keys);

    // It introduces itself every half second until it is admitted.
    master.Start();
    for (int introductions = 0; introductions < 12; ++introductions)
        ASSERT_EQ(loading->Receive().type, raw::k_Connect);
    EXPECT_THAT(master.Log(), Not(HasSubstr("Becoming the primary Master")));
    loading.reset();
    EXPECT_TRUE(master.WaitForLog("Becoming the primary Master"));
}

TEST_F(MasterStartup, FailsWithoutAUsablePrivateKeyAndLeavesNoFiles)
{
    RemoveSwitch("-MasterDatabase");
    FarmProgram& master = m_Farm.Master();
    const Path privateKey = master.OptionsDirectory() / k_PrivateKeyFile;
    const auto expectFailure = [&] {
        master.Start();
        EXPECT_NE(master.Result(), 0);
        EXPECT_THAT(master.Errors(), HasSubstr(k_PrivateKeyFile));
        EXPECT_THAT(Entries((master.Directory() / "machine" / "PlonixMaster").c_str()),
                    testing::IsEmpty());
    };

    Fill(privateKey.c_str(), "damaged");
    expectFailure();
    File::Delete(privateKey);
    expectFailure();
}

TEST_F(MasterStartup, TakesTheDatabaseFromTheOptionsUnlessTheSwitchNamesOne)
{
    const Path configured = m_Farm.Directory() / "configured";
    m_Farm.Master().SetOption("Setup", "MasterDatabase", configured);
    m_Farm.StartMaster();
    EXPECT_TRUE(File::Exists(m_Farm.Database() / (Submit().ToString() + ".job")));
    EXPECT_EQ(m_Farm.Master().Stop(), 0);

    RemoveSwitch("-MasterDatabase");
    m_Farm.StartMaster();
    EXPECT_TRUE(File::Exists(configured / (Submit().ToString() + ".job")));
}

TEST_F(MasterStartup, MigratesTheClassicDataDirectory)
{
    m_Farm.StartMaster();
    const UID job = Submit();
    EXPECT_EQ(m_Farm.Master().Stop(), 0);

    const Path machine = m_Farm.Master().Directory() / "machine" / "PlonixMaster";
    File::Move(m_Farm.Database(), machine / ".data");
    RemoveSwitch("-MasterDatabase");
    m_Farm.StartMaster();
    EXPECT_TRUE(m_Farm.Client().GetJob(job));
    EXPECT_TRUE(File::Exists(machine / "Data"));
}

TEST_F(MasterStartup, TheFarmRunsWhenNobodyReadsItsOutput)
{
    FarmProgram& worker = m_Farm.AddProgram("PlonixEngine");
    for (FarmProgram* program : {&m_Farm.Master(), &worker})
        program->SetLauncher({"sh", "-c", k_ClosePipeScript, "sh"});
    m_Farm.StartMaster();
    m_Farm.StartWorker(worker);
    EXPECT_EQ(m_Farm.Client().AwaitEnd(Submit()), JobStatus::Complete);
}

TEST_F(MasterStartup, KeepsJobsAcrossAStopAndACrash)
{
    FarmProgram& master = m_Farm.StartMaster();
    const UID renamed = Submit();
    m_Farm.Client().SetParameter(renamed, p_Name, "Renamed");
    m_Farm.Client().AwaitJob(renamed, [](const Job& job) { return job.Name() == "Renamed"; });
    EXPECT_EQ(master.Stop(), 0);

    m_Farm.StartMaster();
    const UID acknowledged = Submit();
    master.Kill();

    m_Farm.StartMaster();
    EXPECT_TRUE(m_Farm.Client().GetJob(acknowledged));
    m_Farm.Client().AwaitJob(renamed, [](const Job& job) { return job.Name() == "Renamed"; });
}

TEST_F(MasterStartup, DispatchesOnlyOnceItsEnginesAreBack)
{
    FarmProgram& master = m_Farm.StartMaster();
    const Engine record = SimulatedEngine::Describe("Busy");
    const UID job = m_Farm.SubmitScript("1", "exit 0");
    std::optional<SimulatedEngine> busy(std::in_place, m_Farm.Address(), record);
    const std::shared_ptr<Job> unit = busy->StartNext();
    EXPECT_EQ(master.Stop(), 0);
    busy.reset();

    m_Farm.StartMaster();
    const SimulatedEngine idle(m_Farm.Address(), SimulatedEngine::Describe("Idle"));
    EXPECT_THAT(master.Log(), Not(HasSubstr("ready to dispatch")));

    busy.emplace(m_Farm.Address(), record, list<std::shared_ptr<Job>>{unit});
    ASSERT_TRUE(master.WaitForLog("Master is now ready to dispatch work!"));
    busy->Finish(*unit);
    EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
}

TEST_F(MasterStartup, SharesItsLogsWithAClientThatAsks)
{
    m_Farm.StartMaster();
    const auto request = NotifyOnEventMsg::Create();
    request->AddID(MasterLogsMsg::TYPE());
    m_Farm.Client().Send(request);

    const auto answer = m_Farm.Client().Await<MasterLogsMsg>();
    EXPECT_TRUE(answer->m_Logs.at("History.log"));
    EXPECT_TRUE(answer->m_Logs.at("Dispatch.log"));
}

TEST_F(MasterStartup, AfterAFarmWideShutdownStopsWithItsLastClient)
{
    FarmProgram& master = m_Farm.StartMaster();
    std::optional<FarmClient> last(std::in_place, m_Farm.Address());
    m_Farm.Client().Send(ShutdownMsg::Create());
    last->Await<ShutdownMsg>();

    m_Farm.Client().Send(ClientDisconnectMsg::Create());
    EXPECT_FALSE(last->GetJob(UID(true)));
    last.reset();
    EXPECT_EQ(master.Result(), 0);
}

TEST_F(MasterStartup, AFarmThatIsStartedAgainAfterAShutdownFindsItsNewMaster)
{
    FarmProgram& master = m_Farm.StartMaster();
    FarmProgram& before = m_Farm.StartWorker();
    const FarmClient thatStays(m_Farm.Address());
    m_Farm.Client().Send(ShutdownMsg::Create());
    EXPECT_EQ(before.Result(), 0);
    ASSERT_TRUE(master.WaitForLog("asked for a system-wide shutdown"));

    FarmProgram& after = m_Farm.AddProgram("PlonixEngine");
    after.Start();
    EXPECT_EQ(master.Result(), 0);
    m_Farm.StartMaster();
    ASSERT_TRUE(master.WaitForLog("Engine connected: "));
    EXPECT_TRUE(m_Farm.Client().GetEngine(after.ID())->Online());
}

}
}
