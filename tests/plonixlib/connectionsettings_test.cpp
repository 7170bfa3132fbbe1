#include <plonix/locatemaster.h>
#include <zelk/format.h>
#include <zelk/platform.h>

#include "messenger/client/connectionstate.h"
#include "messengerfixture.h"
#include "support/mutate.h"

using namespace test;

namespace {

using ConnectionSettingsTest = MessengerFixture;
using KeyFileTest = MessengerFixture;

ConnectionSettings SettingsFrom(const String& switches)
{
    return ConnectionSettings::FromCommandLine(CommandLine("program " + switches));
}

}

TEST_F(ConnectionSettingsTest, CommandLinePrecedesOptionsWhichPrecedeConnectionIni)
{
    constexpr const char* k_Ini = "[Master]\nPeer=alpha:7001 beta\n[Local]\nPeer=10.0.0.9:7002\n";
    const String hostName = "-ClientInterface " + Platform::GetLocalHostname() + ":2";
    const struct {
        const char* switches;
        map<String, String> options;
        const char* ini;
        const char* expected; // masters | master port | interface | client port
    } cases[] = {
        {"", {}, "", "*|6870|*|0"},
        {"-NoDefaultMaster", {}, "", "|6870|*|0"},
        {"", {}, k_Ini, "alpha:7001 beta *|7001|10.0.0.9|7002"},
        {"", {}, "[Master]\nPeer=a:1\nPort=2\n[Local]\nPeer=b:3\nPort=4\n", "a:1 *|2|b|4"},
        {"",
         {{"Master", "A:7000  B"}, {"ClientInterface", "10.0.0.5:7003"}},
         k_Ini,
         "A:7000 B alpha:7001 beta *|7000|10.0.0.5|7003"},
        {"", {{"Master", "A:7000"}, {"MasterPort", "7100"}}, "", "A:7000 *|7100|*|0"},
        {"-Master a b -MasterPort 1 -ClientInterface c;2",
         {{"Master", "A:7000"}},
         k_Ini,
         "a b|1|c|2"},
        {"-ClientInterface c", {}, k_Ini, "alpha:7001 beta *|7001|c|7002"},
        {"-ClientPort 3 -ClientInterface c:2 -MasterPort x", {}, "", "*|6870|c|3"},
        {"-ClientInterface lo:2", {}, "", "*|6870|127.0.0.1|2"},
        {hostName.c_str(), {}, "", "*|6870|*|2"},
        {"", {}, "[Local]\nPeer=lo\n", "*|6870|127.0.0.1|0"},
        {"-Master a:7000 tcp://b:7000", {}, "", "a:7000 tcp://b:7000|7000|*|0"},
        {"-Master a:7000 -MasterPort 1", {}, "", "a:7000|1|*|0"},
        {"-Master a:7000", {{"MasterPort", "7100"}}, "", "a:7000|7100|*|0"},
        {"-Master a:7000 b:7001", {}, "", "a:7000 b:7001|6870|*|0"},
        {"-Master a:7000 b", {}, "", "a:7000 b|6870|*|0"},
    };

    for (const auto& test : cases) {
        IniFile options;
        for (const auto& [key, value] : test.options)
            options.SetValue("Communication", key, value);
        if (*test.ini)
            Fill(m_Directory + "/Connection.ini", test.ini);
        else
            std::filesystem::remove(m_Directory + "/Connection.ini");

        ConnectionSettings settings = SettingsFrom(test.switches);
        settings.connectionIni = AddressSettings::FromConnectionIni();
        EXPECT_EQ(SFormat("%s|%u|%s|%u", settings.MasterAddresses(options).to_string(' ').c_str(),
                          settings.MasterPort(options), settings.ClientInterface(options).c_str(),
                          settings.ClientPort(options)),
                  test.expected);
    }
}

TEST_F(ConnectionSettingsTest, TimesHaveMinimumsAndSwitchesPrecedeTheEnvironment)
{
    EXPECT_EQ(SettingsFrom("").keepAlive, 15s);
    EXPECT_EQ(SettingsFrom("").lostClient, 60s);
    EXPECT_EQ(SettingsFrom("-KeepAlive").keepAlive, 5s);

    Platform::TempEnvMap environment;
    environment.Set("PLONIX_KEEP_ALIVE", "7.5");
    environment.Set("PLONIX_LOST_CLIENT", "10");
    EXPECT_EQ(SettingsFrom("").keepAlive, 7500ms);
    EXPECT_EQ(SettingsFrom("").lostClient, 20s);
    EXPECT_EQ(SettingsFrom("-LostClient 30").lostClient, 30s);
}

