#include "cleanupthread.h"

#include <gmock/gmock.h>

#include <zelk/uid.h>

#include "support/application.h"
#include "support/files.h"
#include "support/sandbox.h"

namespace {

using namespace plonix;
using namespace testing;
using std::chrono::days;
namespace fs = std::filesystem;

class OutputCleanup : public Test {
protected:
    void Create(const fs::path& name, days age) const
    {
        test::Fill(m_Root / name, "output");
        fs::last_write_time(m_Root / name, fs::file_time_type::clock::now() - age);
    }

    /// Returns what is left.
    vector<std::string> CleanUp(const CleanupThread& cleanup, days later = {}) const
    {
        cleanup.CleanUp(m_Root.string(), Time::CurrentTime() + later);
        vector<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator(m_Root))
            names.push_back(entry.path().lexically_relative(m_Root));
        return names;
    }

    const fs::path m_Root = fs::path(test::Folder()) / UID(true).ToString().c_str() / "logs";
};

TEST_F(OutputCleanup, DeletesOldOutputAndTheDirectoriesThatBecomeEmpty)
{
    Create("WorkLogs/old/a.LOG", days(31));
    Create("WorkLogs/mixed/old.log", days(30));
    Create("WorkLogs/mixed/recent.log", days(29));
    Create("WorkLogs/old.txt", days(31));

    EXPECT_THAT(CleanUp(CleanupThread(std::nullopt)),
                UnorderedElementsAre("WorkLogs", "WorkLogs/mixed", "WorkLogs/mixed/recent.log",
                                     "WorkLogs/old.txt"));
}

TEST_F(OutputCleanup, LeavesOtherFilesOfTheLogDirectoryAlone)
{
    Create("syslog.log", days(31));
    Create("WorkLogs/a.log", days(31));
    fs::create_directory(m_Root / "spool");

    EXPECT_THAT(CleanUp(CleanupThread(std::nullopt)),
                UnorderedElementsAre("syslog.log", "spool", "WorkLogs"));
}

TEST_F(OutputCleanup, SkipsSymbolicLinks)
{
    Create("../elsewhere/precious.log", days(31));
    fs::create_directory(m_Root / "WorkLogs");
    fs::create_directory_symlink("../../elsewhere", m_Root / "WorkLogs/directory");
    fs::create_symlink("../../elsewhere/precious.log", m_Root / "WorkLogs/link.log");

    EXPECT_THAT(CleanUp(CleanupThread(std::nullopt), days(100)),
                UnorderedElementsAre("WorkLogs", "WorkLogs/directory", "WorkLogs/link.log"));
    EXPECT_TRUE(fs::exists(m_Root / "WorkLogs/link.log"));
}

TEST_F(OutputCleanup, FollowsTheMasterUnlessTheAgeIsFixed)
{
    Create("WorkLogs/a.log", days(10));

    CleanupThread never(0);
    never.SetDays(7);
    EXPECT_THAT(CleanUp(never), SizeIs(2));

    CleanupThread following(std::nullopt);
    following.SetDays(UINT_MAX);
    EXPECT_THAT(CleanUp(following), SizeIs(2));
    following.SetDays(7);
    EXPECT_THAT(CleanUp(following), ElementsAre("WorkLogs"));
}

}
