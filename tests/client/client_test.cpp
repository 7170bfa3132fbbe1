// The program PlonixGui against a real master, used as a person does.

#include <support/display.h>
#include <zelk/format.h>

#include "client/desktop.h"
#include "farm/fixture/localfarm.h"

namespace test {
namespace {

TEST(Client, PausesAJobOfTheFarm)
{
    StartDisplay();
    LocalFarm farm;
    farm.StartMaster();
    const UID job = farm.SubmitScript("1", "exit 0"); // which waits for an engine

    vector<String> arguments;
    for (const char* component : {"Master", "Engine", "Vivizu", "Ramparo", "Vistoral"})
        arguments.insert(arguments.end(), {String("-Start") + component, "0"});
    FarmProgram& client = farm.AddProgram("PlonixGui", arguments);
    client.Start();

    // Wherever the list is in the window, a click selects the job, and Ctrl+P pauses it.
    const auto isPaused = [&] { return farm.Client().GetJob(job)->Status() == JobStatus::Paused; };
    int y = 150;
    EXPECT_TRUE(WaitFor([&] {
        y = y < 600 ? y + 12 : 150;
        // The title tells the window from its tooltips.
        UseDesktop({"search", "--sync", "--onlyvisible", "--name", "PlonixGui - ", "mousemove",
                    "--window", "%1", "60", SFormat("%d", y), "click", "1", "sleep", "0.3"});
        // After a search, this would not go through the window that has the focus.
        UseDesktop({"key", "ctrl+p"});
        return isPaused();
    }));
}

}
}
