#include <plonix/enginemessages.h>
#include <plonix/machinemessages.h>
#include <plonix/plonixapp.h>

#include "diskspacecheck.h"
#include "enginehandlers.h"
#include "testworker.h"

namespace {

using namespace test;
using namespace testing;

class EngineSettings : public WorkerFixture {
protected:
    EngineSettings() { PlonixApp::GetOptions().ClearAll(); }

    /// Plays the master, which returns the engine's record with its settings.
    void Receive(const std::function<void(Engine&)>& change)
    {
        const auto message = EngineMsg::Create(m_Engine.Get());
        change(*message);
        message->CallHandlers();
    }

    void SendOptions(const UID& engine, const OptionMap& options) const
    {
        const auto message = EngineOptionsMsg::Create();
        message->AddEngine(engine);
        message->m_ProductID = m_Job->Type();
        message->m_Options = options;
        message->CallHandlers();
    }

    static void RequireFreeSpace(int megabytes)
    {
        PlonixApp::GetOptions().SetValue("Setup", "MinimumDiskSpace", megabytes);
    }

    EngineHandlers m_EngineHandlers{m_Engine, nullptr};
    const DiskSpaceCheck::Clock::time_point m_Now = DiskSpaceCheck::Clock::now();
};

TEST_F(EngineSettings, AreTakenOnlyFromThisEnginesRecord)
{
    Receive([](Engine& engine) { engine.SetPriority(7); });
    Receive([](Engine& engine) {
        engine.SetID(UID(true));
        engine.SetPriority(8);
    });
    EXPECT_EQ(m_Engine.Get().Priority(), 7);
    EXPECT_EQ(m_Master.Count(), 0u);
}

TEST_F(EngineSettings, WithTheWrongHardwareAreSentBackCorrected)
{
    Receive([](Engine& engine) {
        engine.SetMaxCores(9999);
        engine.SetPriority(7);
    });

    const auto corrected = m_Master.Take<EngineMsg>();
    EXPECT_EQ(corrected->MaxCores(), Platform::GetCPUCount());
    EXPECT_EQ(corrected->Priority(), 7);
    EXPECT_NE(m_Engine.Get().Priority(), 7);
}

TEST_F(EngineSettings, ProductOptionsAreReplacedAndPasswordsNotLogged)
{
    SendOptions(m_Engine.ID(), {{"Scene", "default"}, {"Password", "hunter2"}});
    SendOptions(UID(true), {{"Scene", "another engine"}});
    EXPECT_EQ(m_Job->GetOption("Scene"), "default");
    EXPECT_THAT(Logged(), AllOf(HasSubstr("Password = ***"), Not(HasSubstr("hunter2"))));

    SendOptions(m_Engine.ID(), {});
    EXPECT_EQ(m_Job->GetOption("Scene"), "");
}

TEST_F(EngineSettings, ProductOptionsThatTheMasterNoLongerListsAreForgotten)
{
    const String section = m_Job->Type().ToString();
    PlonixApp::GetOptions().SetValue(section, "Scene", String("own file"));
    const auto endList = [] { EngineOptionsMsg::Create()->CallHandlers(); };

    SendOptions(m_Engine.ID(), {{"Scene", "master"}, {"Password", "hunter2"}});
    endList();
    EXPECT_EQ(m_Job->GetOption("Scene"), "master");
    Receive([](Engine& engine) { engine.SetPriority(7); });
    EXPECT_EQ(m_Job->GetOption("Scene"), "master") << "no list follows a change of the settings";
    endList();
    EXPECT_EQ(m_Job->GetOption("Scene"), "own file");
    EXPECT_EQ(m_Job->GetOption("Password"), "");
}

TEST_F(EngineSettings, ThatBecomeTheDefaultAreDropped)
{
    Receive([](Engine& engine) { engine.SetEventCommand("WorkStartedEvt", "notify"); });
    SendOptions(m_Engine.ID(), {{"Scene", "old"}});
    const auto options = DefaultEngineOptionsMsg::Create();
    options->m_ProductID = m_Job->Type();
    options->m_Options = {{"Scene", "old"}};
    options->CallHandlers();
    EXPECT_EQ(PlonixApp::GetOptions().GetValue(m_Job->Type().ToString(), "Scene", String()), "");

    for (const char* command : {"notify", ""}) {
        const auto defaults = DefaultEngineMsg::Create();
        defaults->SetEventCommand("WorkStartedEvt", command);
        defaults->CallHandlers();
    }
    EXPECT_EQ(m_Engine.Get().GetEventCommand("WorkStartedEvt"), "");
    PlonixObject::Erase(k_DefaultEngineID);
}

TEST_F(EngineSettings, ACommandRunsOnlyOnTheNamedEngines)
{
    const auto execute = [](const UID& engine, const String& command) {
        const auto message = ExecuteCommandMsg::Create();
        message->m_IDs = {engine};
        message->m_Command = command;
        message->CallHandlers();
    };
    execute(UID(true), Shell("echo wrong >>log"));
    execute(m_Engine.ID(), "/no/such/program");
    execute(m_Engine.ID(), Shell("echo right >>log"));
    EXPECT_TRUE(Eventually([this] { return Written("log") == "right\n"; }));
}

TEST_F(EngineSettings, AFullDiskDisablesTheEngine)
{
    Receive([](Engine& engine) { engine.SetEnabled(true); });
    DiskSpaceCheck check(m_Engine, {m_Directory / "unreadable", m_Directory});
    RequireFreeSpace(INT_MAX);
    check.Poll(m_Now);
    check.Poll(m_Now + 14s);
    EXPECT_TRUE(m_Engine.Get().Enabled()) << "only the unreadable directory was due";

    check.Poll(m_Now + 15s);
    const auto report = m_Master.Take<EngineMsg>();
    EXPECT_FALSE(report->Enabled());
    EXPECT_EQ(report->Note(), "Disk full: " + m_Directory);

    check.Poll(m_Now + 1h);
    check.Poll(m_Now + 2h);
    EXPECT_EQ(m_Master.Count(), 0u);
}

TEST_F(EngineSettings, AFullDiskAtStartupDoesNotEraseTheMastersSettings)
{
    CommonEngine defaults;
    defaults.SetEnabled(true);
    CommonEngine::ApplyDefault(defaults);
    DiskSpaceCheck check(m_Engine, {m_Directory, m_Directory});
    RequireFreeSpace(INT_MAX);
    check.Poll(m_Now);
    EXPECT_EQ(m_Master.Count(), 0u);

    Receive([](Engine& engine) { engine.SetPriority(7); });
    check.Poll(m_Now);
    const auto report = m_Master.Take<EngineMsg>();
    EXPECT_FALSE(report->Enabled());
    EXPECT_EQ(report->Priority(), 7);
    PlonixObject::Erase(k_DefaultEngineID);
}

}
