#include <gmock/gmock.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "support/print.h"
#include "support/sample.h"

using namespace zelk;
using test::ReadFile;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

/// Runs the sample program in a mount namespace with a private unit directory and a fake
/// `systemctl`.
class ServiceTest : public testing::Test {
protected:
    void SetUp() override
    {
        std::filesystem::create_directories(m_Units);
        std::filesystem::create_directories(m_Folder + "/bin");
        const std::string systemctl = m_Folder + "/bin/systemctl";
        std::ofstream(systemctl) << "#!/bin/sh\n"
                                    "folder=$(dirname \"$0\")\n"
                                    "echo \"$*\" >> $folder/requests\n"
                                    "case \"$*\" in *ActiveState*) cat $folder/state;; esac\n"
                                    "test ! -e $folder/absent\n";
        std::filesystem::permissions(systemctl, std::filesystem::perms::owner_all);

        if (Run({"--version"}) != 0)
            GTEST_SKIP() << "Only root can bind-mount over /etc/systemd/system";
    }

    int Run(const vector<String>& switches)
    {
        const vector<String> starter{"unshare", "--mount", "sh", "-c",
                                     "mount --bind " + m_Units + " /etc/systemd/system && PATH="
                                         + m_Folder + "/bin:$PATH exec \"$0\" \"$@\""};
        test::Sample sample(switches, starter);
        const int result = sample.Result();
        m_Errors = sample.Errors();
        return result;
    }

    /// Returns and clears the recorded calls of `systemctl`.
    std::string Requests()
    {
        const std::string text = ReadFile(m_Folder + "/bin/requests");
        std::filesystem::remove(m_Folder + "/bin/requests");
        return text;
    }
    void SetState(const char* state) { std::ofstream(m_Folder + "/bin/state") << state; }

    const std::string m_Folder = test::Folder() + "/service";
    const std::string m_Units = m_Folder + "/units";
    const std::string m_Unit = m_Units + "/sample.service";
    std::string m_Errors;
};

/// Returns the contents of the log file that a startup failure message refers to.
std::string NamedLog(const std::string& errors)
{
    const size_t begin = errors.find("\t/") + 1;
    return ReadFile(errors.substr(begin, errors.find('\n', begin) - begin));
}

}

TEST_F(ServiceTest, InstallsACorrectlyQuotedUnit)
{
    ASSERT_EQ(Run({"first \"one\"", "-InstallService", "-Name", "The", "100%", "-Password",
                   "geheim", "-User", "root", "-Path", "C:\\$HOME\\a b", "%h"}),
              0)
        << m_Errors;

    const std::string unit = ReadFile(m_Unit);
    EXPECT_THAT(unit, HasSubstr("\nDescription=The 100%%\n"));
    EXPECT_THAT(unit, HasSubstr("\nAfter=network-online.target remote-fs.target\n"));
    EXPECT_THAT(unit, HasSubstr("\nUser=root\n"));
    EXPECT_THAT(
        unit, HasSubstr("\nExecStart=:\"" + test::Program("sample") + "\" \"first \\\"one\\\"\" "));
    EXPECT_THAT(unit, HasSubstr(" \"-Path\" \"C:\\\\$HOME\\\\a b\" \"%%h\" -Service\n"));
    EXPECT_THAT(unit, Not(HasSubstr("geheim")));
    EXPECT_THAT(Requests(), HasSubstr("enable sample.service\n"));

    const std::string complaints = m_Folder + "/complaints";
    EXPECT_EQ(system(("systemd-analyze verify " + m_Unit + " >" + complaints + " 2>&1").c_str()),
              0);
    EXPECT_EQ(ReadFile(complaints), "");

    EXPECT_EQ(Run({"-InstallService"}), EEXIST);
    EXPECT_THAT(m_Errors, HasSubstr("Could not create new service: File exists: /etc/"));
    EXPECT_EQ(Run({"-InstallService", "-User", "no one"}), ENOENT);
    EXPECT_THAT(m_Errors, HasSubstr("No such user: no one"));
    EXPECT_EQ(ReadFile(m_Unit), unit);

    EXPECT_EQ(Run({"-RemoveService"}), 0);
    EXPECT_FALSE(std::filesystem::exists(m_Unit));
    EXPECT_THAT(Requests(), HasSubstr("disable sample.service\n"));
    EXPECT_EQ(Run({"-RemoveService"}), ENOENT);
}

TEST_F(ServiceTest, StartsAndStopsTheServiceAndWaits)
{
    SetState("active\n");
    EXPECT_EQ(Run({"-StartDaemon", "-Wait", "1"}), 0);
    EXPECT_THAT(Requests(), HasSubstr("start --no-block sample.service\n"));

    EXPECT_EQ(Run({"-StopService"}), 0);
    EXPECT_THAT(Requests(), HasSubstr("stop --no-block sample.service\n"));

    SetState("deactivating\n");
    EXPECT_EQ(Run({"-StopService", "-Wait", "1"}), 98);
    EXPECT_THAT(m_Errors, HasSubstr("The executable failed to start."));
    EXPECT_THAT(NamedLog(m_Errors), HasSubstr("Timed out waiting for service to stop: 3"));
}

TEST_F(ServiceTest, ReportsAMissingServiceManager)
{
    std::ofstream(m_Folder + "/bin/absent");
    for (const char* command :
         {"-InstallService", "-RemoveService", "-StartService", "-StopService"}) {
        EXPECT_EQ(Run({command}), 98) << command;
        EXPECT_THAT(NamedLog(m_Errors), HasSubstr("Could not connect to service manager"));
    }
    EXPECT_TRUE(std::filesystem::is_empty(m_Units));
    std::filesystem::remove(m_Folder + "/bin/absent");
}
