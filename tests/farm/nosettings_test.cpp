// A farm without any settings, on machines that are made of namespaces.

#include <filesystem>

#include <support/files.h>
#include <support/sandbox.h>
#include <zelk/format.h>

#include "farm/fixture/failuretest.h"

namespace test {
namespace {

using testing::HasSubstr;

/// Owns the user namespace, and the network namespace with the bridge that joins the machines.
constexpr const char* k_SwitchScript = R"(
    ip link add name switch up type bridge
    echo ready
    exec sleep 600)";

/// Its arguments are the switch's process, the host name, the number and the directory of the machine,
/// and the command to run. A machine has no default route, like one in an isolated studio network.
constexpr const char* k_MachineScript = R"(
    switch=$1 name=$2 number=$3 directory=$4
    shift 4
    hostname $name
    mount -t sysfs sysfs /sys
    mount --bind $directory/hosts /etc/hosts
    mount --bind $directory/lib /var/lib
    ip link add name eth0 type veth peer name port$$ netns $switch
    nsenter -t $switch -n ip link set port$$ master switch up
    ip address add 10.0.0.$number/24 broadcast + dev eth0
    ip link set eth0 up
    ip link set lo up
    unset $(env | grep -o '^PLONIX_[A-Z_]*')
    export HOME=$directory XDG_CONFIG_HOME=
    exec "$@")";

constexpr const char* k_HostNames[] = {"head", "node1", "node2", "desk", "guest"};

class NoSettings : public testing::Test {
protected:
    void SetUp() override
    {
        if (!CanRunInNamespaces("mount -t sysfs sysfs /sys; ip link add type bridge; "
                                "ip link add type veth"))
            GTEST_SKIP() << "Needs the permission to create networks in a namespace";

        m_Switch.Start();
        Await("the switch", [&] { return !m_Switch.Output().empty(); });
    }

    void TearDown() override
    {
        // The master is last, so that no worker is left searching for it.
        while (!m_Programs.empty())
            m_Programs.pop_back();
        m_Switch.Signal(SIGKILL);
        Await("the switch to end", [&] { return !m_Switch.IsRunning(); });
    }

    static Path Machine(const String& host)
    {
        const char* test = testing::UnitTest::GetInstance()->current_test_info()->name();
        return Path(Folder()) / test / host;
    }

    static std::filesystem::path PublicKey(const String& host)
    {
        return (Machine(host) / "lib/Kestvale/PlonixMaster" / k_PublicKeyFile).c_str();
    }

    /// Starts a program on a new machine, whose own name resolves to a loopback address as on Debian.
    FarmProgram& Start(const String& host, const String& name, vector<String> arguments = {})
    {
        String hosts = "127.0.0.1 localhost\n127.0.1.1 " + host + "\n";
        size_t number = 0;
        for (size_t i = 1; const char* other : k_HostNames) {
            if (host == other)
                number = i;
            else
                hosts += SFormat("10.0.0.%zu %s\n", i, other);
            ++i;
        }
        Fill((Machine(host) / "hosts").c_str(), hosts);
        (Machine(host) / "lib").MakeDir();

        const String switchID = SFormat("%lu", m_Switch.ProcessID());
        FarmProgram& program = m_Programs.emplace_back(name, Machine(host), std::move(arguments));
        program.SetLauncher({"nsenter", "-t", switchID, "-U", "--preserve-credentials", "unshare",
                             "-nmu", "sh", "-ec", k_MachineScript, "sh", switchID, host,
                             SFormat("%zu", number), Machine(host)});
        program.Start();
        return program;
    }

    FarmProgram& StartWithKey(const String& host, const String& name, vector<String> arguments = {})
    {
        Fill(PublicKey(host), Content(PublicKey("head")));
        return Start(host, name, std::move(arguments));
    }

    FarmProgram m_Switch{
        "/usr/bin/unshare", Machine("switch"), {"-Urn", "sh", "-ec", k_SwitchScript}};
    list<FarmProgram> m_Programs;
};

TEST_F(NoSettings, ProgramsWithTheKeyFindTheMasterByBroadcast)
{
    const FarmProgram& master = Start("head", "PlonixMaster");
    ASSERT_TRUE(master.WaitForLog("Created the Master's keys"));

    const FarmProgram& guest = Start("guest", "PlonixEngine");
    for (const std::string host : {"node1", "node2"}) {
        const FarmProgram& worker = StartWithKey(host, "PlonixEngine");
        ASSERT_TRUE(master.WaitForLog("Engine connected: " + host));
        ASSERT_TRUE(worker.WaitForLog("Messenger connected to Master: head"));
    }
    const auto saysWhy = HasSubstr("Cannot connect without the Master's key");
    EXPECT_TRUE(WaitFor([&] { return testing::Value(guest.Errors(), saysWhy); })) << guest.Errors();

    FarmProgram& tool = StartWithKey("desk", "Engine", {"List"});
    EXPECT_EQ(tool.Result(), 0);
    EXPECT_THAT(tool.Output(), HasSubstr("node1"));
    EXPECT_THAT(tool.Output(), HasSubstr("node2"));
    EXPECT_THAT(tool.Output(), testing::Not(HasSubstr("guest")));
}

TEST_F(NoSettings, AMasterWithoutKeysLeavesNoFilesIfItFindsAnother)
{
    const FarmProgram& master = Start("head", "PlonixMaster");
    ASSERT_TRUE(master.WaitForLog("Listening on UDP port"));

    FarmProgram& keyless = Start("desk", "PlonixMaster");
    EXPECT_NE(keyless.Result(), 0);
    EXPECT_THAT(keyless.Errors(), HasSubstr("Another Master is running"));
    EXPECT_THAT(Entries(PublicKey("desk").parent_path()), testing::IsEmpty());
}

TEST_F(NoSettings, AMasterThatIsRefusedAsAMirrorEnds)
{
    Fill((Machine("head") / "lib/Kestvale/PlonixMaster/PlonixMaster.ini").c_str(),
         "[Distribution]\r\nAllowMirrors=no\r\n");
    const FarmProgram& master = Start("head", "PlonixMaster");
    ASSERT_TRUE(master.WaitForLog("Listening on UDP port"));

    const std::filesystem::path key = PublicKey("desk").replace_filename(k_PrivateKeyFile);
    Fill(key, Content(PublicKey("head").replace_filename(k_PrivateKeyFile)));
    FarmProgram& refused = StartWithKey("desk", "PlonixMaster");
    EXPECT_NE(refused.Result(), 0);
    EXPECT_THAT(refused.Log(), testing::Not(HasSubstr("Becoming the primary Master")));
}

}
}
