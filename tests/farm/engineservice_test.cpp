#include <support/network.h>
#include <zelk/format.h>

#include "farm/fixture/localfarm.h"

namespace {

using namespace test;
using testing::StartsWith;

class EngineControlService : public testing::Test {
protected:
    void SetUp() override
    {
        // The name of the service's pipe is unique only within a network.
        static const bool s_Isolated = EnterPrivateNetwork();
        if (!s_Isolated)
            GTEST_SKIP() << "Needs the permission to create a network namespace";
        m_Farm.emplace();
    }

    void StartService()
    {
        m_Service = &m_Farm->AddProgram("Engine", {"-Service"});
        m_Service->Start();
        ASSERT_TRUE(ServiceLogs("Engine Service listening for client requests"));
    }

    bool ServiceLogs(const String& text, size_t times = 1) const
    {
        return WaitFor([&] {
            const std::string log = ContentsOf(m_Service->Directory() / "run1-Service/History.log");
            size_t count = 0;
            for (size_t at = 0; (at = log.find(text.c_str(), at)) != log.npos; ++at)
                ++count;
            return count >= times;
        });
    }

    /// Runs the console program without "-Master", and returns its output.
    std::string Console(const vector<String>& arguments)
    {
        FarmProgram& tool = m_Farm->AddProgram("Engine");
        tool.Arguments() = arguments;
        tool.SetOption("Communication", "Master", SFormat("127.0.0.1:%d", m_Farm->Address().port));
        tool.SetOption("Communication", "ClientInterface", "127.0.0.1");
        tool.Start();
        EXPECT_EQ(tool.Result(), 0);
        return tool.Output();
    }

    static void Request(const String& line)
    {
        EXPECT_TRUE(Application::SendRequest("EngineService", line));
    }

    /// Returns the engine's record once it has the note.
    Engine AwaitNote(const UID& id, const String& note)
    {
        EXPECT_TRUE(WaitFor([&] { return m_Farm->Client().GetEngine(id)->Note() == note; }));
        return *m_Farm->Client().GetEngine(id);
    }

    std::optional<LocalFarm> m_Farm;
    FarmProgram* m_Service = nullptr;
};

TEST_F(EngineControlService, TakesOverRequestsFromTheConsole)
{
    m_Farm->StartMaster();
    SimulatedEngine engine(m_Farm->Address(), SimulatedEngine::Describe("RENDER 01"));
    EXPECT_EQ(Console({"SetNote", "by console", "RENDER 01"}), "");
    AwaitNote(engine.ID(), "by console");

    StartService();
    ASSERT_TRUE(ServiceLogs("Messenger connected to Master"));
    Console({"DisableProduct", "Unknown", "RENDER 01"});
    EXPECT_THAT(Console({"SetNote", "by service", "RENDER 01"}),
                StartsWith(R"(Sent 'SetNote "by service" "RENDER 01")"));
    AwaitNote(engine.ID(), "by service");
    EXPECT_THAT(Console({"List"}), StartsWith("ID:"));
    EXPECT_THAT(Console({"ProductOption", "Generic", "Password", "sesame", "RENDER 01"}),
                StartsWith("Sent 'ProductOption Generic Password ********** "));
    EXPECT_TRUE(ServiceLogs("Client requested: ProductOption Generic Password ********** "));

    const UID job = m_Farm->SubmitScript("1", "");
    const UID unit = engine.StartNext()->ID();
    // The service learns of the unit at some time after the master.
    const auto requested = [&] {
        Request(R"(Disable true "RENDER 01")");
        return String(ContentsOf(m_Service->Directory() / "run1-Service/History.log"))
            .Contains("Stopping Work: " + unit.ToString());
    };
    m_Farm->Client().AwaitJob(job, [](const Job& now) { return now.IsStarted(); });
    EXPECT_TRUE(WaitFor(requested));
    EXPECT_THAT(engine.Await<StopWorkMsg>()->m_Reason.c_str(),
                StartsWith("Engine shell service on"));
}

TEST_F(EngineControlService, NoChangeUndoesAnEarlierOne)
{
    m_Farm->StartMaster();
    StartService();
    ASSERT_TRUE(ServiceLogs("Messenger connected to Master"));
    Request("Enable nobody");
    ASSERT_TRUE(ServiceLogs("command = 'Enable'"));
    SimulatedEngine engine(m_Farm->Address(), SimulatedEngine::Describe("a", /*cores=*/8));

    // Another client's change. The pattern matches once the service has heard of it.
    const auto change = EngineMsg::Create(*m_Farm->Client().GetEngine(engine.ID()));
    change->SetPriority(77);
    change->SetNote("changed");
    m_Farm->Client().Send(change);
    ASSERT_TRUE(WaitFor([&] {
        Request("Disable -regex changed");
        return m_Farm->Client().GetEngine(engine.ID())->Has(p_Enabled);
    }));

    for (const char* line :
         {"SetProcs 3 a", "Bad", " ", "List", "SleepOnIdle 5 a", "SetNote last a"})
        Request(line);
    const Engine result = AwaitNote(engine.ID(), "last");
    EXPECT_EQ(result.Get(p_Enabled), "no");
    EXPECT_EQ(result.Priority(), 77);
    EXPECT_EQ(result.UseCores(), 3u);
    EXPECT_EQ(result.GetIdleSleepTime(), 5u);
}

TEST_F(EngineControlService, DropsRequestsWithoutAMasterAndReconnects)
{
    StartService();
    Request("Shutdown a");
    EXPECT_TRUE(ServiceLogs("Ignoring request because the Engine Service is not connected"));

    for (size_t connections = 1; connections <= 2; ++connections) {
        m_Farm->StartMaster();
        ASSERT_TRUE(ServiceLogs("Messenger connected to Master", connections));
        {
            SimulatedEngine engine(m_Farm->Address(), SimulatedEngine::Describe("a"));
            EXPECT_TRUE(WaitFor([&] {
                Request("SetNote seen a");
                return m_Farm->Client().GetEngine(engine.ID())->Note() == "seen";
            }));
        }
        EXPECT_EQ(m_Farm->Master().Stop(), 0);
    }
}

}
