#include <csignal>

#include <zelk/platform.h>
#include <zelk/process.h>

#include "messengerfixture.h"

using namespace test;
using testing::HasSubstr;

namespace {

/// Runs real programs that are built on PlonixClientExecutable.
class ConsoleClientTest : public MessengerFixture {
protected:
    struct Ended {
        int code;
        std::string output;
        std::string errors;
    };

    ConsoleClientTest()
    {
        m_Environment.Set("PLONIX_OPTIONS_PATH", m_Directory + "/missing;" + m_Directory);
        m_Environment.Set("PLONIX_MACHINE_FOLDER_BASE", m_Directory + "/machine");
    }

    std::unique_ptr<Process> Launch(const std::string& switches = "") const
    {
        const std::string command = Program("consoleclient") + " -Master 127.0.0.1 -MasterPort "
            + std::to_string(m_Port) + " -ClientInterface 127.0.0.1 -LogFolder " + m_Directory
            + "/logs " + switches;
        return std::make_unique<Process>(command, Process::k_AllPipes | Process::k_KillWithParent);
    }

    static std::string ReadAll(Pipe& pipe)
    {
        std::string text;
        unsigned char buffer[1024];
        while (const int count = pipe.Read(buffer, sizeof buffer))
            text.append(buffer, buffer + count);
        return text;
    }

    static Ended Finish(Process& process)
    {
        std::string output = ReadAll(*process.OutputPipe());
        std::string errors = ReadAll(*process.ErrorPipe());
        process.WaitFor();
        return {process.Result(), output, errors};
    }

    /// A slow test must not make a program repeat its request or give up its last messages.
    void SetProgramOptions(const std::string& text = "") const
    {
        Fill(m_Directory + "/consoleclient.ini",
             "[Communication]\nClientConnectTimeout=600\nShutdownTimeout=600\n" + text);
    }

    bool CreatedKeys() const
    {
        return std::filesystem::exists(m_Directory + "/machine/PlonixMaster/" + k_PrivateKeyFile);
    }

    Platform::TempEnvMap m_Environment;
};

}

TEST_F(ConsoleClientTest, RequestIsDeliveredAlthoughTheProgramExitsAtOnce)
{
    WriteKey(k_PublicKeyFile, m_Keys.publicKey);
    SetProgramOptions();
    raw::Master master(m_Port, m_Keys);
    for (int run = 0; run < 5; ++run) {
        const auto tool = Launch("-Say hello -LogMessages");
        master.Accept();
        EXPECT_EQ(Finish(*tool).code, 0);
        EXPECT_EQ(master.ReceiveText(), "hello");
        EXPECT_EQ(master.ReceiveSkippingKeepAlives().type, raw::k_Disconnect);
    }
    EXPECT_THAT(Content(m_Directory + "/logs/MessagesSent.log"), HasSubstr(" | RequestFailedMsg"));
    EXPECT_THAT(Content(m_Directory + "/logs/MessagesReceived.log"), HasSubstr(" | MasterInfoMsg"));
}

TEST_F(ConsoleClientTest, ObeysControlMessages)
{
    const std::string machine = raw::Id("2a79f878-3148-4281-a715-2b9ae61cc4fd");
    const std::string stopOnNode = raw::Id("21a07ec8-3dd5-415d-bfc1-b2c213d1310f");
    WriteKey(k_PublicKeyFile, m_Keys.publicKey);
    SetProgramOptions("[Test]\nKey=read\n");
    raw::Master master(m_Port, m_Keys);
    const auto client = Launch();

    master.Accept();
    master.Tell(raw::k_Disconnect, std::string(1, '\0'));
    master.Accept();
    master.Tell(stopOnNode, raw::Bytes<uint32_t>(1) + std::string(16, 'A'));
    for (const int action : {3, -1, 1})
        master.Tell(machine, raw::Bytes<int32_t>(action) + raw::k_NullId);
    master.Tell(raw::k_Shutdown);

    const Ended ended = Finish(*client);
    EXPECT_EQ(ended.code, 0);
    EXPECT_EQ(ended.output,
              "option read\nunhandled MasterInfoMsg\nunhandled MasterInfoMsg\ndenied action 1\n");
}

TEST_F(ConsoleClientTest, ReadsTheNamedOptionsFileAndLetsAHandlerVetoTheStart)
{
    Fill(m_Directory + "/extra/other.ini", "[Test]\nKey=found\n");
    const auto client =
        Launch("-VetoStart -PlonixOptionsFile other.ini -OptionsFolder " + m_Directory + "/extra");
    EXPECT_EQ(Finish(*client).output, "option found\n");
}

TEST_F(ConsoleClientTest, ConnectTimeoutEndsTheProgramWithThree)
{
    const Ended ended = Finish(*Launch("-ConnectTimeout 0.1 -DisableMessenger"));
    EXPECT_EQ(ended.code, 3);
    EXPECT_EQ(ended.output, "") << "there is no options file";
    EXPECT_EQ(ended.errors, "Timed out connecting to the Master\n");
}

TEST_F(ConsoleClientTest, WrongKeyIsPrintedOnceAndAnInterruptEndsTheAttempt)
{
    WriteKey(k_PublicKeyFile, raw::Keys().publicKey);
    SetProgramOptions();
    const raw::Master master(m_Port, m_Keys);
    const auto client = Launch();

    ASSERT_TRUE(client->ErrorPipe()->Poll(60s));
    kill(client->ProcessID(), SIGTERM);
    const Ended ended = Finish(*client);
    EXPECT_THAT(ended.errors, testing::EndsWith(m_Directory + "/" + k_PublicKeyFile + "\n"));
    EXPECT_EQ(std::ranges::count(ended.errors, '\n'), 1);
}

TEST_F(ConsoleClientTest, OneMachineNeedsNoSetupAndAFailedRequestExitsWithOne)
{
    SetProgramOptions("BecomeMasterTimeout=0.1\n");
    const auto client = Launch();
    const auto master = Launch("-Primary -LogMessages");

    const Ended ended = Finish(*client);
    EXPECT_EQ(ended.code, 1);
    EXPECT_THAT(ended.output, testing::EndsWith("Error: go away\n"));

    kill(master->ProcessID(), SIGTERM);
    EXPECT_EQ(Finish(*master).code, 0);
    EXPECT_TRUE(CreatedKeys());
    EXPECT_THAT(Content(m_Directory + "/logs/Clients/" + Application::GetMachineName().c_str()
                        + " - consoleclient/MessagesSent.log"),
                HasSubstr(" | MasterInfoMsg"));
}

TEST_F(ConsoleClientTest, MasterWithoutUsableKeysExitsAndCreatesNone)
{
    const auto expectExitNaming = [&](const std::string& file) {
        const Ended ended = Finish(*Launch("-Primary"));
        EXPECT_NE(ended.code, 0);
        EXPECT_THAT(ended.errors, HasSubstr(file));
        EXPECT_FALSE(CreatedKeys());
    };
    SetProgramOptions("BecomeMasterTimeout=600\n");
    {
        const raw::Master other(m_Port, m_Keys);
        expectExitNaming(k_PrivateKeyFile);
    }
    WriteKey(k_PublicKeyFile, m_Keys.publicKey);
    expectExitNaming(m_Directory + "/" + k_PublicKeyFile);
    WriteKey(k_PrivateKeyFile, "damaged");
    expectExitNaming(m_Directory + "/" + k_PrivateKeyFile);
}
