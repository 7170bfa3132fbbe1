#include <thread>

#include <plonix/appevents.h>
#include <plonix/frame.h>
#include <plonix/jobmessages.h>
#include <plonix/locatemaster.h>
#include <plonix/messenger.h>
#include <plonix/poolmessages.h>
#include <plonix/productmessages.h>
#include <plonix/rendernames.h>
#include <plonix/settingmessages.h>
#include <zelk/format.h>
#include <zelk/guarded.h>
#include <zelk/threadpool.h>

#include "messenger/client/mastersearch.h"
#include "messenger/transport/pathtranslator.h"
#include "messenger/transport/zmqsocket.h"
#include "messengerfixture.h"
#include "support/mutate.h"
#include "support/network.h"
#include "testjobs.h"

using namespace test;
using raw::Eventually;
using testing::ElementsAre;

namespace {

class ClientMessengerTest : public MessengerFixture {
protected:
    ClientMessengerTest()
    {
        WriteKey(k_PublicKeyFile, m_Keys.publicKey);
        Record<MessengerStartedEvt>("started");
        Record<MessengerConnectedEvt>("connected");
        Record<MessengerDisconnectedEvt>("disconnected");
        Record<MessengerStoppedEvt>("stopped");
        MessengerDisconnectedEvt::AddHandler(
            &m_Receiver, [](Event&) { EXPECT_FALSE(Messenger::IsConnected()); });
    }

    ~ClientMessengerTest() override
    {
        Stop();
        m_Receiver.DisconnectAll();
        Messenger::SetImmediateMode(false);
        Messenger::PurgeMessageQueues();
    }

    template <class Evt>
    void Record(const char* name)
    {
        Evt::AddHandler(&m_Receiver, [this, name](Evt&) { m_Events.Lock()->push_back(name); });
    }

    [[nodiscard]] bool Saw(const std::string& event, int times = 1) const
    {
        return Eventually([&] { return std::ranges::count(m_Events.Copy(), event) >= times; });
    }

    void Start() const
    {
        SetCurrentSettings(m_Settings);
        Messenger::Start();
    }

    static void Stop() { Messenger::Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/false); }

    /// Returns once the program has the MasterInfoMsg.
    raw::Received Accept()
    {
        const raw::Received request = m_Master->Accept();
        EXPECT_EQ(Next()->Type(), MasterInfoMsg::TYPE());
        return request;
    }

    raw::Received Connect()
    {
        Start();
        return Accept();
    }

    void RestartMaster()
    {
        m_Master.reset();
        m_Master.emplace(m_Port, m_Keys);
    }

    /// Runs a test of the search by broadcast.
    void InPrivateNetwork(const std::function<void()>& test)
    {
        SetOption("LocateMasterTimeout", "600");
        m_Settings.commandLine.masters.clear();
        std::jthread([&] {
            if (!EnterPrivateNetwork())
                GTEST_SKIP() << "needs permission to create a network namespace";
            // ZeroMQ's threads must start inside the new network, and end with it.
            ReleaseZmqContext();
            RestartMaster();
            test();
            Stop();
            ReleaseZmqContext();
        });
    }

    static std::shared_ptr<Message> Next()
    {
        std::shared_ptr<Message> message;
        if (!Eventually([&] { return Messenger::Get(message); }))
            throw std::runtime_error("The program received nothing");
        return message;
    }

    static std::string TextOf(const std::shared_ptr<Message>& message)
    {
        const auto text = std::dynamic_pointer_cast<RequestFailedMsg>(message);
        return text ? text->m_Reason.c_str() : message->TypeName();
    }

    /// Lets the master send one of the library's messages.
    void Relay(const std::shared_ptr<Message>& message)
    {
        std::string frame(FrameSize(*message), '\0');
        WriteFrame(*message, frame.data());
        m_Master->Send(frame.replace(12, 16, raw::k_NullId));
    }

    std::optional<raw::Master> m_Master{std::in_place, m_Port, m_Keys};
    Guarded<std::vector<std::string>> m_Events;
    Receiver m_Receiver;
};

constexpr ParameterRow k_InnerPathRows[] = {{.name = "Cache", .type = Parameter::Dir},
                                            {.name = "Label"}};
