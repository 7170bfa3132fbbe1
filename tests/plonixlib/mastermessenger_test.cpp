#include <plonix/appevents.h>
#include <plonix/mastermessenger.h>
#include <plonix/messenger.h>
#include <zelk/libstatic.h>
#include <zelk/platform.h>
#include <zelk/threadpool.h>

#include "messenger/master/clienttable.h"
#include "messengerfixture.h"
#include "support/mutate.h"
#include "testjobs.h"

using namespace test;
using raw::Eventually;
using testing::ElementsAre;

namespace {

/// A master that welcomes clients, echoes their strings and removes those that leave.
class MasterMessengerTest : public MessengerFixture, public Receiver {
protected:
    using Client = MasterMessenger::Client;

    MasterMessengerTest()
    {
        WriteKey(k_PrivateKeyFile, m_Keys.secretKey);
        SetOption("CheckForLostClients", "600");
        Messenger::SetClientInfo(IdOf('M'), k_MasterClient);

        MessageReceivedEvt::AddHandler(this, &MasterMessengerTest::OnMessage);
        PrimaryMasterStartupEvt::AddHandler(this, [this](auto&) { ++m_Startups; });
        PrimaryMasterCleanupEvt::AddHandler(this, [this](auto&) { ++m_Cleanups; });
        MasterMessenger::ClientClosed().Connect(this, &MasterMessengerTest::OnClosed);
    }

    ~MasterMessengerTest() override
    {
        m_Release.Signal();
        MasterMessenger::Stop();
        ThreadPool::Flush();
        DisconnectAll();
    }

    /// Returns whether the messenger started.
    bool TryStart()
    {
        const int startups = m_Startups;
        const int cleanups = m_Cleanups;
        SetCurrentSettings(m_Settings);
        MasterMessenger::Start();
        Eventually([&] { return m_Startups > startups || m_Cleanups > cleanups; });
        return m_Startups > startups;
    }

    void Start() { ASSERT_TRUE(TryStart()); }

    /// Loads the resolver's libraries. Under load, that can take longer than the master waits for the
    /// address of a client.
    static void LoadResolver()
    {
        EXPECT_THROW(IPAddress(String("not..any..host")).Address(), Exception);
    }

    static UID IdOf(char letter)
    {
        return UID(reinterpret_cast<const unsigned char*>(std::string(16, letter).data()));
    }

    std::unique_ptr<raw::Client> NewClient(char letter) const
    {
        return std::make_unique<raw::Client>(m_Port, m_Keys.publicKey, std::string(16, letter));
    }

    static void Introduce(raw::Client& client)
    {
        client.Tell(raw::k_Connect, client.Request());
        const raw::Received answer = client.ReceiveSkippingKeepAlives();
        EXPECT_EQ(answer.type, raw::k_MasterInfo);
        EXPECT_EQ(answer.sender, raw::k_NullId);
    }

    std::unique_ptr<raw::Client> Connect(char letter, int type = k_OrdinaryClient) const
    {
        auto client = NewClient(letter);
        client->type = type;
        Introduce(*client);
        return client;
    }

    static std::string Ask(raw::Client& client, const std::string& text)
    {
        client.Tell(raw::k_Text, raw::Str(text));
        return client.ReceiveText();
    }

    void OnMessage(MessageReceivedEvt& event)
    {
        const UID& type = event.message->Type();
        const bool lost = type == ClientDisconnectMsg::TYPE()
            && ClientDisconnectMsg::From(event.message)->m_ConnectionLost;
        m_Delivered.Lock()->push_back(event.message->TypeName()
                                      + std::string(lost ? " (lost)" : ""));

        if (type == ClientConnectMsg::TYPE()) {
            MasterMessenger::SendTo(event.client, CreateMessage<MasterInfoMsg>());
            m_AfterWelcome(event.client);
        } else if (type == ClientDisconnectMsg::TYPE()) {
            MasterMessenger::ClientSentDisconnect(event.client);
        } else if (event.client->ID() != Messenger::ClientID()) {
            MasterMessenger::SendTo(event.client, event.message);
        }
    }

