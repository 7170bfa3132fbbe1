// The graphical client on a large farm, driven with real input on a private display.

#include <plonix/clientmessages.h>
#include <plonix/jobnames.h>
#include <plonix/workmessages.h>
#include <support/display.h>

#include "../farm/jobs.h"
#include "../farm/measuring.h"
#include "../farm/swarm.h"
#include "../farm/workloads.h"
#include "responsetime.h"

namespace bench {
namespace {

constexpr size_t k_Jobs = 50'000;
constexpr size_t k_RunningJobs = 100;
constexpr size_t k_Units = 5'000;
constexpr size_t k_Engines = 1'200;

/// Stores jobs with different names, priorities and creators, most of which are finished.
void StoreJobs(LocalFarm& farm)
{
    const String tomorrow =
        SFormat("%lld", (Time::CurrentTime() + std::chrono::days(1)).TotalMilliseconds());

    farm.StartMaster();
    const auto submit = [&](const char* name, const char* creator, int priority, OptionMap values) {
        values.insert(
            {{p_Name, name}, {p_Creator, creator}, {p_Priority, SFormat("%d", priority)}});
        return Submit(farm, Frames(100), values);
    };
    const UID finished[] = {submit("########_comp", "anna", 60, {}),
                            submit("crowd_########", "ben", 40, {}),
                            submit("fx_########", "carla", 50, {})};
    {
        const Swarm engine(farm.Address(), Swarm::Kind::Engine, 1);
        for (const UID& job : finished)
            farm.Client().AwaitEnd(job);
    }
    const UID waiting[] = {submit("light_########", "anna", 70, {{p_StartAfter, tomorrow}}),
                           submit("########_preview", "dora", 80, {{p_StartAfter, tomorrow}})};
    farm.Master().Stop();

    for (const UID& job : finished)
        StoreCopies(farm, job, k_Jobs * 3 / 10);
    for (const UID& job : waiting)
        StoreCopies(farm, job, k_Jobs / 20);
}

/// Returns once all units run.
void StartUnits(LocalFarm& farm, const Swarm& engines)
{
    for (size_t i = 0; i < k_RunningJobs; ++i) {
        Submit(farm, Frames(10'000),
               {{p_Name, SFormat("shot_%03zu", i)},
                {p_UsageLimit, SFormat("%zu", k_Units / k_RunningJobs)}});
    }
    if (!WaitFor([&] { return engines.Received()[StartWorkMsg::TYPE()].frames >= k_Units; }))
        throw std::runtime_error("The units do not start");
}

unsigned long AwaitWindow(const char* title)
{
    // "--sync" would wait for half a second between two attempts.
    return std::stoul(RunShell(
        SFormat("until xdotool search --onlyvisible --name '%s'; do sleep 0.01; done", title)));
}

/// Sends real input to the view "Overview", which shows units of work at the top, then jobs, then
/// engines. The window fills the display.
void UseClient(Seconds time)
{
    constexpr const char* k_Inputs[] = {
        // scroll with the wheel and with the scroll bar
        "mousemove 300 560 click --repeat 40 --delay 25 5",
        "mousemove 946 490 mousedown 1 mousemove_relative --sync 0 40 sleep 0.1 "
        "mousemove_relative --sync 0 60 sleep 0.1 mousemove_relative --sync 0 40 mouseup 1",
        "mousemove 300 250 click --repeat 40 --delay 25 5",
        // sort the jobs by priority, progress, status and name, each in both directions
        "mousemove 350 452 click 1 sleep 0.7 click 1 sleep 0.7",
        "mousemove 500 452 click 1 sleep 0.7 click 1 sleep 0.7",
        "mousemove 650 452 click 1 sleep 0.7 click 1 sleep 0.7",
        "mousemove 80 452 click 1 sleep 0.7 click 1 sleep 0.7",
        // filter
        "mousemove 14 131 click 1 sleep 0.7 mousemove 300 131 click 1 type --delay 150 comp",
        "sleep 0.5 key --delay 150 --repeat 4 BackSpace sleep 0.5 mousemove 14 131 click 1",
        // select with the keyboard, and a range of some thousand jobs
        "mousemove 300 560 click 1 sleep 0.5 key --delay 50 --repeat 20 Down",
        "mousemove 946 490 mousedown 1 mousemove_relative --sync 0 20 mouseup 1 sleep 0.3 "
        "mousemove 300 560 keydown Shift click 1 keyup Shift sleep 1 click 1 sleep 0.5",
    };

    for (const auto end = Clock::now() + time; Clock::now() < end;) {
        for (const char* input : k_Inputs)
            RunShell(SFormat("xdotool %s", input));
    }
}

/// Selects the first job, and then all up to the last.
void SelectAllJobs()
{
    RunShell("xdotool mousemove 300 470 click 1 key Home sleep 0.5 click 1 sleep 0.5 "
             "key End sleep 0.5 mousemove 300 560 keydown Shift click 1 keyup Shift sleep 3");
}

void SelectAllEngines()
{
    RunShell("xdotool mousemove 300 800 click 1 key Home sleep 0.5 mousemove 300 780 click 1 "
             "sleep 0.5 key End sleep 0.5 mousemove 300 850 keydown Shift click 1 keyup Shift "
             "sleep 1");
}

/// Opens the menu of the jobs, and the others from there.
void OpenMenus()
{
    RunShell("xdotool key alt+j sleep 1 key --delay 700 --repeat 5 Right sleep 1 "
             "key Escape sleep 0.2 key Escape sleep 1");
}

void PrintAnswers(const String& workload, Seconds target, ResponseTime& response)
{
    const ResponseTime::Longest longest = response.Take();
    Print({.workload = workload,
           .target = SFormat("%.0f ms", target / 1ms),
           .result = longest.ToString(),
           .met = longest.IsWithin(target)});
}

/// Returns the part of one core that the program uses.
double MeasureLoad(const FarmProgram& program, Seconds time)
{
    const Usage before(program);
    const Clock::time_point start = Clock::now();
    std::this_thread::sleep_for(time);
    return (Usage(program).cpu - before.cpu) / (Clock::now() - start);
}

/// Returns the window, once everything has arrived.
unsigned long MeasureStart(FarmProgram& client)
{
    constexpr Seconds k_Tick = 250ms; // in which lists show what has arrived

    const Clock::time_point start = Clock::now();
    client.Start();
    const unsigned long window = AwaitWindow("PlonixGui - ");
    ResponseTime::AwaitPainting(window);
    ResponseTime::AwaitAnswer(window);
    const Seconds starting = Clock::now() - start;
    Print({.workload = "client can be used after its start",
           .target = "1 s",
           .result = SFormat("%.2f s", starting.count()),
           .baseline = SFormat("%.2f s of CPU", Usage(client).cpu.count()),
           .met = starting <= 1s});

    ResponseTime response(client, window);
    if (!client.WaitForLog("Received all data from Master"))
        throw std::runtime_error("The client does not receive the farm");
    const Seconds loading = Clock::now() - start + k_Tick;
    Print({.workload = "shows 50,000 jobs, 1,200 engines, 5,000 units",
           .target = "3 s",
           .result = SFormat("%.1f s", loading.count()),
           .baseline = SFormat("%.1f s of CPU", Usage(client).cpu.count()),
           .met = loading <= 3s});
    std::this_thread::sleep_for(5s);
    PrintAnswers("its slowest answer while they arrive", 50ms, response);
    return window;
}

void MeasureIdleClient(const FarmProgram& client, const Swarm& engines)
{
    const size_t finished = engines.FinishedUnits();
    const double load = MeasureLoad(client, 30s);
    Print({.workload = "its processor time while nobody uses it",
           .target = "25 % of a core",
           .result = SFormat("%.0f %%", 100 * load),
           .baseline = SFormat("%.0f units start and end a second",
                               (engines.FinishedUnits() - finished) / 30.),
           .met = load <= 0.25});
}

void MeasureUse(ResponseTime& response)
{
    UseClient(1min);
    PrintAnswers("its slowest answer in a minute of use", 100ms, response);

    SelectAllJobs();
    response.Take();
    OpenMenus();
    PrintAnswers("opening menus for 50,000 selected jobs", 100ms, response);
    RunShell("xdotool key ctrl+Up sleep 2");
    PrintAnswers("raising their priority", 500ms, response);

    SelectAllEngines();
    const Seconds opening = TimeOf([] {
        RunShell("xdotool key alt+e");
        ResponseTime::AwaitAnswer(AwaitWindow("Configure Engine"));
    });
    Print({.workload = "opening the settings of 1,200 engines",
           .target = "1 s",
           .result = SFormat("%.2f s", opening.count()),
           .met = opening <= 1s});
}

}

void MeasureClient(const Options&)
{
    LocalFarm farm;
    StoreJobs(farm);
    farm.StartMaster();
    const Swarm engines(farm.Address(), Swarm::Kind::SlowEngine, k_Engines);
    StartUnits(farm, engines);

    StartDisplay();
    FarmProgram& client = farm.AddProgram("PlonixGui",
                                          {"-StartMaster", "0", "-StartEngine", "0", "-StartVivizu",
                                           "0", "-StartRamparo", "0", "-StartVistoral", "0"});
    client.SetOption("Window", "IsMaximized", "1");
    const unsigned long window = MeasureStart(client);
    MeasureIdleClient(client, engines);
    ResponseTime response(client, window);
    MeasureUse(response);

    const Usage usage(client);
    Print({.workload = "its memory after that",
           .target = "400 MB",
           .result = SFormat("%.0f MB", usage.megabytes),
           .baseline = SFormat("peak %.0f MB", usage.peakMegabytes),
           .met = usage.megabytes <= 400});
    farm.Master().Kill();
}

}
