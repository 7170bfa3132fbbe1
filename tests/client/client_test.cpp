// The program PlonixGui against a real farm, used as a person does.

#include <csignal>

#include <plonix/distributornames.h>
#include <plonix/enginenames.h>
#include <plonix/infomessages.h>
#include <plonix/jobfile.h>
#include <support/display.h>
#include <support/sandbox.h>

#include "client/fixture/desktop.h"
#include "farm/fixture/localfarm.h"

namespace test {
namespace {

constexpr const char* k_MainWindow = "PlonixGui - ";

// Where the tests click. If the layout of a window has changed, measure the new point in a picture of
// it; docs/development.md says how to take one.

constexpr Point k_BelowLastRow{100, 400}; // of a list in the main window
constexpr Point k_JobName{380, 150}; // the value in a job window
constexpr Point k_Submit{666, 56}; // the button of a job window
constexpr Point k_FirstRun{60, 178}; // of a job's history
constexpr Point k_UseGPUs{264, 442}; // the field in the engine window

/// The client's views that show a single list.
enum class View { Engines = 2, Jobs = 3 };

/// A farm and its client, on a private display. All windows have the size of their first start.
class Client : public testing::Test {
protected:
    Client()
    {
        StartDisplay();
        m_Farm.StartMaster();

        vector<String> arguments;
        for (const char* component : {"Master", "Engine", "Vivizu", "Ramparo", "Vistoral"})
            arguments.insert(arguments.end(), {String("-Start") + component, "0"});
        m_Client = &m_Farm.AddProgram("PlonixGui", arguments);
        // At its first start, the client of a machine with a name such as "node1" shows no farm.
        m_Client->SetOption("Configuration", "Version", "1");
        m_Client->SetOption("Confirm", "ConfirmClose", "1");
    }

    /// Returns once the client shows the farm.
    void StartClient(View view = View::Jobs)
    {
        m_Client->SetOption("Window", "View", std::to_string(static_cast<int>(view)));
        m_Client->Start();
        ASSERT_TRUE(m_Client->WaitForLog("Updated default Engine settings"));
        ActivateWindow(k_MainWindow);
    }

    /// Selects the first row of the main window's list, and presses the keys until `done`.
    static void PressOnFirstRow(const String& keys, const std::function<bool()>& done)
    {
        RepeatUntil(done, [&] {
            ActivateWindow(k_MainWindow);
            Click(k_BelowLastRow);
            Press("Down");
            Press(keys);
        });
    }

    void ChangeStatus(const UID& job, const String& keys, int status)
    {
        PressOnFirstRow(keys, [&] { return m_Farm.Client().GetJob(job)->Status() == status; });
    }

    // Submitting

    /// The next job window starts with the values of this job.
    void SetLastJob(const std::shared_ptr<Job>& job)
    {
        const Path directory = m_Client->Directory() / "user/PlonixGui";
        directory.MakeDir();
        JobFile file(directory / "LastJob.pj", /*readNow=*/false);
        file.push_back(job);
        file.SaveJobs();
        m_Client->SetOption("LastJob", p_Type, job->Type().ToString());
    }

    /// Opens a job window and changes the name there.
    static void FillInJob(const String& name)
    {
        ActivateWindow(k_MainWindow);
        Press("ctrl+n");
        ActivateWindow("New Job: Job");
        // The first click can come before the layout of the new window is complete.
        RepeatUntil([&] { return IsWindowOpen("New Job: " + name); },
                    [&] {
                        Click(k_JobName);
                        TypeOver(name);
                        Press("Tab");
                    });
    }

    static void ClickSubmit() { Click(k_Submit); }

    /// Returns null if the master has no such job.
    std::shared_ptr<Job> FindJob(const std::function<bool(const Job&)>& matches)
    {
        const auto request = GetJobInfoMsg::Create();
        request->AddAll();
        for (const auto& message : m_Farm.Client().Ask(request, EndJobInfoMsg::TYPE())) {
            if (message->Type() == JobMsg::TYPE() && matches(*JobMsg::From(message)->m_Job))
                return JobMsg::From(message)->m_Job;
        }
        return nullptr;
    }

    std::shared_ptr<Job> AwaitJob(const String& name)
    {
        std::shared_ptr<Job> job;
        EXPECT_TRUE(WaitFor([&] {
            job = FindJob([&](const Job& found) { return found.Name() == name; });
            return job != nullptr;
        }));
        return job;
    }