constexpr ParameterRow k_PathRows[] = {
    {.name = "Scene", .type = Parameter::File, .flags = Parameter::JobParameter},
    {.name = "Textures", .type = Parameter::FileList, .flags = Parameter::JobParameter},
    {.name = p_ImageFormat, .type = Parameter::FileList, .flags = Parameter::JobParameter},
    {.name = "Caption", .flags = Parameter::JobParameter},
    {.name = "RenderCommands", .type = Parameter::File, .flags = Parameter::JobParameter},
    {.name = "Group",
     .type = Parameter::Parameters,
     .flags = Parameter::JobParameter,
     .subParameters = k_InnerPathRows},
};

}

TEST_F(ClientMessengerTest, IntroducesItselfAndSaysGoodbye)
{
    SetOption("ShutdownTimeout", "600");
    Messenger::SetClientInfo(UID("41414141-4141-4141-4141-414141414141"), k_MinimalClient);
    EXPECT_EQ(Messenger::MasterMachineName(), "");

    const raw::Received request = Connect();
    EXPECT_EQ(request.sender, std::string(16, 'A'));
    EXPECT_EQ(request.body.substr(0, 20), std::string(16, 'A') + raw::Bytes<int32_t>(3));
    EXPECT_TRUE(Messenger::IsConnected());
    EXPECT_EQ(Messenger::MasterMachineName(), "raw master");
    EXPECT_EQ(Messenger::MasterMessage(), "Welcome");
    EXPECT_EQ(Messenger::MasterAdministrate(), 7u);

    Stop();
    const raw::Received goodbye = m_Master->ReceiveSkippingKeepAlives();
    EXPECT_EQ(goodbye.type, raw::k_Disconnect);
    EXPECT_EQ(goodbye.body, std::string(1, '\0'));
    EXPECT_THAT(m_Events.Copy(), ElementsAre("started", "connected", "disconnected", "stopped"));
    EXPECT_FALSE(Messenger::IsRunning());
    EXPECT_FALSE(Messenger::ConnectedTime());
    EXPECT_EQ(Messenger::MasterID(), UID::Null);
}

TEST_F(ClientMessengerTest, TellsTheMasterThatItGoesToSleep)
{
    SetOption("ShutdownTimeout", "600");
    Connect();
    Messenger::Stop(/*sleeping=*/true, /*wait=*/false, /*restart=*/false);
    EXPECT_EQ(m_Master->ReceiveSkippingKeepAlives().body, "\1");
}

TEST_F(ClientMessengerTest, HoldsMessagesUntilTheMasterAnswersAndSendsTheFirstOneFirst)
{
    MessengerConnectedEvt::AddHandler(&m_Receiver, [](MessengerConnectedEvt&) {
        Messenger::Send(Text("from the handler"));
        Messenger::SendFirst(Text("first"));
    });
    const auto early = Text("early");
    Messenger::Send(early);
    EXPECT_FALSE(Messenger::WaitForSent(early->MessageID(), -1)) << "no wait while stopped";

    Start();
    m_Master->AwaitClient();
    EXPECT_FALSE(Messenger::WaitForSent(early->MessageID(), 0.05f));
    m_Master->Welcome();

    WaitForMessages waiter;
    waiter.Add(early);
    EXPECT_TRUE(waiter.Wait(-1));
    for (const char* expected : {"first", "early", "from the handler"})
        EXPECT_EQ(m_Master->ReceiveText(), expected);
}

TEST_F(ClientMessengerTest, ImmediateModeLetsOnlyItsFirstThreadPassAndOnlyAfterTheHandlers)
{
    MessengerConnectedEvt::AddHandler(&m_Receiver, [](MessengerConnectedEvt&) {
        Messenger::SetImmediateMode(true);
        Messenger::Send(Text("held 2"));
        Messenger::SendFirst(Text("first"));
    });
    Messenger::SetImmediateMode(true);
    Messenger::Send(Text("held 1"));
    Connect();

    Messenger::Send(Text("immediate"));
    EXPECT_EQ(m_Master->ReceiveText(), "first");
    EXPECT_EQ(m_Master->ReceiveText(), "immediate");
    Messenger::SetImmediateMode(false);
    EXPECT_EQ(m_Master->ReceiveText(), "held 1");
    EXPECT_EQ(m_Master->ReceiveText(), "held 2");
}

