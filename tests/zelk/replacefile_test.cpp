#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <zelk/filestream.h>
#include <zelk/inifile.h>
#include <zelk/process.h>

#include <csignal>
#include <filesystem>
#include <random>
#include <thread>

#include "support/application.h"
#include "support/files.h"
#include "support/fullserver.h"
#include "support/print.h"
#include "support/sandbox.h"
#include "support/unprivileged.h"

using namespace testing;
using namespace zelk;
namespace fs = std::filesystem;

namespace {

class ReplaceFileTest : public Test {
protected:
    ReplaceFileTest()
    {
        fs::remove_all(m_Folder);
        fs::create_directories(m_Folder);
    }

    std::string Content() const { return test::Content(m_File); }
    std::vector<std::string> Entries() const { return test::Entries(m_Folder); }

    void Write(const std::string& text) const
    {
        ReplaceFile(m_File.string(),
                    [&](OutFile& out) { out.Write(text.data(), static_cast<int>(text.size())); });
    }

    const fs::path m_Folder = test::Folder() + "/replace";
    const fs::path m_File = m_Folder / "settings.ini";
};

}

TEST_F(ReplaceFileTest, PreservesPermissionsAndSymlinks)
{
    const mode_t mask = umask(027);
    Write("new");
    umask(mask);
    EXPECT_EQ(fs::status(m_File).permissions(), fs::perms(0640));

    fs::permissions(m_File, fs::perms(0606));
    fs::create_symlink("settings.ini", m_Folder / "near");
    fs::create_symlink(m_Folder / "near", m_Folder / "far");
    ReplaceFile((m_Folder / "far").string(), [](OutFile& out) { out.Put(String("newer")); });
    EXPECT_EQ(Content(), "newer");
    EXPECT_EQ(fs::status(m_File).permissions(), fs::perms(0606));
    EXPECT_TRUE(fs::is_symlink(m_Folder / "far"));

    fs::remove(m_File);
    ReplaceFile((m_Folder / "far").string(), [](OutFile& out) { out.Put(String("again")); });
    EXPECT_EQ(Content(), "again");
    EXPECT_THAT(Entries(), UnorderedElementsAre("settings.ini", "near", "far"));
}

TEST_F(ReplaceFileTest, TheTemporaryFileAlreadyHasTheRequestedPermissions)
{
    const auto writeSecret = [this](OutFile&) {
        EXPECT_EQ(fs::status(m_Folder / ".settings.ini.new0").permissions(), fs::perms(0600));
    };
    for (const char* target : {"new file", "world-readable file"}) {
        SCOPED_TRACE(target);
        ReplaceFile(m_File.string(), writeSecret, /*binaryString=*/false, 0600);
        EXPECT_EQ(fs::status(m_File).permissions(), fs::perms(0600));
        fs::permissions(m_File, fs::perms(0644));
    }
}

TEST_F(ReplaceFileTest, IniFileSavesWithTheRequestedPermissionsDespiteTheUmask)
{
    const mode_t mask = umask(077);
    IniFile().Save(m_File.string(), 0660);
    umask(mask);
    EXPECT_EQ(fs::status(m_File).permissions(), fs::perms(0660));
}

TEST_F(ReplaceFileTest, RejectsAnotherUsersSymlinkInAStickyDirectory)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can make another user's link";
    constexpr uid_t nobody = 65534;
    test::Fill(m_File, "old");
    const fs::path folder = m_Folder / "shared", link = folder / "settings.ini";
    fs::create_directory(folder);
    fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);
    fs::create_symlink(m_File, link);
    ASSERT_EQ(lchown(link.c_str(), nobody, nobody), 0);

    EXPECT_THROW(ReplaceFile(link.string(), [](OutFile&) {}), FileException);
    EXPECT_EQ(Content(), "old");
    fs::permissions(folder, fs::perms::sticky_bit, fs::perm_options::remove);
    ReplaceFile(link.string(), [](OutFile& out) { out.Put(String("new")); });
    EXPECT_EQ(Content(), "new");
}

