#include <gmock/gmock.h>
#include <sys/stat.h>
#include <zelk/optionsfile.h>

#include <filesystem>
#include <thread>

#include "support/application.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"
#include "support/unprivileged.h"

using namespace testing;
using namespace zelk;
namespace fs = std::filesystem;

namespace {

/// Sets up the three layers of a program. The user's directory starts empty.
class OptionsFileTest : public Test {
protected:
    OptionsFileTest()
    {
        fs::remove_all(m_Folder);
        list<Path> folders;
        for (const char* name : {"user", "machine", "program"}) {
            fs::create_directories(m_Folder / name);
            folders.push_back((m_Folder / name).string());
        }
        File::SetAltPaths(folders);
        Store("program/test.ini", "[Main]\nA=1\nB=1");
        Store("machine/test.ini", "[Main]\nB=2");
    }
    ~OptionsFileTest() override { File::SetAltPaths(m_Before); }

    void Store(const char* file, const std::string& text) const
    {
        test::Fill(m_Folder / file, text);
    }

    /// Returns the contents of the user's file, or null if it does not exist.
    std::optional<std::string> Own() const
    {
        return fs::exists(m_Own) ? std::optional(test::Content(m_Own)) : std::nullopt;
    }

    static std::string Main(const std::string& lines)
    {
        return "\r\n    [ Main ]\r\n\r\n" + lines + "\r\n";
    }

    const list<Path> m_Before = File::GetAltPaths();
    const fs::path m_Folder = test::Folder() + "/options";
    const fs::path m_Own = m_Folder / "user/test.ini";
};

/// Every write replaces the file, which changes its inode.
ino_t Identity(const fs::path& file)
{
    struct stat info;
    return stat(file.c_str(), &info) == 0 ? info.st_ino : 0;
}

}

TEST_F(OptionsFileTest, MergesLayersAndWritesOnlyDifferences)
{
    Store("user/test.ini", "[Main]\nA=2");
    OptionsFile options(Path("/elsewhere/test.ini"));
    EXPECT_EQ(options.Filename(), m_Own.string());
    EXPECT_EQ(options.GetValue("Main", "A", 0), 2);
    EXPECT_EQ(options.GetValue("Main", "B", 0), 2);

    options.SetValue("Main", "C", "");
    EXPECT_EQ(Own(), Main("A\t\t\t = 2\r\nC\t\t\t = \r\n"));
    options.SetValue("Main", "A", 1); // equal to the lower layer's value
    EXPECT_EQ(Own(), Main("C\t\t\t = \r\n"));
    options.ClearKey("Main", "c");
    EXPECT_EQ(Own(), std::nullopt);
}

/// The machine's and the user's directory can be the same.
TEST_F(OptionsFileTest, KeepsAFileThatIsFoundTwice)
{
    const Path folder = (m_Folder / "user").string();
    File::SetAltPaths({folder, folder});
    Store("user/test.ini", "[Main]\nA=2");
    OptionsFile options("test.ini");
    options.SetValue("Main", "B", 3);
    EXPECT_EQ(Own(), Main("A\t\t\t = 2\r\nB\t\t\t = 3\r\n"));
}

TEST_F(OptionsFileTest, WritesNamesInByteOrderAndEachSpelling)
{
    OptionsFile options(Path("test.ini"));
    for (const char* key : {"b", "a", "C", "B"})
        options.SetValue("Main", key, 5);
    options.SetValue("late", "x", 1);
    options.SetValue("Zoo", "x", 1);
    EXPECT_EQ(Own(),
              Main("B\t\t\t = 5\r\nC\t\t\t = 5\r\nA\t\t\t = 5\r\nB\t\t\t = 5\r\n")
                  + "\r\n    [ Zoo ]\r\n\r\nx\t\t\t = 1\r\n\r\n"
                  + "\r\n    [ late ]\r\n\r\nx\t\t\t = 1\r\n\r\n");

    fs::remove(m_Own);
    IniFile::ReadLock reading(options);
    EXPECT_TRUE(options.WriteOut());
    EXPECT_NE(Own(), std::nullopt);
}

TEST_F(OptionsFileTest, DoesNotWriteWithoutAChange)
{
    OptionsFile options;
    EXPECT_TRUE(options.SetName("test.ini"));
    EXPECT_EQ(Own(), std::nullopt);

    const std::string equal = "; mine\n[Main]\nA=1";
    Store("user/test.ini", equal);
    EXPECT_TRUE(options.ReadIn());
    {
        OptionsFile::PauseAutoWrite pause(options);
        options.SetValue("Main", "B", 2);
    }
    EXPECT_EQ(Own(), equal);

    EXPECT_FALSE(OptionsFile().SetName("missing.ini"));
}

TEST_F(OptionsFileTest, WritesOnceAfterAPause)
{
    OptionsFile options(Path("test.ini"));
    options.SetValue("Main", "A", 5);
    const ino_t before = Identity(m_Own);
    {
        OptionsFile::PauseAutoWrite pause(options);
        {
            OptionsFile::PauseAutoWrite inner(options);
            options.SetValue("Main", "A", 6);
        }
        options.SetValue("Main", "B", 6);
        EXPECT_EQ(Identity(m_Own), before);
    }
    EXPECT_EQ(Own(), Main("A\t\t\t = 6\r\nB\t\t\t = 6\r\n"));

    // Whole sections too.
    {
        OptionsFile::PauseAutoWrite pause(options);
        options.ClearSection("Main");
    }
    EXPECT_EQ(Own(), std::nullopt);
}