TEST_F(ClientMessengerTest, BurstBeyondAllBuffersArrivesWholeAlthoughTheProgramStopsAtOnce)
{
    constexpr int k_Count = 12'000;
    SetOption("ShutdownTimeout", "600");
    Connect();

    std::shared_ptr<Message> last;
    for (int i = 0; i < k_Count; ++i)
        Messenger::Send(last = Text(Padded(i)));
    ASSERT_FALSE(Messenger::WaitForSent(last->MessageID(), 0)) << "the burst is too small";
    Messenger::Stop(/*sleeping=*/false, /*wait=*/false, /*restart=*/false);

    for (int i = 0; i < k_Count; ++i)
        ASSERT_EQ(m_Master->ReceiveText(), Padded(i));
    EXPECT_EQ(m_Master->ReceiveSkippingKeepAlives().type, raw::k_Disconnect);
}

TEST_F(ClientMessengerTest, UnsentMessagesSurviveAStopButTheGoodbyeDoesNot)
{
    constexpr int k_Count = 12'000;
    SetOption("ShutdownTimeout", "0.05");
    Connect();
    for (int i = 0; i < k_Count; ++i)
        Messenger::Send(Text(Padded(i)));
    Stop();

    RestartMaster();
    Connect();
    Messenger::Send(Text("new"));
    const int first = std::stoi(m_Master->ReceiveText());
    for (int i = first + 1; i < k_Count; ++i)
        ASSERT_EQ(m_Master->ReceiveText(), Padded(i));
    EXPECT_EQ(m_Master->ReceiveText(), "new");
}

TEST_F(ClientMessengerTest, ConcurrentSendersKeepTheirOwnOrder)
{
    constexpr int k_Threads = 4;
    constexpr int k_Count = 1000;
    Connect();

    std::vector<std::jthread> senders;
    for (int thread = 0; thread < k_Threads; ++thread)
        senders.emplace_back([thread] {
            for (int i = 0; i < k_Count; ++i)
                Messenger::Send(Text(std::to_string(thread * k_Count + i)));
        });

    int next[k_Threads] = {};
    for (int i = 0; i < k_Threads * k_Count; ++i) {
        const int number = std::stoi(m_Master->ReceiveText());
        ASSERT_EQ(number % k_Count, next[number / k_Count]++);
    }
}

TEST_F(ClientMessengerTest, LongAnswerWaitsForAProgramThatIsBusy)
{
    constexpr int k_Count = 20'000;
    Connect();
    for (int i = 0; i < k_Count; ++i)
        m_Master->Tell(raw::k_Text, raw::Str(std::to_string(i)));
    for (int i = 0; i < k_Count; ++i)
        ASSERT_EQ(TextOf(Next()), std::to_string(i));
}

TEST_F(ClientMessengerTest, SendThrowsForAMessageThatCannotBePacked)
{
    EXPECT_THROW(Messenger::Send(Text(std::string(2 << 20, 'x'))), Exception);
}

TEST_F(ClientMessengerTest, SendThrowsForAMessageThatNoPeerWouldAccept)
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "a sanitizer's realloc copies the whole buffer each time it grows";
#endif
    const auto pools = CreateMessage<PoolMsg>();
    for (int i = 0; i < 256; ++i)
        pools->m_Pools[UID(/*generate=*/true)] = String('x', 1 << 20);
    EXPECT_THROW(Messenger::Send(pools), Exception);
    EXPECT_TRUE(Messenger::WaitForSent(pools->MessageID(), 0)) << "it must not be queued";
}

TEST_F(ClientMessengerTest, ReconnectsToARestartedMasterOnItsOldPort)
{
    const raw::Received before = Connect();
    RestartMaster();
    ASSERT_TRUE(Saw("disconnected"));
    Messenger::Send(Text("while away"));

    EXPECT_EQ(raw::Master::ListenAddress(Accept()), raw::Master::ListenAddress(before));
    EXPECT_EQ(m_Master->ReceiveText(), "while away");
}

TEST_F(ClientMessengerTest, TakesAnotherPortIfItsOldOneIsTaken)
{
    const std::string address = raw::Master::ListenAddress(Connect());
    Stop();
    RestartMaster();

    const raw::Master squatter(std::stoi(address.substr(address.rfind(':') + 1)), m_Keys);
    EXPECT_NE(raw::Master::ListenAddress(Connect()), address);
}

TEST_F(ClientMessengerTest, ReportsAnInterfaceThatItCannotUse)
{
    Record<ConnectionProblemEvt>("problem");
    int problems = 0;
    for (const char* const interface : {"192.0.2.1", "not..an..interface"}) {
        m_Settings.commandLine.clientInterface = interface;
        Start();
        EXPECT_TRUE(Saw("problem", ++problems)) << interface;
        Stop();
    }
    m_Settings.commandLine.clientInterface = "127.0.0.1";
    Connect();
}

