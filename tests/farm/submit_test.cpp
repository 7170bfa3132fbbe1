// What the client "submit" does if it loses its connection.

#include <signal.h>
#include <sys/stat.h>

#include <fstream>

#include <support/files.h>
#include <zelk/file.h>

#include "farm/fixture/localfarm.h"

namespace test {
namespace {

constexpr const char* k_Job = "[11111111-0000-0000-0000-000000000000]\nType=Generic\n";

class Submit : public testing::Test {
protected:
    Submit()
    {
        mkfifo(m_File.c_str(), 0600);
        m_Submit.Start();
    }

    LocalFarm m_Farm;
    FarmProgram& m_Master = m_Farm.StartMaster();
    const Path m_File = m_Farm.Directory() / "jobs.pj";
    FarmProgram& m_Submit = m_Farm.AddProgram("submit", {m_File, "-LogMessages"});
};

TEST_F(Submit, ReadsItsFileAgainIfTheConnectionIsLostMeanwhile)
{
    {
        std::ofstream file(m_File.c_str()); // waits for the reader
        m_Master.Kill();
        ASSERT_TRUE(m_Submit.WaitForLog("Clearing all products"));
        File::Delete(m_File);
        Fill(m_File.c_str(), k_Job);
        file << k_Job;
    }
    m_Farm.StartMaster();
    EXPECT_EQ(m_Submit.Result(), 0) << m_Submit.Errors();
    EXPECT_TRUE(m_Farm.Client().GetJob(UID(String(m_Submit.Output()).Trim())));
}

TEST_F(Submit, SucceedsIfItsJobIsDeletedBeforeItConnectsAgain)
{
    {
        std::ofstream file(m_File.c_str()); // waits for the reader
        m_Master.Signal(SIGSTOP);
        file << k_Job;
    }
    UID id;
    ASSERT_TRUE(WaitFor([&] {
        const std::string sent = ContentsOf(m_Submit.Directory() / "run1/MessagesSent.log");
        return id.FromString(String(sent).RightFirst("parent {").Left(36));
    }));
    m_Submit.Signal(SIGSTOP);
    m_Master.Kill();

    m_Farm.StartMaster();
    const std::shared_ptr<Job> job = m_Farm.NewScript("1", "exit 0");
    job->SetID(id);
    ASSERT_TRUE(m_Farm.Client().Submit(job));
    m_Farm.Client().Send(DeleteJobMsg::Create(id));
    ASSERT_TRUE(WaitFor([&] { return !m_Farm.Client().GetJob(id); }));
    m_Submit.Signal(SIGCONT);
    EXPECT_EQ(m_Submit.Result(), 0) << m_Submit.Errors();
    EXPECT_EQ(m_Submit.Output(), id.ToString() + "\n");
}

}
}