TEST_F(OptionsFileTest, ReloadKeepsTheUsersOptions)
{
    Store("user/test.ini", "[Main]\nA=1\nOnly=here");
    OptionsFile options(Path("test.ini"));
    options.ReadIn();
    options.SetValue("Main", "B", 3);
    EXPECT_EQ(Own(), Main("B\t\t\t = 3\r\nOnly\t\t\t = here\r\n"));

    // Unsaved changes are kept as well.
    {
        OptionsFile::PauseAutoWrite pause(options);
        options.SetValue("Main", "C", 4);
        options.ReadIn();
    }
    EXPECT_EQ(Own(), Main("B\t\t\t = 3\r\nC\t\t\t = 4\r\nOnly\t\t\t = here\r\n"));
}

/// A user can run the same program twice, also on two machines that share the home directory.
TEST_F(OptionsFileTest, KeepsWhatAnotherProgramHasStored)
{
    Store("user/test.ini", "[Main]\nA=5\nOld=1\nBoth=1\n[Rest]\nx=1");
    OptionsFile first(Path("test.ini"));
    OptionsFile second(Path("test.ini"));
    second.SetValue("Main", "A", 6);
    second.SetValue("Main", "Both", 2);
    second.ClearKey("Main", "Old");
    second.SetValue("New", "y", 1);

    first.SetValue("Main", "Both", 3);
    first.SetValue("Main", "C", 3);
    first.ClearKey("Rest", "x"); // the second write meets the same differences
    const OptionsFile stored(Path("test.ini"));
    EXPECT_EQ(stored.GetSection("Main"),
              (IniFile::Keys{{"A", "6"}, {"B", "2"}, {"Both", "3"}, {"C", "3"}}));
    EXPECT_EQ(stored.GetSection("New"), (IniFile::Keys{{"y", "1"}}));
    EXPECT_THAT(stored.GetSection("Rest"), IsEmpty());

    // Options that are all at their defaults here are not a reason to delete those of others.
    for (const char* key : {"A", "Old", "Both", "C"})
        first.ClearKey("Main", key);
    EXPECT_EQ(OptionsFile(Path("test.ini")).GetValue("New", "y", 0), 1);
}

TEST_F(OptionsFileTest, SavesConcurrentChanges)
{
    constexpr int threads = 4, rounds = 10;
    OptionsFile options(Path("test.ini"));
    {
        std::vector<std::jthread> setters;
        for (int i = 0; i < threads; ++i) {
            setters.emplace_back([&options, i] {
                for (int round = 1; round <= rounds; ++round) {
                    OptionsFile::PauseAutoWrite pause(options);
                    options.SetValue("Threads", String('t', i + 1), round);
                    options.WriteOut();
                }
            });
        }
    }
    const IniFile saved(Path(m_Own.string()));
    EXPECT_EQ(saved.KeyCount("Threads"), unsigned{threads});
    EXPECT_EQ(OptionsFile(Path("test.ini")).GetValue("Threads", "tttt", 0), rounds);
}

TEST_F(OptionsFileTest, SilentChangesStayInMemory)
{
    OptionsFile options(Path("test.ini"));
    {
        IniFile::SetNotify silent(&options, false);
        options.SetValue("Main", "A", 7);
    }
    options.SetValue("Main", "B", 7);
    EXPECT_EQ(Own(), Main("B\t\t\t = 7\r\n"));
    EXPECT_EQ(options.GetValue("Main", "A", 0), 7);
}

TEST_F(OptionsFileTest, DoesNotOverwriteAnUnreadableFile)
{
    Store("user/test.ini", "[Main]\nA=5");
    fs::permissions(m_Own, fs::perms::none);
    {
        test::Unprivileged user(m_Folder / "user");
        OptionsFile options(Path("test.ini"));
        EXPECT_EQ(options.GetValue("Main", "A", 0), 1);
        options.SetValue("Main", "A", 6);
        EXPECT_FALSE(options.WriteOut());
        options.ClearKey("Main", "A");
        EXPECT_FALSE(options.WriteOut());
    }
    fs::permissions(m_Own, fs::perms::owner_all);
    {
        OptionsFile neverRead;
        neverRead.SetFilename(m_Own.string(), File::k_Rewrite);
        neverRead.SetValue("Main", "A", 7);
    }
    EXPECT_EQ(Own(), "[Main]\nA=5");

    // Writing resumes once the file has been read or no longer exists.
    OptionsFile options(Path("test.ini"));
    options.SetValue("Main", "B", 6);
    EXPECT_EQ(Own(), Main("A\t\t\t = 5\r\nB\t\t\t = 6\r\n"));
}

TEST_F(OptionsFileTest, AppliesThePermissionMode)
{
    OptionsFile options(Path("test.ini"), true, 0604);
    options.SetValue("Main", "A", 5);
    EXPECT_EQ(fs::status(m_Own).permissions(), fs::perms(0604));

    fs::permissions(m_Own, fs::perms(0444));
    test::Unprivileged user(m_Folder / "user");
    options.ClearKey("Main", "A");
    EXPECT_TRUE(fs::exists(m_Own));
}

TEST_F(OptionsFileTest, ToleratesCorruptFiles)
{
    test::Mutate("[Main]\nA=1\nB = 3\nmore\n[ ]\nx=&lf;", [this](const std::string& damaged) {
        Store("user/test.ini", damaged);
        OptionsFile options(Path("test.ini"));
        EXPECT_TRUE(options.HasSection("Main"));
    });
}