TEST_F(ClientMessengerTest, ReportsOnceThatItsFixedPortIsTakenAndConnectsWhenItIsFree)
{
    Record<ConnectionProblemEvt>("problem");
    m_Settings.commandLine.clientPort = FreePort();
    std::optional<raw::Master> squatter(std::in_place, m_Settings.commandLine.clientPort, m_Keys);
    Start();
    ASSERT_TRUE(Saw("started", 3));
    EXPECT_EQ(std::ranges::count(m_Events.Copy(), "problem"), 1);

    squatter.reset();
    Accept();
}

TEST_F(ClientMessengerTest, ReportsOnceThatTheMasterCannotConnectBack)
{
    Record<ConnectionProblemEvt>("problem");
    SetOption("ClientConnectTimeout", "0.5");
    Start();
    ASSERT_TRUE(Saw("problem"));
    ASSERT_TRUE(Saw("started", std::ranges::count(m_Events.Copy(), "started") + 3));
    EXPECT_EQ(std::ranges::count(m_Events.Copy(), "problem"), 1);

    Stop();
    RestartMaster();
    SetOption("ClientConnectTimeout", "600");
    Connect();
}

TEST_F(ClientMessengerTest, DoesNotBlameTheNetworkForAMasterThatIsStillLoading)
{
    Record<ConnectionProblemEvt>("problem");
    SetOption("ClientConnectTimeout", "1");
    Start();
    m_Master->AwaitClient();
    ASSERT_TRUE(Saw("started", 4));
    EXPECT_EQ(std::ranges::count(m_Events.Copy(), "problem"), 0);
}

TEST_F(ClientMessengerTest, StaysStoppedAfterAShutdownOfTheFarm)
{
    Connect();
    m_Master->Tell(raw::k_Shutdown);
    EXPECT_EQ(Next()->Type(), ShutdownMsg::TYPE());
    m_Master.reset();

    ASSERT_TRUE(Saw("stopped"));
    EXPECT_FALSE(Messenger::IsRunning());
}

TEST_F(ClientMessengerTest, SaysGoodbyeWhenTheFarmIsShutDown)
{
    Connect();
    m_Master->Tell(raw::k_Shutdown);
    EXPECT_EQ(Next()->Type(), ShutdownMsg::TYPE());
    Stop();
    EXPECT_EQ(m_Master->ReceiveSkippingKeepAlives().type, raw::k_Disconnect);
}

TEST_F(ClientMessengerTest, SendsKeepAlives)
{
    m_Settings.keepAlive = 10ms;
    Connect();
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(m_Master->Receive().type, raw::k_KeepAlive);
        m_Master->Tell(raw::k_KeepAlive);
    }
}

TEST_F(ClientMessengerTest, GivesUpOnASilentMaster)
{
    m_Settings.keepAlive = 10ms;
    m_Settings.lostClient = 100ms;
    Connect();

    ASSERT_TRUE(Saw("started", 2));
    EXPECT_GE(TimesLogged("Restarting messenger because last contact was "), 1u);
}

TEST_F(ClientMessengerTest, ConnectsAgainIfTheMasterHasGivenItUpButNotAllTheTime)
{
    m_Settings.keepAlive = 20ms;
    m_Settings.lostClient = 1h;
    Connect();
    m_Master->HangUp();
    ASSERT_TRUE(Saw("disconnected"));
    Accept();

    m_Master->HangUp();
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(m_Master->Receive().type, raw::k_KeepAlive);
}

TEST_F(ClientMessengerTest, MirrorNoticesABrokenLinkAndDoesNotRestartItself)
{
    const FakeProgram mirror(FakeProgram::k_Mirror);
    WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
    WriteKey(k_PublicKeyFile, "not used by a master");
    TimePoint lastContact;
    MessengerDisconnectedEvt::AddHandler(
        &m_Receiver, [&](MessengerDisconnectedEvt& event) { lastContact = event.lastContact; });
    const TimePoint started = SteadyClock::now();
    Connect();

    m_Master.reset();
    ASSERT_TRUE(Saw("stopped"));
    EXPECT_GT(lastContact, started);
    EXPECT_FALSE(Messenger::IsRunning());
    Stop();
}