TEST_F(ReplaceFileTest, AFailureLeavesTheOldFile)
{
    test::Fill(m_File, "old");

    // The writer throws.
    EXPECT_THROW(ReplaceFile(m_File.string(),
                             [](OutFile& out) {
                                 out.Put(String("half"));
                                 throw std::runtime_error("stop");
                             }),
                 std::runtime_error);

    // The disk fills up, during the final flush or during a write.
    signal(SIGXFSZ, SIG_IGN);
    constexpr rlim_t room = 1 << 20;
    const rlimit limited{room, RLIM_INFINITY}, unlimited{RLIM_INFINITY, RLIM_INFINITY};
    for (size_t excess : {1, 1 << 20}) {
        setrlimit(RLIMIT_FSIZE, &limited);
        EXPECT_THROW(Write(std::string(room + excess, 'x')), FileException);
        setrlimit(RLIMIT_FSIZE, &unlimited);
    }

    // A read-only file in a writable directory.
    fs::permissions(m_File, fs::perms(0444));
    {
        test::Unprivileged user(m_Folder);
        EXPECT_THROW(Write("new"), FileException);
    }
    EXPECT_THROW(ReplaceFile(m_Folder.string(), [](OutFile&) {}), FileException);
    EXPECT_THROW(ReplaceFile((m_Folder / "missing/file").string(), [](OutFile&) {}), FileException);

    EXPECT_EQ(Content(), "old");
    EXPECT_THAT(Entries(), ElementsAre("settings.ini"));
}

TEST_F(ReplaceFileTest, AWriteErrorDuringCloseFailsTheReplacement)
{
    constexpr rlim_t k_Room = 1 << 20;
    const auto writeAndClose = [this](size_t size) {
        ReplaceFile(m_File.string(), [size](OutFile& out) {
            out.Put(String('x', size));
            out.Close();
        });
    };
    writeAndClose(3);

    signal(SIGXFSZ, SIG_IGN);
    const rlimit limited{k_Room, RLIM_INFINITY}, unlimited{RLIM_INFINITY, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limited);
    EXPECT_THROW(writeAndClose(k_Room + 1), FileException);
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_EQ(Content().size(), 3u);
}

TEST_F(ReplaceFileTest, ThrowsIfTheDirectorySyncFailsButNotIfItIsUnsupported)
{
    for (const int error : {EIO, EINVAL}) {
        const test::FullServer server({{m_Folder, error}});
        if (error == EIO)
            EXPECT_THROW(Write("new"), FileException);
        else
            EXPECT_NO_THROW(Write("new"));
        EXPECT_THAT(server.Errors(), IsEmpty());
    }
}

TEST_F(ReplaceFileTest, ConcurrentWritersLeaveOneCompleteFile)
{
    constexpr int writers = 8, rounds = 20;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < writers; ++i) {
            threads.emplace_back([this, i] {
                for (int round = 0; round < rounds; ++round)
                    Write(std::string(100'000, static_cast<char>('a' + i)));
            });
        }
    }
    EXPECT_EQ(Content(), std::string(100'000, Content()[0]));
    EXPECT_THAT(Entries(), ElementsAre("settings.ini"));
}

TEST_F(ReplaceFileTest, AKilledWriterLeavesACompleteFile)
{
    constexpr int kills = 40;
    std::mt19937 random(1);

    for (int i = 0; i < kills; ++i) {
        Process writer(Process::k_OutputPipe);
        writer.Start({test::Program("fileworker"), "write", m_File.string()});
        InStream saved;
        saved.Attach(writer.OutputPipe());
        for (int saves = random() % 5; saves >= 0; --saves)
            saved.Line();
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000)); // random phase
        writer.Kill();

        const std::string content = Content();
        ASSERT_EQ(content.size(), 1'000'000u);
        ASSERT_EQ(content, std::string(content.size(), content[0]));
    }

    EXPECT_LE(Entries().size(), 2u);
    Write("last");
    EXPECT_THAT(Entries(), ElementsAre("settings.ini"));
}