    void OnClosed(const Client& client) { m_Closed.Lock()->push_back(client); }

    FakeProgram m_Program{FakeProgram::k_Master};
    std::function<void(const Client&)> m_AfterWelcome = [](const Client&) {};
    Trigger m_Release{/*autoReset=*/false}; // ends the tasks that a test has blocked
    Guarded<std::vector<std::string>> m_Delivered;
    Guarded<std::vector<Client>> m_Closed;
    std::atomic<int> m_Startups = 0;
    std::atomic<int> m_Cleanups = 0;
};

}

TEST_F(MasterMessengerTest, AnswersAPlainZeroMQClient)
{
    Start();
    const auto client = NewClient('A');
    const std::string numeric = client->address;
    client->address = "tcp://localhost" + numeric.substr(numeric.rfind(':'));
    Introduce(*client);

    const Client record = MasterMessenger::Find(IdOf('A'));
    EXPECT_EQ(record->Name(), "raw client");
    EXPECT_EQ(record->m_ListenAddress, numeric.c_str());
    EXPECT_FALSE(MasterMessenger::IsClientAlive(IdOf('A')));

    client->Tell(raw::k_KeepAlive);
    const raw::Received echo = client->Receive();
    EXPECT_EQ(echo.type, raw::k_KeepAlive);
    EXPECT_EQ(echo.messageId, std::string(16, 'm'));
    EXPECT_TRUE(Eventually([] { return MasterMessenger::IsClientAlive(IdOf('A')); }));
    EXPECT_EQ(Ask(*client, "hello"), "hello");

    client->Tell(raw::k_Disconnect, std::string(1, '\0'));
    ASSERT_TRUE(Eventually([&] { return !m_Closed.Lock()->empty(); }));
    EXPECT_EQ(MasterMessenger::ClientCount(), 0u);
    EXPECT_THAT(m_Delivered.Copy(),
                ElementsAre("ClientConnectMsg", "RequestFailedMsg", "ClientDisconnectMsg"));
}

TEST_F(MasterMessengerTest, RefusesToStartInAnotherProgram)
{
    const FakeProgram client;
    EXPECT_THROW(MasterMessenger::Start(), Exception);
}

TEST_F(MasterMessengerTest, KeepsEachClientsOrderUnderLoad)
{
    constexpr int k_Count = 1500;
    Start();
    std::vector<std::unique_ptr<raw::Client>> clients;
    for (const char letter : {'A', 'B', 'C', 'D'})
        clients.push_back(Connect(letter, letter % 2 ? k_EngineClient : k_OrdinaryClient));

    for (int i = 0; i < k_Count; ++i) {
        for (const auto& client : clients)
            client->Tell(raw::k_Text, raw::Str(std::to_string(i)));
    }
    for (const auto& client : clients) {
        for (int i = 0; i < k_Count; ++i)
            ASSERT_EQ(client->ReceiveText(), std::to_string(i));
    }
}

TEST_F(MasterMessengerTest, StalledClientLosesNothingAndDelaysNobody)
{
    constexpr int k_Count = 20'000;
    Start();
    const auto stalled = Connect('A');
    const auto other = Connect('B');

    const Client record = MasterMessenger::Find(IdOf('A'));
    for (int i = 0; i < k_Count; ++i)
        MasterMessenger::SendTo(record, Text(Padded(i)));
    EXPECT_EQ(Ask(*other, "hello"), "hello");

    for (int i = 0; i < k_Count; ++i)
        ASSERT_EQ(stalled->ReceiveText(), Padded(i));
}

