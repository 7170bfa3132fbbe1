// The event commands that a real master runs, and waits for, while it dispatches.

#include <zelk/commandstring.h>

#include "farm/fixture/localfarm.h"

namespace test {
namespace {

TEST(MasterCommands, AUnitIsSentOnlyAfterItsAssignCommandHasSucceeded)
{
    LocalFarm farm;
    farm.StartMaster();
    SimulatedEngine engine(farm.Address(), SimulatedEngine::Describe("Engine"));

    // Fails the first time that it runs.
    const Path journal = farm.Directory() / "journal";
    const String script = "test -e \"$0\"; result=$?; echo assign >> \"$0\"; exit $result";
    const UID job = farm.SubmitScript(
        "1", "exit 0", {{p_JobAssignWorkEvt, JoinCommand({"sh", "-c", script, journal})}});

    const std::shared_ptr<Job> unit = engine.StartNext();
    EXPECT_EQ(farm.CountInJournal("assign"), 2u);
    engine.Finish(*unit);
    EXPECT_EQ(farm.Client().AwaitEnd(job), JobStatus::Complete);
}

}
}