TEST_F(ClientMessengerTest, SearchingMasterGetsPastItsOwnAddressInTime)
{
    const FakeProgram master(FakeProgram::k_Master);
    WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
    SetOption("BecomeMasterTimeout", "6");
    m_Settings.commandLine.masters = {"127.0.0.1:" + std::to_string(FreePort()), "127.0.0.1"};

    EXPECT_EQ(Connect().sender, raw::k_NullId);
    Stop();
}

TEST_F(ClientMessengerTest, SearchingMasterFindsTheOneForWhichItHasResigned)
{
    const FakeProgram master(FakeProgram::k_Master);
    WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
    m_Settings.commandLine.masters = {"127.0.0.1:" + std::to_string(FreePort())};
    AskInNextSearch(IPPeer("127.0.0.1", m_Port));
    Connect();
    Stop();
}

TEST_F(ClientMessengerTest, SearchingMasterKeepsAskingTheOneThatItHasJoined)
{
    const FakeProgram master(FakeProgram::k_Master);
    WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
    Connect();
    Stop();

    m_Master.reset();
    m_Settings.commandLine.masters = {"127.0.0.1:" + std::to_string(FreePort())};
    const size_t searches = TimesLogged("Searching for Master on port");
    Start();
    ASSERT_TRUE(Eventually([&] { return TimesLogged("Searching for Master on port") > searches; }));
    Stop();
    m_Master.emplace(m_Port, m_Keys);
    Connect();
    Stop();
}

TEST_F(ClientMessengerTest, SearchingMasterPrefersAnyOtherAddressToTheOneThatItHasJoined)
{
    const String other = SFormat("127.0.0.1:%d", FreePort());
    const KeyPair keys = GenerateKeyPair();
    MasterSearch search(
        {other}, /*fallbacks=*/{SFormat("127.0.0.1:%d", m_Port)}, /*port=*/0, 1s,
        [&](const String& endpoint) {
            return std::make_unique<SendSocket>(endpoint, keys, m_Keys.publicKey,
                                                ZMQ_EVENT_HANDSHAKE_SUCCEEDED);
        },
        /*onHandshakeFailed=*/[](const String&) {});

    const TimePoint now = SteadyClock::now();
    const auto hasAccepted = [&] {
        EXPECT_FALSE(search.Poll(now));
        return search.HasFallback();
    };
    ASSERT_TRUE(Eventually(hasAccepted));

    const raw::Master master(MasterAddress(other, 0).port.Int(), m_Keys);
    std::unique_ptr<SendSocket> found;
    ASSERT_TRUE(Eventually([&] { return (found = search.Poll(now)) != nullptr; }));
    EXPECT_EQ(found->Endpoint(), "tcp://" + other);
}

TEST_F(ClientMessengerTest, SearchingMasterWaitsForOneThatIsStillLoading)
{
    const FakeProgram master(FakeProgram::k_Master);
    WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
    SetOption("ClientConnectTimeout", "0.1");
    EXPECT_FALSE(Messenger::HasReachedMaster());
    Start();

    for (int introductions = 0; introductions < 3; ++introductions)
        EXPECT_EQ(m_Master->Receive().type, raw::k_Connect);
    EXPECT_TRUE(Messenger::HasReachedMaster());
    EXPECT_FALSE(Messenger::IsConnected());
    Accept();
    Stop();
    EXPECT_FALSE(Messenger::HasReachedMaster());
}

TEST_F(ClientMessengerTest, SearchingMasterAsksAgainAtOnceAndAtAllAddresses)
{
    InPrivateNetwork([&] {
        const FakeProgram master(FakeProgram::k_Master);
        WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
        SetOption("BecomeMasterTimeout", "600");
        // The kernel accepts a connection to the first address, but nobody ever answers there.
        const int port = FreePort();
        TCPSocketServer silent(port);
        silent.BeginUsing();
        m_Settings.commandLine.masters = {SFormat("127.0.0.1:%d", port), "*"};
        UDPSocketListener locator(m_Port);
        locator.BeginUsing();
        Start();

        String request;
        for (int questions = 0; questions < 4; ++questions)
            ASSERT_TRUE(locator.Listen(request, 60s));
        locator.Reply(MasterAvailableMsg{"unknown.invalid", "master", {}, {}, {}}.Pack());
        Accept();
        Stop();
    });
}

TEST_F(ClientMessengerTest, SkipsAnAddressThatRefusesTheConnectionAtOnce)
{
    m_Settings.commandLine.masters = {"127.0.0.1:" + std::to_string(FreePort()), "127.0.0.1"};
    Connect(); // the timeout is much longer than the test waits
}