TEST_F(MasterMessengerTest, TooSlowClientIsLostUnlessItIsAWorkerOrAMirror)
{
    m_Settings.maxBacklog = 1000;
    Start();
    const auto worker = Connect('A', k_EngineClient);
    const auto mirror = Connect('B', k_MasterClient);
    const auto slow = Connect('C');
    const Client record = MasterMessenger::Find(IdOf('C'));
    for (int i = 0; i < 20'000; ++i)
        MasterMessenger::SendToAll(Text(Padded(i)));

    SetOption("CheckForLostClients", "0.01");
    ASSERT_TRUE(Eventually([&] { return !m_Closed.Lock()->empty(); }));
    ThreadPool::Flush();
    EXPECT_THAT(m_Closed.Copy(), ElementsAre(record));
    EXPECT_EQ(m_Delivered.Lock()->back(), "ClientDisconnectMsg (lost)");
    EXPECT_EQ(Ask(*Connect('C'), "back again"), "back again");
}

TEST_F(MasterMessengerTest, RemovingAClientFreesItsQueue)
{
    Start();
    const auto stalled = Connect('A', k_EngineClient);
    const Client record = MasterMessenger::Find(IdOf('A'));
    auto message = Text(Padded(0));
    const std::weak_ptr<Message> queued = message;
    for (int i = 0; i < 20'000; ++i)
        MasterMessenger::SendTo(record, message);
    message.reset();
    ASSERT_FALSE(queued.expired());

    MasterMessenger::ClientSentDisconnect(record);
    EXPECT_TRUE(Eventually([&] { return queued.expired(); }));
}

TEST_F(MasterMessengerTest, AnswersAClientOnlyAfterItsWholeWelcome)
{
    m_Settings.deferSends = false;
    m_AfterWelcome = [this](const Client& client) {
        m_Release.Wait();
        MasterMessenger::SendTo(client, Text("products"));
    };
    Start();
    const auto client = Connect('A');
    client->Tell(raw::k_Text, raw::Str("request"));
    client->Tell(raw::k_KeepAlive);
    ASSERT_EQ(client->Receive().type, raw::k_KeepAlive);
    EXPECT_FALSE(MasterMessenger::IsClientAlive(IdOf('A'))) << "work would overtake the products";

    m_Release.Signal();
    EXPECT_EQ(client->ReceiveText(), "products");
    EXPECT_EQ(client->ReceiveText(), "request");
    EXPECT_TRUE(MasterMessenger::IsClientAlive(IdOf('A')));
}

TEST_F(MasterMessengerTest, EchoesKeepAlivesWhileEveryPoolThreadIsBusy)
{
    Start();
    const auto client = Connect('A');
    for (unsigned i = 0; i < Platform::GetCPUCount(); ++i)
        ThreadPool::Enqueue([this] { m_Release.Wait(); }, "Busy");

    client->Tell(raw::k_KeepAlive);
    EXPECT_EQ(client->Receive().type, raw::k_KeepAlive);
    EXPECT_TRUE(Eventually([] { return MasterMessenger::IsClientAlive(IdOf('A')); }));
}

TEST_F(MasterMessengerTest, SendToAllCanSkipEnginesAndAlwaysSkipsTheMasterItself)
{
    Start();
    const auto engine = Connect('A', k_EngineClient);
    const auto shell = Connect('B');
    const Client local = MasterMessenger::Find(IdOf('M'));
    m_Delivered.Exchange({});

    MasterMessenger::SendToAll(Text("no engines"), MasterMessenger::NoEngines);
    MasterMessenger::SendToAll(Text("all"));
    EXPECT_EQ(shell->ReceiveText(), "no engines");
    EXPECT_EQ(shell->ReceiveText(), "all");
    EXPECT_EQ(engine->ReceiveText(), "all");
    EXPECT_THAT(m_Delivered.Copy(), ElementsAre());
    EXPECT_THAT(MasterMessenger::Find({IdOf('Z'), IdOf('M'), IdOf('A')}),
                ElementsAre(MasterMessenger::Find(IdOf('A')), local));
}

TEST_F(MasterMessengerTest, HandlesItsOwnMessagesAtOnceAndExpiresItsPseudoClientSilently)
{
    Start();
    const size_t warnings = TimesLogged("Client communication expired");
    Messenger::Send(Text("to myself"));
    Messenger::Send(CreateMessage<KeepAliveMsg>());
    EXPECT_THAT(m_Delivered.Copy(), ElementsAre("RequestFailedMsg"));

    SetOption("CheckForLostClients", "0");
    ASSERT_TRUE(Eventually([&] { return !m_Closed.Lock()->empty(); }));
    EXPECT_EQ(m_Closed.Copy()[0]->Name(), "Local Master");
    EXPECT_EQ(MasterMessenger::ClientCount(), 0u);
    EXPECT_EQ(TimesLogged("Client communication expired"), warnings);
}

TEST_F(MasterMessengerTest, ReportsASilentClientAsDisconnected)
{
    Start();
    const auto client = Connect('A');

    // Only now, because the first check could expire the client before it has been welcomed.
    m_Settings.lostClient = 50ms;
    SetCurrentSettings(m_Settings);
    SetOption("CheckForLostClients", "0.01");
    ASSERT_TRUE(Eventually([&] { return !m_Closed.Lock()->empty(); }));
    EXPECT_THAT(m_Delivered.Copy(), ElementsAre("ClientConnectMsg", "ClientDisconnectMsg (lost)"));
    EXPECT_GE(TimesLogged("\t41414141-4141-4141-4141-414141414141 - raw client"), 1u);
}

TEST_F(MasterMessengerTest, ReconnectionReplacesTheOldConnectionWhichCannotRemoveIt)
{
    Start();
    const auto before = Connect('A');
    const Client old = MasterMessenger::Find(IdOf('A'));
    const auto after = Connect('A');

    MasterMessenger::ClientSentDisconnect(old);
    MasterMessenger::SendTo(old, Text("for the old connection"));
    EXPECT_EQ(Ask(*after, "hello"), "hello");
    EXPECT_THAT(m_Closed.Copy(), ElementsAre(old));

    // The same address and start time: only the client's messenger has restarted.
    Introduce(*after);
    EXPECT_EQ(MasterMessenger::ClientCount(), 1u);
}

TEST_F(MasterMessengerTest, WarnsOnceOfTwoMachinesWithTheSameID)
{
    Start();
    const auto original = NewClient('A');
    const auto copy = NewClient('A');
    copy->host = "copy";
    copy->started += 1000;
    Introduce(*original);
    Introduce(*copy);
    EXPECT_EQ(TimesLogged("MachineID"), 0u) << "it may have been restarted under another name";

    for (int i = 0; i < 2; ++i) {
        Introduce(*original);
        Introduce(*copy);
    }
    EXPECT_EQ(TimesLogged("MachineID"), 1u);
}

TEST_F(MasterMessengerTest, ConnectsToAClientThatItNoLongerAdmits)
{
    Start();
    MasterMessenger::StopAdmitting();
    const auto client = NewClient('A');
    client->Tell(raw::k_Connect, client->Request());
    EXPECT_EQ(client->Receive().type, raw::k_KeepAlive);
    EXPECT_TRUE(Eventually([] { return MasterMessenger::ClientCount() == 0; }));
    EXPECT_THAT(m_Delivered.Copy(), ElementsAre());
}

TEST_F(MasterMessengerTest, RepeatedRequestKeepsTheConnectionThatTheClientHasAccepted)
{
    m_AfterWelcome = [this](const Client&) { m_Release.Wait(); };
    Start();
    const auto client = Connect('A');
    const Client first = MasterMessenger::Find(IdOf('A'));

    // The client began a second attempt before the answer to its first arrived.
    client->Tell(raw::k_Connect, client->Request());
    client->Tell(raw::k_KeepAlive);
    ASSERT_EQ(client->Receive().type, raw::k_KeepAlive);
    m_Release.Signal();

    ThreadPool::Flush();
    EXPECT_EQ(Ask(*client, "still connected"), "still connected");
    EXPECT_EQ(MasterMessenger::Find(IdOf('A')), first) << "its subscriptions would be lost";
}

TEST_F(MasterMessengerTest, ConnectsToAClientWhoseNameIsUnknownOrHasAnotherAddress)
{
    LoadResolver();
    LibStatic::g_ZelkStarted = true; // the cache is inactive in other tests
    Start();
    IPAddress::Remember(IPAddress("192.0.2.1").Address(), "not..my..host");
    for (const char letter : {'A', 'B'}) {
        const auto client = NewClient(letter);
        const std::string numeric = client->address;
        const char* const host = letter == 'A' ? "tcp://not..a..host" : "tcp://not..my..host";
        client->address = host + numeric.substr(numeric.rfind(':'));
        Introduce(*client);
        EXPECT_EQ(MasterMessenger::Find(IdOf(letter))->m_ListenAddress, numeric.c_str());
    }
    LibStatic::g_ZelkStarted = false;
}

TEST_F(MasterMessengerTest, AcceptsANullSenderOnlyForConnecting)
{
    Start();
    const auto client = NewClient('A');
    client->Send(raw::Frame(raw::k_NullId, raw::k_Connect, client->Request()));
    EXPECT_EQ(client->Receive().type, raw::k_MasterInfo);

    client->Send(raw::Frame(raw::k_NullId, raw::k_Text, raw::Str("anonymous")));
    EXPECT_EQ(Ask(*client, "hello"), "hello");
}

TEST_F(MasterMessengerTest, IgnoresInvalidRequestsAndMalformedFrames)
{
    Start();
    const auto good = Connect('A');
    const auto bad = NewClient('B');
    const std::string key = bad->key;
    const std::pair<std::string, std::string> requests[] = {{raw::k_NullId, key},
                                                            {std::string(16, 'M'), key},
                                                            {bad->id, key.substr(1)},
                                                            {bad->id, std::string(40, '\xff')}};
    for (const auto& request : requests) {
        std::tie(bad->id, bad->key) = request;
        good->Tell(raw::k_Connect, bad->Request());
    }
    good->Send("");
    good->Tell(raw::k_Text, raw::Bytes<int32_t>(1000));
    good->Send(raw::Frame(std::string(16, 'Z'), raw::k_Text, raw::Str("unknown client")));

    EXPECT_EQ(Ask(*good, "hello"), "hello");
    EXPECT_EQ(MasterMessenger::ClientCount(), 1u);
    EXPECT_EQ(TimesLogged("Ignoring connect from"), std::size(requests));
    EXPECT_EQ(TimesLogged("Skipped 84 byte message from raw client because it failed to unpack"),
              1u);

    std::mt19937 random(1);
    for (int i = 0; i < 500; ++i)
        good->Send(Damage(raw::Frame(good->id, raw::k_Text, raw::Str("x")), random));
    good->Tell(raw::k_Text, raw::Str("still there"));
    while (good->ReceiveText() != "still there") {}
}

TEST_F(MasterMessengerTest, StopSendsTheQueuesThenDismissesEveryClientAndCanStartAgain)
{
    Start();
    const auto engine = Connect('A', k_EngineClient);
    const auto shell = Connect('B');
    PrimaryMasterCleanupEvt::AddHandler(
        this, [](auto&) { MasterMessenger::SendToAll(Text("after the end")); });
    MasterMessenger::SendToAll(Text("last words"));
    MasterMessenger::Stop();

    for (raw::Client* client : {engine.get(), shell.get()}) {
        EXPECT_EQ(client->ReceiveText(), "last words");
        EXPECT_EQ(client->Receive().type, raw::k_Disconnect);
    }
    EXPECT_EQ(m_Cleanups, 1);
    EXPECT_EQ(m_Closed.Lock()->size(), 2u);
    EXPECT_EQ(MasterMessenger::ClientCount(), 0u);

    Start();
    Introduce(*shell); // the answer is the next message
}

TEST_F(MasterMessengerTest, BindsEachUsableAddressOnce)
{
    const Paths lists[] = {{"127.0.0.1", "*"}, {"192.0.2.1", "localhost:7000", "127.0.0.1"}};
    for (const Paths& addresses : lists) {
        m_Settings.commandLine.masters = addresses;
        Start();
        const auto client = Connect('A');
        MasterMessenger::Stop();
    }
    EXPECT_EQ(TimesLogged("Unable to bind to interface 192.0.2.1: "), 1u);
    EXPECT_EQ(TimesLogged("Unable to bind to interface 127.0.0.1: "), 0u);
}

TEST_F(MasterMessengerTest, FailsToStartIfItsPortStaysBusy)
{
    const raw::Master other(m_Port, m_Keys);
    EXPECT_FALSE(TryStart());
    EXPECT_FALSE(MasterMessenger::IsRunning());
}

TEST(ClientTableTest, KnowsWhetherOtherMachinesHaveStayedConnected)
{
    const KeyPair keys = GenerateKeyPair();
    const TimePoint connected = SteadyClock::now();
    ClientTable table;
    const auto connect = [&](int type, const UID& id) {
        const auto client = CreateMessage<ClientConnectMsg>();
        client->m_ID = id;
        client->m_ClientType = type;
        table.Insert(
            std::make_shared<ClientLink>(
                client, std::make_unique<SendSocket>("inproc://nobody", keys, keys.publicKey)),
            connected);
    };

    connect(k_OrdinaryClient, UID(/*generate=*/true));
    connect(k_EngineClient, Platform::GetUniqueSystemID());
    EXPECT_FALSE(table.HasRemoteEngine(connected, connected));
    connect(k_EngineClient, UID(/*generate=*/true));
    EXPECT_TRUE(table.HasRemoteEngine(connected, connected));
    EXPECT_FALSE(table.HasRemoteEngine(connected - 1ms, connected)) << "it has just connected";
    EXPECT_FALSE(table.HasRemoteEngine(connected, connected + 1ms)) << "it is lost";
}

TEST(ClientTableTest, DuplicatesAndExpiryDependOnAgeAndContact)
{
    const auto client = CreateMessage<ClientConnectMsg>();
    client->m_ID = UID(/*generate=*/true);
    const KeyPair keys = GenerateKeyPair();
    const auto link = std::make_shared<ClientLink>(
        client, std::make_unique<SendSocket>("inproc://nobody", keys, keys.publicKey));
    const TimePoint connected = SteadyClock::now();
    ClientTable table;
    table.Insert(link, connected);

    ClientConnectMsg again;
    again.m_ID = client->ID();
    EXPECT_TRUE(table.IsDuplicate(again, connected + 4s, 5s));
    EXPECT_FALSE(table.IsDuplicate(again, connected + 5s, 5s)) << "the first attempt has timed out";
    again.m_Started = Time::CurrentTime();
    EXPECT_FALSE(table.IsDuplicate(again, connected + 4s, 5s)) << "the program has restarted";

    EXPECT_THAT(table.Expired(connected), ElementsAre());
    EXPECT_THAT(table.Expired(connected + 1ms), ElementsAre(link));
    table.RecordContact(client->ID(), connected + 1s);
    EXPECT_FALSE(table.IsExpired(*link, connected + 1ms));
    EXPECT_FALSE(table.IsDuplicate(*client, connected + 2s, 5s)) << "the first attempt succeeded";
    EXPECT_TRUE(table.IsDuplicate(*client, connected - 10s, 5s)) << "the master was slow";
    EXPECT_TRUE(table.IsDuplicate(*client, connected + 900ms, 500ms)) << "the answer was slow";
}
