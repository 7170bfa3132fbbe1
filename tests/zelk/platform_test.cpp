#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zelk/application.h>
#include <zelk/instream.h>
#include <zelk/platform.h>
#include <zelk/process.h>
#include <zelk/uid.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "support/application.h"
#include "support/eventually.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace zelk;
namespace fs = std::filesystem;

namespace {

std::string Content(const fs::path& file)
{
    std::ifstream in(file, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(in), {});
}

TEST(Platform, FormatsVersions)
{
    const struct {
        unsigned int version;
        const char* text;
    } cases[] = {
        {k_PlonixVersion, "Plonix 2027"},
        {0x30020100, "Version 2.1"},
        {0x35020103, "Version 2.1 Update 3 Beta 5"},
        {0x4112038A, "Plonix (1) 2018 Update 3 Beta 10"},
        {0x40120005, "Plonix 2018 Alpha 5"},
        {0x401200F5, "Plonix 2018  (f5)"},
        {0x1000000A, "Version 0x1000000A"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(VER_STRING(each.version), each.text);
}

TEST(Platform, NamesThePlatforms)
{
    EXPECT_EQ(Platform::Name(Platform::k_LocalPlatform), "Linux");
    EXPECT_EQ(Platform::Name(0), "Windows");
    EXPECT_EQ(Platform::Name(3), "Unknown: 3");
    EXPECT_EQ(Platform::Name(-1), "Unknown: -1");
}

TEST(Platform, DescribesTheMachine)
{
    EXPECT_THAT(Platform::GetLocalHostname(), StartsWith(Platform::GetComputerName()));
    EXPECT_EQ(Platform::GetComputerName().Find('.'), -1);
    EXPECT_EQ(Platform::GetUserAtMachine(),
              Platform::GetCurrentUserName() + "@" + Platform::GetComputerName());
    EXPECT_THAT(Platform::GetOSInformation(), ContainsRegex("^.+ \\(build .+\\)$"));
    EXPECT_THAT(Platform::GetHardwareInformation(),
                ContainsRegex("^[0-9]+ sockets? [0-9]+ cores? (\\([0-9]+ threads\\) )?.+$"));
    EXPECT_THAT(Platform::GetMemoryInformation(), EndsWith("B Installed RAM"));
    EXPECT_GE(Platform::GetCPUCount(), 1);

    Platform::MemInfo memory;
    Platform::GetMemoryInfo(memory);
    EXPECT_GT(memory.availPhysical, 0);
    EXPECT_GE(memory.totalPhysical, memory.availPhysical);
    EXPECT_GE(memory.totalVirtual, memory.totalPhysical);
    EXPECT_GE(memory.availVirtual, memory.availPhysical);
}

TEST(Platform, MeasuresCPULoad)
{
    std::vector<std::jthread> threads;
    for (unsigned int i = 0; i < Platform::GetCPUCount(); ++i) {
        threads.emplace_back([](std::stop_token stop) {
            while (!stop.stop_requested()) {}
        });
    }
    // The scheduler may take a while to spread the threads over idle processors.
    EXPECT_TRUE(test::Eventually([] {
        Platform::GetCPUUsage();
        Platform::Sleep(std::chrono::milliseconds(200));
        return Platform::GetCPUUsage() > 50;
    }));
}

TEST(Platform, ReportsFreeDiskSpace)
{
    EXPECT_GT(Platform::GetFreeDiskSpace("/"), 0);
    EXPECT_EQ(Platform::GetFreeDiskSpace("/no/such/disk"), -1);
    EXPECT_THAT(test::Logged(), HasSubstr("getting free space on: /no/such/disk\r\n"));
}

/// Starts several programs concurrently and returns the distinct machine IDs that they print.
std::set<std::string> ReadMachineIDs(const String& variable, int programs = 1)
{
    Platform::TempEnvMap changes;
    changes.Set("PLONIX_UNIQUE_ID", variable);
    std::vector<std::unique_ptr<Process>> processes;
    for (int i = 0; i < programs; ++i)
        processes.push_back(std::make_unique<Process>(test::Program("machineid")));

    std::set<std::string> ids;
    for (const auto& process : processes) {
        InStream out;
        out.Attach(process->OutputPipe());
        ids.insert(out.Line());
    }
    return ids;
}

TEST(Platform, MachineIDIsSharedAndStable)
{
    const std::string own = Platform::GetUniqueSystemID().ToString();
    EXPECT_NE(own, UID::Null.ToString());
    EXPECT_THAT(ReadMachineIDs(""), ElementsAre(own));

    const std::string given = "01234567-89ab-cdef-0123-456789abcdef";
    EXPECT_THAT(ReadMachineIDs(given), ElementsAre(given));

    const std::string file = test::Folder() + "/ID";
    const std::set<std::string> made = ReadMachineIDs(file, 8);
    EXPECT_THAT(made, SizeIs(1));
    EXPECT_THAT(made, Not(Contains(own)));
    EXPECT_EQ(ReadMachineIDs(file), made);
    const std::string bytes = Content(file);
    ASSERT_EQ(bytes.size(), 16);
    EXPECT_THAT(made,
                ElementsAre(UID(reinterpret_cast<const unsigned char*>(bytes.data())).ToString()));

    // A power failure can leave the file truncated.
    fs::resize_file(file, 3);
    const std::set<std::string> next = ReadMachineIDs(file);
    EXPECT_THAT(next, Not(Contains(UID::Null.ToString())));
    EXPECT_EQ(ReadMachineIDs(file), next);
}

TEST(Platform, MakesAMagicPacket)
{
    unsigned char address[8];
    const unsigned int length = Platform::GetMACAdress(address);
    EXPECT_EQ(Platform::GetMACAdress(nullptr), 0);

    std::vector<unsigned char> packet(102, 7);
    EXPECT_EQ(Platform::GetMagicPacket(packet.data()), packet.data());
    if (length == 0) {
        EXPECT_THAT(packet, Each(7)) << "the packet must be unchanged";
        return;
    }
    std::vector<unsigned char> expected(6, 0xFF);
    for (int i = 0; i < 16; ++i)
        expected.insert(expected.end(), address, address + 6);
    EXPECT_EQ(packet, expected);
}

TEST(Platform, SwapsBytesForTheNetwork)
{
    EXPECT_EQ(Platform::ToNet(0x01020304), 0x04030201);
    EXPECT_EQ(Platform::ToNet(static_cast<short>(0x0102)), 0x0201);
    EXPECT_EQ(Platform::ToHost(Platform::ToNet(-5)), -5);
}

TEST(Platform, GeneratesRandomNumbers)
{
    std::set<float> seen;
    for (int i = 0; i < 1000; ++i) {
        const float number = Platform::Rand();
        EXPECT_GE(number, 0);
        EXPECT_LE(number, 1);
        seen.insert(number);
        EXPECT_THAT(Platform::Rand(-2, 3), AllOf(Ge(-2), Le(3)));
        EXPECT_FALSE(Platform::Randomly(0));
        EXPECT_TRUE(Platform::Randomly(100));
    }
    EXPECT_GT(seen.size(), 990);

    Platform::RandSeed(5);
    const float first = Platform::Rand();
    Platform::RandSeed(5);
    EXPECT_EQ(Platform::Rand(), first);
}

TEST(Platform, ChangesTheCurrentDirectory)
{
    const Path before = Platform::GetCurrentDir();
    EXPECT_EQ(Platform::SetCurrentDir(test::Folder()), before);
    EXPECT_EQ(Platform::GetCurrentDir(), test::Folder());
    try {
        Platform::SetCurrentDir("missing", LogLevel::Debug);
        FAIL();
    } catch (const FileException& e) {
        EXPECT_EQ(e.Error(), Err::NotFound);
        EXPECT_EQ(e.OSError(), ENOENT);
        EXPECT_EQ(e.Level(), LogLevel::Debug);
    }
    Platform::SetCurrentDir(before);
}

TEST(Platform, SetsPermissions)
{
    const std::string file = test::Folder() + "/rights";
    std::ofstream{file};
    Platform::Permissions(file, 0640);
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0640));
    EXPECT_THROW(Platform::Permissions(file + "?", 0640), FileException);
}

/// Creates a script that writes its arguments to `output` atomically.
void WriteScript(const fs::path& script, const fs::path& output)
{
    fs::create_directories(script.parent_path());
    const std::string part = output.string() + ".part";
    std::ofstream(script) << "#!/bin/sh\necho \"$@\" > '" << part << "' && mv '" << part << "' '"
                          << output.string() << "'\n";
    fs::permissions(script, fs::perms(0755));
}

TEST(Platform, InstallsFonts)
{
    const fs::path folder = fs::path(test::Folder()) / "fonts test";
    const std::string fonts = (folder / "data/fonts").string();
    WriteScript(folder / "bin/fc-cache", folder / "told");
    std::ofstream(folder / "Some.ttf") << "letters";

    Platform::TempEnvMap changes;
    changes.Set("PATH", (folder / "bin").string() + ":" + Platform::GetEnv("PATH"));
    changes.Set("XDG_DATA_HOME", (folder / "data").string());

    const Path font = (folder / "Some.ttf").string();
    EXPECT_TRUE(Platform::InstallFont(font));
    EXPECT_EQ(Content(fonts + "/Some.ttf"), "letters");
    EXPECT_EQ(Content(folder / "told"), fonts + "\n");
    EXPECT_FALSE(Platform::InstallFont(font)) << "it is already installed";

    EXPECT_TRUE(Platform::UninstallFont(font));
    EXPECT_FALSE(fs::exists(fonts + "/Some.ttf"));
    EXPECT_FALSE(Platform::UninstallFont(font));
    EXPECT_FALSE(Platform::InstallFont((folder / "Missing.ttf").string()));
}

TEST(Platform, PowerActionsRunTheInstallationsScripts)
{
    const Path programs = File::s_AppDir;
    File::s_AppDir = test::Folder() + "/program folder/";

    const struct {
        const char* script;
        bool (*action)();
    } cases[] = {
        {"Linux_Standby.sh", Platform::StandBy},
        {"Linux_Reboot.sh", Platform::Reboot},
        {"Linux_Shutdown.sh", Platform::ShutDown},
    };
    for (const auto& each : cases) {
        EXPECT_FALSE(each.action()) << "there is no script";
        const fs::path script = fs::path(File::s_AppDir.c_str()) / "Utilities" / each.script;
        const fs::path done = test::Folder() + "/" + each.script;
        WriteScript(script, done);
        EXPECT_TRUE(each.action());
        EXPECT_TRUE(fs::exists(done));

        std::ofstream(script) << "#!/bin/sh\nexit 1\n";
        EXPECT_FALSE(each.action());
    }
    File::s_AppDir = programs;
}

}