TEST_F(ClientMessengerTest, TriesTheNextAddressAfterABadOneAndASilentOne)
{
    SetOption("ClientConnectTimeout", "1");
    m_Settings.commandLine.masters = {"bogus://x", "127.0.0.1:" + std::to_string(FreePort()),
                                      "\"tcp://localhost:" + std::to_string(m_Port) + "\""};
    Start();
    EXPECT_EQ(m_Master->Receive().type, raw::k_Connect);
}

TEST_F(ClientMessengerTest, FindsTheMasterByBroadcastWithoutADefaultRoute)
{
    InPrivateNetwork([&] {
        UDPSocketListener locator(m_Port);
        locator.BeginUsing();
        Start();

        String request;
        ASSERT_TRUE(locator.Listen(request, 60s));
        EXPECT_TRUE(request.StartsWith("Master:401b00f0/"));
        locator.Reply(MasterAvailableMsg{"unknown.invalid", "master", {}, {}, {}}.Pack());
        Accept();
    });
}

TEST_F(ClientMessengerTest, StopEndsASearch)
{
    InPrivateNetwork([&] {
        UDPSocketListener locator(m_Port);
        locator.BeginUsing();
        String request;
        Start();
        ASSERT_TRUE(locator.Listen(request, 60s));
        Messenger::Restart();
        ASSERT_TRUE(locator.Listen(request, 60s));
    });
}

TEST_F(ClientMessengerTest, ConnectsToTheAnsweringMasterThatHasTheFarmsKeys)
{
    InPrivateNetwork([&] {
        const raw::Master otherFarm(m_Port, raw::Keys(), "127.0.0.2");
        OtherMachine other("127.0.0.2");
        UDPSocketListener locator(m_Port);
        locator.BeginUsing();
        Start();

        String request;
        ASSERT_TRUE(locator.Listen(request, 60s));
        const String answer = MasterAvailableMsg{"unknown.invalid", "master", {}, {}, {}}.Pack();
        for (const String& first : {answer, String("junk"), String("SHUTDOWN")})
            other.SendTo(locator.Peer(), first);
        locator.Reply(answer);
        Accept();
        EXPECT_EQ(TimesLogged("Check that this file is a copy of the Master's"), 0u);
    });
}

TEST_F(ClientMessengerTest, WaitsForAMasterThatHasAnsweredButIsSlowToAccept)
{
    InPrivateNetwork([&] {
        SetOption("LocateMasterTimeout", "0.1");
        SetOption("ClientConnectTimeout", "600");
        m_Master.reset();
        UDPSocketListener locator(m_Port);
        locator.BeginUsing();
        Start();

        String request;
        EXPECT_TRUE(Eventually([&] {
            if (locator.Listen(request, 20ms))
                locator.Reply(MasterAvailableMsg{"unknown.invalid", "master", {}, {}, {}}.Pack());
            return TimesLogged("Received reply from Master") > 0;
        }));
        const size_t failures = TimesLogged("failed to connect to any Master");
        ASSERT_TRUE(locator.Listen(request, 60s)); // it asks again meanwhile
        ASSERT_EQ(TimesLogged("failed to connect to any Master"), failures);
        m_Master.emplace(m_Port, m_Keys);
        Accept();
    });
}

TEST_F(ClientMessengerTest, ReportsThatTheOnlyMasterHasOtherKeys)
{
    InPrivateNetwork([&] {
        SetOption("LocateMasterTimeout", "1");
        WriteKey(k_PublicKeyFile, raw::Keys().publicKey);
        UDPSocketListener locator(m_Port);
        locator.BeginUsing();
        Start();
        EXPECT_TRUE(Eventually([&] {
            String request;
            if (locator.Listen(request, 20ms))
                locator.Reply(MasterAvailableMsg{"unknown.invalid", "master", {}, {}, {}}.Pack());
            return TimesLogged("Check that this file is a copy of the Master's") > 0;
        }));
    });
}

TEST_F(ClientMessengerTest, SearchingMasterIgnoresTheRefusalOfAnotherFarm)
{
    InPrivateNetwork([&] {
        const FakeProgram master(FakeProgram::k_Master);
        WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
        const raw::Master otherFarm(m_Port, raw::Keys(), "127.0.0.2");
        OtherMachine other("127.0.0.2");
        UDPSocketListener locator(m_Port);
        locator.BeginUsing();
        Start();

        String request;
        ASSERT_TRUE(locator.Listen(request, 60s));
        other.SendTo(locator.Peer(), "SHUTDOWN");
        locator.Reply(MasterAvailableMsg{"unknown.invalid", "master", {}, {}, {}}.Pack());
        Accept();
        EXPECT_EQ(TimesLogged("does not admit this machine"), 0u);
        Stop();
    });
}

