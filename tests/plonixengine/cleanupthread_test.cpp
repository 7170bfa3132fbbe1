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

TEST_F(OutputCleanup, DeletesOldLogsAndTheDirectoriesThatBecomeEmpty)
{
    Create("work/old/a.LOG", days(31));
    Create("work/mixed/old.log", days(30));
    Create("work/mixed/recent.log", days(29));
    Create("old.txt", days(31));

    EXPECT_THAT(CleanUp(CleanupThread(std::nullopt)),
                UnorderedElementsAre("work", "work/mixed", "work/mixed/recent.log", "old.txt"));
}

TEST_F(OutputCleanup, SkipsOpenLogsAndSymbolicLinks)
{
    Create("../elsewhere/precious.log", days(31));
    const Log open((m_Root / "open.log").string(), LogLevel::Info, /*eraseOld=*/false);
    fs::create_directory_symlink("../elsewhere", m_Root / "directory");
    fs::create_symlink("../elsewhere/precious.log", m_Root / "link.log");

    EXPECT_THAT(CleanUp(CleanupThread(std::nullopt), days(100)),
                UnorderedElementsAre("open.log", "directory", "link.log"));
    EXPECT_TRUE(fs::exists(m_Root / "link.log"));
}

TEST_F(OutputCleanup, FollowsTheMasterUnlessTheAgeIsFixed)
{
    Create("a.log", days(10));

    CleanupThread never(0);
    never.SetDays(7);
    EXPECT_THAT(CleanUp(never), SizeIs(1));

    CleanupThread following(std::nullopt);
    following.SetDays(UINT_MAX);
    EXPECT_THAT(CleanUp(following), SizeIs(1));
    following.SetDays(7);
    EXPECT_THAT(CleanUp(following), IsEmpty());
}

}
