#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <zelk/instream.h>
#include <zelk/process.h>
#include <zelk/singleinstancer.h>

#include <filesystem>
#include <fstream>

#include "support/application.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace zelk;
namespace fs = std::filesystem;

namespace {

/// A child process that holds the lock until it is killed or asked to exit.
class Holder {
public:
    explicit Holder(const Path& file) : m_Program(Process::k_InputPipe | Process::k_OutputPipe)
    {
        m_Program.Start({test::Program("fileworker"), "lock", file});
    }
    ~Holder() { m_Program.Kill(); }

    bool Owns()
    {
        InStream answer;
        answer.Attach(m_Program.OutputPipe());
        return answer.Line() == "owned";
    }

    void Release()
    {
        m_Program.InputPipe()->CeaseUsing();
        m_Program.WaitFor();
    }

    void Kill() { m_Program.Kill(); }

private:
    Process m_Program;
};

class SingleInstancerTest : public Test {
protected:
    SingleInstancerTest() { fs::remove(m_File.c_str()); }

    void Store(const std::string& text) const { test::Fill(m_File.c_str(), text); }
    std::string Content() const { return test::Content(m_File.c_str()); }

    const std::string m_Self = std::to_string(getpid()) + "\r\n";
    const Path m_File = test::Folder() + "/test.lock";
};

}

TEST_F(SingleInstancerTest, HoldsTheLockUntilDestroyed)
{
    {
        SingleInstancer lock;
        EXPECT_THROW(lock.Owned(), Exception);
        EXPECT_TRUE(lock.Create(m_File));
        EXPECT_TRUE(lock.Owned());
        EXPECT_EQ(Content(), m_Self);
        EXPECT_EQ(fs::status(m_File.c_str()).permissions(), fs::perms(0666));

        SingleInstancer second; // in the same process
        EXPECT_TRUE(second.Create(m_File));
        second.Release();
        EXPECT_THROW(second.Owned(), Exception);
        EXPECT_EQ(Content(), m_Self);
    }
    EXPECT_FALSE(fs::exists(m_File.c_str()));
}

TEST_F(SingleInstancerTest, TakesOverStaleFiles)
{
    const pid_t ended = fork();
    if (ended == 0)
        _exit(0);
    siginfo_t info;
    waitid(P_PID, ended, &info, WEXITED | WNOWAIT);

    const std::string texts[] = {"",
                                 "text",
                                 "0",
                                 "-1\r\n",
                                 "4999999\r\n",
                                 "99999999999",
                                 m_Self + "x",
                                 std::to_string(ended)};
    for (const std::string& text : texts) {
        Store(text);
        SingleInstancer lock;
        EXPECT_TRUE(lock.Create(m_File)) << text;
        EXPECT_EQ(Content(), m_Self) << text;
    }
    waitpid(ended, nullptr, 0);
}

TEST_F(SingleInstancerTest, RespectsAnOwnerThatOnlyWroteItsID)
{
    const std::string parent = std::to_string(getppid()) + "\r\n";
    Store(parent);
    {
        SingleInstancer lock;
        EXPECT_FALSE(lock.Create(m_File));
        EXPECT_FALSE(lock.Owned());
        EXPECT_THAT(test::Logged(), HasSubstr("Cannot start multiple instances of test. "));
    }
    EXPECT_EQ(Content(), parent);

    // A process that started after the file was written cannot be its owner.
    fs::last_write_time(m_File.c_str(), fs::file_time_type::clock::now() - std::chrono::years(2));
    SingleInstancer lock;
    EXPECT_TRUE(lock.Create(m_File));
}

TEST_F(SingleInstancerTest, OnlyOneProcessGetsTheLock)
{
    Store("4999999\r\n"); // a stale file
    for (int round = 0; round < 5; ++round) {
        std::list<Holder> holders;
        for (int i = 0; i < 8; ++i)
            holders.emplace_back(m_File);
        Holder* owner = nullptr;
        for (Holder& holder : holders) {
            if (!holder.Owns())
                continue;
            EXPECT_FALSE(owner) << "two programs hold the lock";
            owner = &holder;
        }
        ASSERT_TRUE(owner);

        SingleInstancer lock;
        EXPECT_FALSE(lock.Create(m_File));
        std::ofstream(m_File.c_str()) << m_Self; // a process in another container may have our ID
        EXPECT_FALSE(lock.Create(m_File));
        if (round % 2 == 0) {
            owner->Kill();
            EXPECT_TRUE(fs::exists(m_File.c_str()));
        } else {
            owner->Release();
            EXPECT_FALSE(fs::exists(m_File.c_str()));
        }
        EXPECT_TRUE(lock.Create(m_File));
    }
}

TEST_F(SingleInstancerTest, ThrowsIfTheFileCannotBeOpened)
{
    SingleInstancer lock;
    EXPECT_THROW(std::ignore = lock.Create(test::Folder() + "/missing/test.lock"), FileException);
    fs::create_symlink("somewhere", m_File.c_str());
    EXPECT_THROW(std::ignore = lock.Create(m_File), FileException);
    EXPECT_THROW(lock.Owned(), Exception);
}

TEST_F(SingleInstancerTest, ToleratesCorruptFiles)
{
    test::Mutate(std::to_string(getppid()) + "\r\n", [this](const std::string& damaged) {
        Store(damaged);
        std::ignore = SingleInstancer().Create(m_File);
    });
}