TEST_F(ClientMessengerTest, SearchingMasterIsRefusedAlthoughItKnowsTheMastersName)
{
    InPrivateNetwork([&] {
        const FakeProgram master(FakeProgram::k_Master);
        WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
        m_Settings.commandLine.masters = {"localhost", "*"};
        m_Master.reset();
        UDPSocketListener locator(m_Port);
        locator.BeginUsing();
        Start();

        String request;
        ASSERT_TRUE(locator.Listen(request, 60s));
        locator.Reply("SHUTDOWN");
        m_Master.emplace(m_Port, m_Keys);
        EXPECT_TRUE(Eventually([] { return TimesLogged("does not admit this machine") > 0; }));
        EXPECT_FALSE(Messenger::HasReachedMaster());
        Stop();
    });
}

TEST_F(ClientMessengerTest, StopEndsAnAttemptAndCancelsAnEarlierRestart)
{
    SetOption("ShutdownTimeout", "600");
    m_Master.reset();
    Start();
    ASSERT_TRUE(Saw("started"));
    Messenger::Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/true);
    ASSERT_TRUE(Saw("started", 2));

    Messenger::Stop(/*sleeping=*/false, /*wait=*/false, /*restart=*/true);
    Stop();
    EXPECT_FALSE(Messenger::IsRunning());
    EXPECT_EQ(m_Events.Copy().back(), "stopped");
}

TEST_F(ClientMessengerTest, ReportsAMissingKeyOnceAndConnectsWhenItAppears)
{
    std::filesystem::remove(m_Directory + "/" + k_PublicKeyFile);
    const auto started = std::chrono::steady_clock::now();
    Start();
    ASSERT_TRUE(Saw("started", 3));
    EXPECT_GE(std::chrono::steady_clock::now() - started, 2s) << "restarts must not spin";
    EXPECT_EQ(TimesLogged("Cannot connect without the Master's key"), 1u);

    WriteKey(k_PublicKeyFile, m_Keys.publicKey);
    Accept();
    EXPECT_EQ(TimesLogged(m_Keys.publicKey), 0u);
}

TEST_F(ClientMessengerTest, DropsMalformedAndForeignFrames)
{
    Connect();
    m_Master->Send("");
    m_Master->Tell(std::string(16, '?'));
    m_Master->Tell(raw::k_MasterInfo, "short");
    m_Master->Send(raw::Frame(std::string(16, 'A'), raw::k_Text, raw::Str("foreign")));
    m_Master->Tell(raw::k_KeepAlive);
    m_Master->Tell(raw::k_Text, raw::Str("good"));

    EXPECT_EQ(TextOf(Next()), "good");
    EXPECT_EQ(TimesLogged("bytes without creating a message"), 3u);
    EXPECT_EQ(TimesLogged("Client {41414141-4141-4141-4141-414141414141} sent a message directly"),
              1u);

    std::mt19937 random(1);
    for (int i = 0; i < 500; ++i)
        m_Master->Send(Damage(raw::Frame(raw::k_NullId, raw::k_Text, raw::Str("x")), random));
    m_Master->Tell(raw::k_Text, raw::Str("still there"));
    while (TextOf(Next()) != "still there") {}
}

