// The notifier Vivizu against a real master.

#include "farm/fixture/localfarm.h"
#include "support/bytes.h"
#include "support/display.h"

namespace test {
namespace {

/// The numbers that Vivizu's first version gave to events.
enum Event { k_WorkFailed = 5, k_JobFinished = 6 };

class Vivizu : public testing::Test {
protected:
    void SetUp() override
    {
        if (!File::Exists(m_Vivizu.ProgramFile()))
            GTEST_SKIP() << "The graphical programs have not been built";
        StartDisplay();
        m_Farm.StartMaster();
        m_Farm.StartWorker();
    }

    /// Returns once Vivizu knows the farm. It has a rule store of its first version, which holds one
    /// rule: when the event happens to something whose name begins with `name`, add the line to a file.
    void Start(Event event, const char* name, const char* line)
    {
        constexpr int startsWith = 3, saveTheJob = 4;
        std::ofstream((m_Vivizu.OptionsDirectory() / "Notifications.dat").c_str(), std::ios::binary)
            << Fields(0u, 1, /*version=*/0u, false, "Name", startsWith, name, int{event}, false,
                      saveTheJob, 4u, "SaveFilename", m_Saved.c_str(), "SaveCustom", "1",
                      "SaveAppend", "1", "SaveCustomFormat", line);
        m_Vivizu.Start();
        ASSERT_TRUE(m_Vivizu.WaitForLog("New Engine"));
    }

    void ExpectSaved(const std::string& lines) const
    {
        EXPECT_TRUE(WaitFor([&] { return ContentsOf(m_Saved) == lines; })) << ContentsOf(m_Saved);
    }

    LocalFarm m_Farm;
    FarmProgram& m_Vivizu = m_Farm.AddProgram("Vivizu", {"-LogFileLevel", "6"});
    const Path m_Saved = m_Farm.Directory() / "saved/jobs.txt";
};

TEST_F(Vivizu, RunsTheRulesOfAnEarlierVersion)
{
    Start(k_JobFinished, "Shot", "$(Name) is complete");
    for (const char* name : {"shot-a", "other", "shot-b"}) {
        const UID job = m_Farm.SubmitScript("1-2", "exit 0", {{p_Name, name}});
        EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
    }
    ExpectSaved("shot-a is complete\r\nshot-b is complete\r\n");
    EXPECT_EQ(m_Vivizu.Stop(), 0);
}

TEST_F(Vivizu, ReportsTheFailureOfWorkThatWasRunningBefore)
{
    const String script = "wait " + m_Farm.Directory() / "released";
    const UID job = m_Farm.SubmitScript("1", script + "; exit 3", {{p_FailureLimit, "1"}});
    m_Farm.Client().AwaitJob(job,
                             [](const Job& now) { return now.Status() == JobStatus::InProgress; });
    Start(k_WorkFailed, "0001", "$(Name) $(Status)");

    m_Farm.Touch("released");
    ExpectSaved("0001 5\r\n");
}

}
}
