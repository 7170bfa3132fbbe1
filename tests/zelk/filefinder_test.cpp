#include <gmock/gmock.h>
#include <unistd.h>
#include <zelk/filefinder.h>

#include <filesystem>
#include <fstream>

#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace zelk;
namespace fs = std::filesystem;

namespace {

class FileFinderTest : public Test {
protected:
    FileFinderTest()
    {
        fs::remove_all(m_Folder);
        fs::create_directories(m_Folder / "sub");
        for (const char* name : {"a.log", "b.log", "a.logx", "a[1].log", ".hidden", "plain",
                                 "\"a\"", "..\\elsewhere.log"})
            std::ofstream(m_Folder / name) << name;
        fs::create_directory_symlink("sub", m_Folder / "link");
        fs::create_symlink("nowhere", m_Folder / "dead");
    }

    std::vector<std::string> Find(const char* pattern) const
    {
        std::vector<std::string> names;
        FileFinder finder;
        for (bool found = finder.Find((m_Folder / pattern).string()); found; found = finder.Next())
            names.push_back(fs::path(finder.Name().c_str()).lexically_relative(m_Folder));
        EXPECT_FALSE(finder.Next());
        return names;
    }

    const fs::path m_Folder = test::Folder() + "/finder";
};

}

TEST_F(FileFinderTest, MatchesTheLastComponent)
{
    const struct {
        const char* pattern;
        std::vector<std::string> names;
    } cases[] = {
        {"*.log", {"a.log", "b.log", "a[1].log"}},
        {"?.log", {"a.log", "b.log"}},
        {"a*l*g*", {"a.log", "a.logx", "a[1].log"}},
        {"a[1].*", {"a[1].log"}},
        {"A.log", {}},
        {"a.log", {"a.log"}},
        {"dead", {"dead"}},
        {"missing", {}},
        {"missing/*", {}},
        {"*/a.log", {}},
        {"sub/*", {"sub/.", "sub/.."}},
        {"sub/", {"sub"}},
        {"*",
         {".", "..", "sub", "link", "dead", "a.log", "b.log", "a.logx", "a[1].log", ".hidden",
          "plain", "\"a\""}},
        {"*.*",
         {".", "..", "sub", "link", "dead", "a.log", "b.log", "a.logx", "a[1].log", ".hidden",
          "plain", "\"a\""}},
    };
    for (const auto& c : cases)
        EXPECT_THAT(Find(c.pattern), UnorderedElementsAreArray(c.names)) << c.pattern;
}

TEST_F(FileFinderTest, SearchesTheCurrentDirectory)
{
    const fs::path before = fs::current_path();
    fs::current_path(m_Folder);
    FileFinder finder;
    EXPECT_TRUE(finder.Find("?.logx"));
    EXPECT_EQ(finder.Name(), "a.logx");
    EXPECT_TRUE(finder.Find("/"));
    EXPECT_TRUE(finder.IsDirectory());
    EXPECT_TRUE(finder.Find("/de?"));
    EXPECT_EQ(finder.Name(), "/dev");
    fs::current_path(before);
}

TEST_F(FileFinderTest, DistinguishesDirectoriesFromFiles)
{
    const struct {
        const char* name;
        bool folder;
        bool folderWithDots;
    } cases[] = {
        {"sub", true, true},    {"link", true, true},   {"a.log", false, false},
        {"dead", false, false}, {"sub/?", false, true}, {"sub/??", false, true},
    };
    for (const auto& c : cases) {
        FileFinder finder;
        ASSERT_TRUE(finder.Find((m_Folder / c.name).string())) << c.name;
        EXPECT_EQ(finder.IsDirectory(false), c.folder) << c.name;
        EXPECT_EQ(finder.IsDirectory(true), c.folderWithDots) << c.name;
    }
}

TEST_F(FileFinderTest, ReportsSizeAndTimesInWholeSeconds)
{
    const fs::path file = m_Folder / "plain";
    const auto noon = std::chrono::sys_time<std::chrono::milliseconds>(
        std::chrono::milliseconds(1'589'716'800'750));
    fs::last_write_time(file, std::chrono::file_clock::from_sys(noon));

    FileFinder finder;
    ASSERT_TRUE(finder.Find(file.string()));
    EXPECT_EQ(finder.Size(), 5u);
    EXPECT_EQ(finder.Modified(), Time(2020, 5, 17, 12, 0, 0, 0));
    EXPECT_GT(finder.Created(), finder.Modified());
    EXPECT_GT(finder.Accessed(), finder.Modified());
    finder.Close();
    EXPECT_EQ(finder.Name(), "");
}
