// The notifier Vivizu against a real master.

#include "farm/fixture/localfarm.h"
#include "support/bytes.h"
#include "support/display.h"

namespace test {
namespace {

/// Returns a rule store that Vivizu's first version wrote. It holds one rule: when a job has finished
/// and its name begins with "shot", add its name to the file.
std::string StoreWithRule(const Path& file)
{
    constexpr int startsWith = 3, jobFinished = 6, saveTheJob = 4;
    return Fields(0u, 1, /*version=*/0u, false, "Name", startsWith, "Shot", jobFinished, false,
                  saveTheJob, 4u, "SaveFilename", file.c_str(), "SaveCustom", "1", "SaveAppend",
                  "1", "SaveCustomFormat", "$(Name) is complete");
}

TEST(Vivizu, RunsTheRulesOfAnEarlierVersion)
{
    LocalFarm farm;
    FarmProgram& vivizu = farm.AddProgram("Vivizu", {"-LogFileLevel", "6"});
    if (!File::Exists(vivizu.ProgramFile()))
        GTEST_SKIP() << "The graphical programs have not been built";
    StartDisplay();
    farm.StartMaster();
    farm.StartWorker();

    const Path saved = farm.Directory() / "saved/jobs.txt";
    std::ofstream((vivizu.OptionsDirectory() / "Notifications.dat").c_str(), std::ios::binary)
        << StoreWithRule(saved);
    vivizu.Start();
    ASSERT_TRUE(vivizu.WaitForLog("New Engine"));

    for (const char* name : {"shot-a", "other", "shot-b"}) {
        const UID job = farm.SubmitScript("1-2", "exit 0", {{p_Name, name}});
        EXPECT_EQ(farm.Client().AwaitEnd(job), JobStatus::Complete);
    }
    EXPECT_TRUE(WaitFor([&] {
        return ContentsOf(saved) == "shot-a is complete\r\nshot-b is complete\r\n";
    })) << ContentsOf(saved);
    EXPECT_EQ(vivizu.Stop(), 0);
}

}
}