    LocalFarm m_Farm;
    FarmProgram* m_Client;
};

TEST_F(Client, SubmitsAJobAndFollowsItToItsEnd)
{
    m_Farm.StartWorker();
    SetLastJob(m_Farm.NewScript("1-3", "wait " + m_Farm.Directory() / "go"));
    StartClient();
    FillInJob("shot-010");
    ClickSubmit();

    ActivateWindow("Edit Job: shot-010");
    const std::shared_ptr<Job> job = AwaitJob("shot-010");
    ASSERT_TRUE(job);
    m_Farm.Touch("go");
    ActivateWindow("New Job: shot-010"); // a finished job cannot be edited
    EXPECT_EQ(m_Farm.Client().AwaitEnd(job->ID()), JobStatus::Complete);
    for (const char* frame : {"end 1", "end 2", "end 3"})
        EXPECT_EQ(m_Farm.CountInJournal(frame), 1u) << frame;
}

TEST_F(Client, PausesAndResumesAJob)
{
    const UID job = m_Farm.SubmitScript("1", "exit 0"); // which waits for an engine
    StartClient();
    ChangeStatus(job, "ctrl+p", JobStatus::Paused);
    ChangeStatus(job, "ctrl+u", JobStatus::Pending);
}

TEST_F(Client, RequeuesAFailedFrame)
{
    SimulatedEngine engine(m_Farm.Address(), SimulatedEngine::Describe("engine"));
    const UID job = m_Farm.SubmitScript("7-8", "exit 0");
    engine.Finish(*engine.StartNext(), JobStatus::Unsuccessful);
    StartClient();
    ChangeStatus(job, "ctrl+p", JobStatus::Paused);
    Press("ctrl+h");

    ActivateWindow("Job History - ");
    Press("ctrl+u");
    std::shared_ptr<Job> requeued;
    const auto isRequeued = [&] {
        requeued = FindJob([&](const Job& found) { return found.ID() != job; });
        return requeued != nullptr;
    };
    // Until the window has received the history, the menu lacks the command.
    RepeatUntil(isRequeued, [] {
        Click(k_FirstRun, /*button=*/3);
        for (const char* key : {"Down", "Down", "Down", "Down", "Down", "Return"})
            Press(key);
    });
    EXPECT_EQ(requeued->Get(p_Range), "7");
    EXPECT_EQ(m_Farm.Client().GetJob(job)->Status(), JobStatus::Paused)
        << "the main window has taken a key of another window";
}

TEST_F(Client, EditsAnEngine)
{
    const SimulatedEngine engine(m_Farm.Address(), SimulatedEngine::Describe("engine"));
    const auto get = [&](const char* name) {
        return m_Farm.Client().GetEngine(engine.ID())->Get(name);
    };
    StartClient(View::Engines);
    PressOnFirstRow("alt+d", [&] { return get(p_Enabled) == k_No; });
    Press("alt+e");

    ActivateWindow("Configure Engine: engine");
    Click(k_UseGPUs);
    TypeOver("=1");
    Press("Return");
    EXPECT_TRUE(WaitFor([&] { return get(p_UseGPUs) == "=1"; }));
    EXPECT_EQ(get(p_Enabled), k_No);
}

TEST_F(Client, KeepsJobsWhenTheMasterIsLost)
{
    SetLastJob(m_Farm.NewScript("1", "exit 0"));
    StartClient();
    FillInJob("sent");
    FillInJob("half-filled");

    // The master dies before it reads the job.
    m_Farm.Disconnect();
    m_Farm.Master().Signal(SIGSTOP);
    ActivateWindow("New Job: sent");
    ClickSubmit();
    ActivateWindow("Edit Job: sent");
    m_Farm.Master().Kill();
    m_Farm.StartMaster();
    AwaitJob("sent");
    EXPECT_TRUE(IsWindowActive("Edit Job: sent")) << "the user's next key went to another window";

    ActivateWindow("New Job: half-filled");
    ClickSubmit();
    AwaitJob("half-filled");
}

TEST_F(Client, StopsItsWorkerWhenTheDisplayDisappears)
{
    vector<String>& arguments = m_Client->Arguments();
    *std::next(std::ranges::find(arguments, "-StartEngine")) = "1";
    // Part of the name by which the client addresses its worker.
    arguments.insert(arguments.end(), {"-MasterPort", std::to_string(FreePort())});
    StartClient();
    const auto isOnline = [&] {
        const std::optional<Engine> engine = m_Farm.Client().GetEngine(m_Client->ID());
        return engine && engine->Online();
    };
    EXPECT_TRUE(WaitFor(isOnline));

    // The server closes the connection, as it does when it ends.
    UseDesktop({"getactivewindow", "windowkill"});
    EXPECT_NE(m_Client->Result(), 0);
    EXPECT_TRUE(WaitFor([&] { return !isOnline(); }));
}

TEST_F(Client, EndsCleanlyWhileEverythingChanges)
{
    m_Farm.SubmitScript("1-100000", "exit 0");
    std::atomic<bool> stop = false;
    vector<std::thread> engines;
    for (const char* name : {"a", "b", "c", "d"}) {
        engines.emplace_back([&, name] {
            SimulatedEngine engine(m_Farm.Address(), SimulatedEngine::Describe(name));
            while (!stop) {
                engine.Finish(*engine.StartNext());
                std::this_thread::sleep_for(std::chrono::milliseconds(10)); // leave time for others
            }
        });
    }

    const auto openWindows = [&] {
        StartClient();
        const std::pair<const char*, const char*> windows[] = {{"ctrl+h", "Job History - "},
                                                               {"ctrl+g", "Job Graph - "},
                                                               {"ctrl+e", "Edit Job: "},
                                                               {"ctrl+n", "New Job"}};
        for (const auto& [keys, title] : windows)
            PressOnFirstRow(keys, [&title] { return IsWindowOpen(title); });
    };
    openWindows();
    EXPECT_EQ(m_Client->Stop(), 0);
    openWindows();
    // A window that opens late can get the keys instead.
    RepeatUntil([] { return !IsWindowOpen(k_MainWindow); },
                [] {
                    TryActivateWindow(k_MainWindow);
                    Press("alt+F4");
                });
    EXPECT_EQ(m_Client->Result(), 0);

    stop = true;
    for (std::thread& engine : engines)
        engine.join();
}

}
}