TEST_F(ClientMessengerTest, UnpacksAJobAfterTheProductAndTranslationsThatPrecedeIt)
{
    const auto sent = NewJob(InstallProduct(k_PathRows),
                             {{"Scene", "Z:/a.scene"},
                              {"Textures", "Z:/1.png;/other/2.png;\"Z:/3;4.png\""},
                              {"Caption", "Z:/as typed"},
                              {"Group", "Cache Z:/c -proj  beauty Cache Z:/d Label Z:/u"}});
    const auto product = JobFactory::GetProduct(sent->Type());
    const auto translations = CreateMessage<PathTranslationsMsg>();
    translations->m_Translations = {{{0, "Z:/"}, {1, "/mnt/z/"}}};
    const std::shared_ptr<Message> answer[] = {translations, ProductMsg::Create(product),
                                               JobMsg::Create(sent)};
    for (const auto& message : answer)
        message->DoPack();
    ProductManager::ResetProducts();

    std::atomic<int> arrived = 0;
    MessageReceivedEvt::AddHandler(&m_Receiver, [&](MessageReceivedEvt&) { ++arrived; });
    Connect();
    for (const auto& message : answer)
        Relay(message);
    ASSERT_TRUE(Eventually([&] { return arrived == 4; }));
    m_Receiver.DisconnectAll();

    Path::SetAllTranslations(PathTranslationsMsg::From(Next())->m_Translations);
    Next()->CallHandlers();
    const std::shared_ptr<Job> job = JobMsg::From(Next())->m_Job;
    Path::RemoveAllTranslations();

    EXPECT_EQ(job->Get("Scene"), "/mnt/z/a.scene");
    EXPECT_EQ(job->Get("Textures"), "/mnt/z/1.png;/other/2.png;\"/mnt/z/3;4.png\"");
    EXPECT_EQ(job->Get("Caption"), "Z:/as typed");
    EXPECT_EQ(job->Get("Group"), "Cache /mnt/z/c -proj  beauty Cache /mnt/z/d Label Z:/u");
}

TEST(PathTranslator, ReadsBackslashesInReceivedPathsAsSeparators)
{
    struct Case {
        const char* name;
        String value;
        String expected;
    };
    const Case cases[] = {
        {"Scene", "images\\shot010\\a", "images/shot010/a"},
        {"Scene", "\"my (old)\\shot 1\"", "\"my (old)/shot 1\""},
        {"Scene", "$(Scene.Path)\\images", "$(Scene.Path)/images"},
        {"Scene", "a\\$(X.Replace:(a)\\b:c)\\d", "a/$(X.Replace:(a)\\b:c)/d"},
        {"Scene", "/mnt/a\\b/$(Name)\\c", "/mnt/a\\b/$(Name)/c"},
        {"Scene", "P:\\$(Name)\\c", "P:\\$(Name)\\c"},
        {"Group", "Cache a\\b Label a\\b", "Cache a/b Label a\\b"},
        {"Textures", "$(Scene.Path)\\a.%04d.exr;b\\c", "$(Scene.Path)/a.%04d.exr;b/c"},
        {p_DetectedFormats, "a\\%d.tif;\"b\\c;%d.tif\"", "a/%d.tif;\"b/c;%d.tif\""},
        {p_SceneFormats, "a\\%d.tif;\"b\\c;%d.tif\"", "a/%d.tif;\"b/c;%d.tif\""},
        {"Caption", "a\\b", "a\\b"},
        {"RenderCommands", "item.name \"Shot \\\"A\\\"\"", "item.name \"Shot \\\"A\\\"\""},
    };
    for (const auto& [name, value, expected] : cases) {
        const auto job = NewJob(InstallProduct(k_PathRows), {{name, value}});
        TranslateJobPaths(*job);
        EXPECT_EQ(job->Get(name), expected);
    }
}

TEST_F(ClientMessengerTest, PurgedMessagesAreNoLongerPending)
{
    const auto message = Text("purged");
    Messenger::Send(message);
    SSendMessageToSelf(Text("unread"));
    Messenger::PurgeMessageQueues();

    std::shared_ptr<Message> unread;
    EXPECT_FALSE(Messenger::Get(unread));
    EXPECT_TRUE(Messenger::WaitForSent(message->MessageID(), 0));
}

// Last, because the task pool cannot be stopped again.
TEST_F(ClientMessengerTest, TaskPoolGetsMessagesInOrderWhateverTheirSyncIDs)
{
    constexpr int k_Count = 2000;
    ThreadPool::Initialize();
    Guarded<std::vector<std::string>> texts;
    MessageReceivedEvt::AddHandler(&m_Receiver, [&](MessageReceivedEvt& event) {
        texts.Lock()->push_back(TextOf(event.message));
    });
    Start();
    m_Master->Accept();

    std::vector<std::string> expected{"MasterInfoMsg"};
    for (int i = 0; i < k_Count; ++i) {
        const auto message = Text(expected.emplace_back(std::to_string(i)));
        message->SetSyncID(UID(/*generate=*/i % 2 == 0));
        Relay(message);
    }
    EXPECT_TRUE(Eventually([&] { return texts.Lock()->size() == expected.size(); }));
    m_Receiver.DisconnectAll();
    EXPECT_EQ(texts.Copy(), expected);
}