TEST(KeepAliveScheduleTest, VariesByAFifth)
{
    ConnectionState connection;
    const TimePoint now = SteadyClock::now();
    std::set<TimePoint> times;
    for (int i = 0; i < 200; ++i) {
        connection.ScheduleKeepAlive(now, 15s);
        times.insert(connection.NextKeepAlive());
    }
    EXPECT_THAT((*times.begin() - now) / 1ms,
                testing::AllOf(testing::Ge(12'000), testing::Lt(13'000)));
    EXPECT_THAT((*times.rbegin() - now) / 1ms,
                testing::AllOf(testing::Gt(17'000), testing::Le(18'000)));
}

TEST_F(KeyFileTest, OnlyFortyZ85CharactersAreAKey)
{
    const std::string key = m_Keys.publicKey;
    const std::pair<std::string, bool> cases[] = {{key, true},
                                                  {key + "\r\n", true},
                                                  {key.substr(1), false},
                                                  {key.substr(1) + "\"", false},
                                                  {key.substr(1) + "\xe4", false},
                                                  {"", false}};
    for (const auto& [content, valid] : cases) {
        WriteKey(k_PublicKeyFile, content);
        EXPECT_EQ(ReadKeyFile(FindKeyFile(k_PublicKeyFile)),
                  valid ? std::optional<String>(key) : std::nullopt)
            << content;
    }
}

TEST_F(KeyFileTest, CreatedKeysAreFoundByOtherProgramsUnlessAnEarlierDirectoryHasOne)
{
    using std::filesystem::perms;
    const std::string directory = Folder() + "/machine/PlonixMaster/";
    ASSERT_FALSE(LoadMasterKeys());

    const KeyPair keys = CreateMasterKeys();
    EXPECT_EQ(std::filesystem::status(directory + k_PrivateKeyFile).permissions(), perms(0600));
    EXPECT_EQ(std::filesystem::status(directory + k_PublicKeyFile).permissions(), perms(0644));
    EXPECT_EQ(Content(directory + k_PublicKeyFile), keys.publicKey.c_str());
    EXPECT_EQ(LoadMasterKeys()->publicKey, keys.publicKey);
    EXPECT_EQ(ReadKeyFile(FindKeyFile(k_PublicKeyFile)), keys.publicKey);

    WriteKey(k_PublicKeyFile, "damaged");
    EXPECT_EQ(ReadKeyFile(FindKeyFile(k_PublicKeyFile)), std::nullopt);
    std::filesystem::remove_all(directory);
}

TEST(LocateMasterTest, RequestsAreAcceptedByVersionAndName)
{
    EXPECT_EQ((LocateMasterMsg{0x401B00F0, 26, "node"}.Pack()), "Master:401b00f0/1a?node");

    const String local = Application::GetMachineName();
    const std::pair<String, bool> cases[] = {
        {"Master:400e00f0/2?node", true},     {"Master:400d00f0/2?node", false},
        {"master:401b00f0/2?node", false},    {"Master:401b00f0?2/node", false},
        {"Master:401b00f0/2?", false},        {"Master:401b00f0/0?" + local, false},
        {"Master:401b00f0/2?" + local, true}, {"Master:401b00f0/0?" + local + "4242", true}};
    for (const auto& [text, accepted] : cases)
        EXPECT_EQ(LocateMasterMsg().Unpack(text), accepted) << text.c_str();
    for (const auto& [sender, accepted] : {std::pair("127.0.0.1", false), {"192.0.2.7", true}}) {
        EXPECT_EQ(
            LocateMasterMsg().Unpack("Master:401b00f0/0?" + local, IPAddress(sender).Address()),
            accepted)
            << "another machine can have this one's name";
    }

    Mutate("Master:401b00f0/2?node",
           [](const std::string& text) { static_cast<void>(LocateMasterMsg().Unpack(text)); });
}

TEST(LocateMasterTest, AnswerHasItsWireFormatAndOptionalLastFields)
{
    const std::string withoutTime = raw::Str("name") + raw::Str("host") + std::string(16, 'A')
        + raw::Bytes<uint32_t>(1) + std::string(16, 'B');
    const std::string withoutWorkers = withoutTime + raw::Bytes<int64_t>(1234);
    const std::string whole = withoutWorkers + '\1';

    MasterAvailableMsg answer;
    answer.Unpack(withoutWorkers);
    EXPECT_EQ(answer.m_HasWorkers, std::nullopt);
    answer = {};
    answer.Unpack(whole);
    EXPECT_EQ(answer.m_Host, "host");
    EXPECT_EQ(answer.m_StartTime.TotalMilliseconds(), 1234);
    EXPECT_EQ(answer.m_HasWorkers, true);
    EXPECT_EQ(answer.Pack(), String(whole));

    const Time before = Time::CurrentTime();
    answer.Unpack(withoutTime);
    EXPECT_GE(answer.m_StartTime, before);

    Mutate(whole, [](const std::string& data) { MasterAvailableMsg().Unpack(data); });
}
