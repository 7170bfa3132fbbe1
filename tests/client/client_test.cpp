// The program PlonixGui against a real master, used as a person does.

#include <support/display.h>
#include <zelk/commandstring.h>
#include <zelk/format.h>

#include "farm/fixture/localfarm.h"

namespace test {
namespace {

/// Sends real input to the active window.
void UseDesktop(const vector<String>& commands)
{
    vector<String> command = {"xdotool"};
    command.insert(command.end(), commands.begin(), commands.end());
    Process process;
    process.Start(command);
    process.WaitFor();
    EXPECT_EQ(process.Result(), 0) << JoinCommand(command).c_str();
}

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
    UseDesktop(
        {"search", "--sync", "--onlyvisible", "--name", "PlonixGui", "windowactivate", "--sync"});
    const auto isPaused = [&] { return farm.Client().GetJob(job)->Status() == JobStatus::Paused; };
    int y = 150;
    EXPECT_TRUE(WaitFor([&] {
        y = y < 600 ? y + 12 : 150;
        UseDesktop({"mousemove", "60", SFormat("%d", y), "click", "1", "key", "ctrl+p"});
        return isPaused();
    }));
}

}
}
