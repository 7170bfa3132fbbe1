#include <wx/frame.h>
#include <wx/menu.h>

#include <plonix/parametervalues.h>
#include <plonix/plonixapp.h>
#include <plonix/productmanager.h>
#include <plonix/rendernames.h>
#include <plonix/repeatmergejob.h>
#include <plonix/sequencedistributor.h>
#include <wx/wxpchecklistbox.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpmenu.h>
#include <wx/wxptextctrl.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>

#include "clientfarm.h"
#include "farm/mastersettings.h"
#include "farm/pools.h"
#include "farm/windows.h"
#include "findwindow.h"
#include "lists/enginelistctrl.h"
#include "lists/joblistctrl.h"
#include "lists/worklistctrl.h"
#include "menus/menubuilder.h"
#include "menus/productcommands.h"
#include "plonixlib/distributedjobs.h"
#include "settings/engineedits.h"
#include "support/eventually.h"
#include "support/files.h"
#include "support/gui.h"
#include "support/sandbox.h"
#include "support/slownames.h"

using namespace plonix;
using namespace testing;

namespace {

/// Runs commands of the menus on selected records, and looks at what the master receives.
class Commands : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        wxPlonixDlg::IsModalShown(); // modal dialogs are tracked before a test answers them
        EndRefresh();
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Lists");
        m_Jobs = new JobListCtrl(m_Frame, 2600, {});
        m_Engines = new EngineListCtrl(m_Frame, 2500, {});
        m_Work = new WorkListCtrl(m_Frame, 2700, {});
    }

    void TearDown() override
    {
        delete m_Frame;
        MasterSettings::Clear();
        Pools::Clear();
    }

    /// Shows the records in the lists, and selects some.
    void Select(ListCtrlBase& list, const set<UID>& ids)
    {
        for (ListCtrlBase* each :
             {static_cast<ListCtrlBase*>(m_Jobs), static_cast<ListCtrlBase*>(m_Engines),
              static_cast<ListCtrlBase*>(m_Work)})
            each->Refill();
        list.SetSelection(ids);
    }

    /// Answers the command's question beforehand.
    void Run(int command, const char* question = nullptr)
    {
        if (question)
            PlonixApp::GetOptions().SetValue("Confirm", question, true);
        DiscardSent();
        ASSERT_TRUE(RunCommand(command));
    }

    static String Describe(const plonix::Message& message)
    {
        if (const auto* change = dynamic_cast<const JobParameterMsg*>(&message))
            return JobList::GetJobA(change->m_JobID)->Name() + " " + change->m_Name + "="
                + change->m_Value;
        if (const auto* engine = dynamic_cast<const EngineMsg*>(&message))
            return engine->Name() + (engine->Enabled() ? " enabled" : " disabled");
        if (const auto* stop = dynamic_cast<const StopWorkMsg*>(&message))
            return SFormat("stop %d: ", stop->m_Status) + stop->m_Reason;
        return message.TypeName();
    }

    vector<String> Sent()
    {
        vector<String> sent;
        for (const std::shared_ptr<plonix::Message>& message : TakeAllSent())
            sent.push_back(Describe(*message));
        return sent;
    }

    wxFrame* m_Frame = nullptr;
    JobListCtrl* m_Jobs = nullptr;
    EngineListCtrl* m_Engines = nullptr;
    WorkListCtrl* m_Work = nullptr;
};

TEST_F(Commands, ChangeOnlyTheJobsThatTheyApplyTo)
{
    struct Values {
        const char* name;
        const char* status;
        const char* priority;
    };
    constexpr Values k_Jobs[] = {{"queued", "0", "100"},
                                 {"paused", "-1", "0"},
                                 {"complete", "7", "50"},
                                 {"urgent", "0", "150"}};
    set<UID> ids;
    for (const Values& job : k_Jobs) {
        ids.insert(
            AddJob({{p_Name, job.name}, {p_Status, job.status}, {p_Priority, job.priority}})->ID());
    }
    Select(*m_Jobs, ids);

    Run(k_PauseJob);
    EXPECT_THAT(Sent(), UnorderedElementsAre("queued Status=-1", "urgent Status=-1"));
    Run(k_ResumeJob);
    EXPECT_THAT(Sent(), UnorderedElementsAre("paused Status=0"));
    Run(k_IncreasePriority);
    EXPECT_THAT(Sent(), UnorderedElementsAre("paused Priority=1"));
    Run(k_DecreasePriority);
    EXPECT_THAT(Sent(), UnorderedElementsAre("queued Priority=99", "urgent Priority=149"));
    Run(k_FinishJob, "FinishJob");
    EXPECT_THAT(Sent(), SizeIs(3)) << "a complete job must stay complete";
}

TEST_F(Commands, ResubmitAJobWithoutItsDetectedImageFormats)
{
    const auto job = AddJob({{p_ImageFormat, "a%d;b%d"}, {p_DetectedFormats, "b%d"}});
    Select(*m_Jobs, {job->ID()});
    Run(12024);
    const auto sent = TakeSent<JobMsg>();
    ASSERT_THAT(sent, SizeIs(1));
    EXPECT_EQ(sent[0]->m_Job->Get(p_ImageFormat), "a%d");
}

TEST_F(Commands, OfferToStopAndMergeOnlyForPasses)
{
    const auto product = test::NewProduct();
    RepeatMerge::FillProduct(*product);
    JobFactory::InstallProduct(product);
    const auto engine = AddEngine();
    for (const char* workType : {"1", "2"}) {
        const auto job = test::NewJob(product->GetType(), {{p_WorkType, workType}});
        Receive(JobMsg::Create(job));
        const auto unit = StartUnit(*JobList::FindJobInfo(job->ID()), *engine);
        Select(*m_Work, {unit->ID()});
        wxMenu menu;
        AppendWorkCommands(menu);
        EXPECT_EQ(menu.FindItem("Stop and Merge") != wxNOT_FOUND, workType == String("1"));
    }
}

TEST_F(Commands, StopAUnitSoThatItsFramesAreRenderedAgainOrNot)
{
    const auto job = AddJob({{p_Name, "shot"}});
    Select(*m_Work, {StartUnit(*job, *AddEngine("node"))->ID()});
    const std::pair<int, const char*> cases[] = {{k_StopAndRequeue, "stop 4: "},
                                                 {k_StopAndDivide, "stop 4: "},
                                                 {k_StopPermanently, "stop 8: "}};
    for (const auto& [command, stop] : cases) {
        Run(command);
        EXPECT_THAT(Sent(), Contains(StartsWith(stop)));
    }
}

TEST_F(Commands, SendNothingIfTheConnectionWasLostDuringTheQuestion)
{
    Select(*m_Jobs, {AddJob({{p_Name, "shot"}})->ID()});
    Refresh::OnConnectionLost();
    test::CountedMessages messages;
    Run(k_StopWorkersFromJob, "PreemptJob");
    EXPECT_THAT(Sent(), IsEmpty());
    EXPECT_EQ(messages.count, 1) << "the user must know";
}

TEST_F(Commands, StopNoWorkBeforeNothingCanReplaceIt)
{
    const auto first = AddJob({{p_Name, "shot"}, {"PacketSize", "10"}});
    const auto second = AddJob({{p_Name, "shot"}});
    const auto node = AddEngine("node");
    const auto other = AddEngine("node");
    const set<UID> units{StartUnit(*first, *node)->ID(), StartUnit(*first, *other)->ID(),
                         StartUnit(*second, *other)->ID()};
    const String user = Platform::GetUserAtMachine();

    Select(*m_Jobs, {first->ID(), second->ID()});
    Run(k_StopWorkersFromJob, "PreemptJob");
    const String stopJob = "stop 4: " + user + " stopped all work for this job";
    EXPECT_THAT(Sent(), ElementsAre("shot Status=-1", "shot Status=-1", stopJob, stopJob, stopJob));

    Select(*m_Engines, {node->ID(), other->ID()});
    Run(k_DisableEnginesNow);
    const String stopEngine = "stop 4: " + user + " disabled Engine: node";
    EXPECT_THAT(Sent(),
                ElementsAre("node disabled", "node disabled", stopEngine, stopEngine, stopEngine));
}

TEST_F(Commands, SubmitAStoppedUnitWithTheValuesOfItsJob)
{
    const auto job = test::NewJobWith<SequenceDistributor>(
        {{p_Name, "shot"}, {p_Range, "1-8"}, {p_RenumberStart, "1001"}, {p_RAM, "2000"}});
    Receive(JobMsg::Create(job));
    test::TakeUnit(*job);
    const auto unit = test::TakeUnit(*job);
    unit->SetRAM(0); // what the master reserves if the job needs the whole engine
    const auto started = StartedWorkMsg::Create(unit);
    started->m_EngineID = AddEngine()->ID();
    Receive(started);
    Select(*m_Work, {unit->ID()});

    Run(k_StopAndSubmit);
    const auto sent = TakeSent<JobMsg>();
    ASSERT_THAT(sent, SizeIs(1));
    const Job& submitted = *sent[0]->m_Job;
    EXPECT_EQ(submitted.Name(), "shot");
    EXPECT_EQ(submitted.Get(p_Range), "2");
    EXPECT_EQ(submitted.Get(p_RenumberStart), "1002");
    EXPECT_EQ(submitted.RAM(), 2000);
    EXPECT_EQ(submitted.Parent(), UID::Null);

    Receive(JobParameterMsg::Create(job->ID(), p_Pool, UID(/*generate=*/true).ToString()));
    test::CountedMessages questions;
    questions.answer = wxID_CANCEL;
    Run(k_StopAndSubmit);
    EXPECT_EQ(questions.count, 1) << "the new job would wait forever";
    EXPECT_THAT(Sent(), IsEmpty());
}

TEST_F(Commands, SubmitNoJobForAUnitThatRunsOnEveryEngine)
{
    const auto job = test::NewJobWith<GenericDistributor>({{p_Name, "install"}});
    Receive(JobMsg::Create(job));
    const auto started = StartedWorkMsg::Create(test::NewUnit(*job, "install on node"));
    started->m_EngineID = AddEngine()->ID();
    Receive(started);
    Select(*m_Work, {started->m_Job->ID()});

    const test::CountedMessages messages;
    Run(k_StopAndSubmit);
    EXPECT_THAT(Sent(), IsEmpty());
    EXPECT_EQ(messages.count, 1);
}

TEST_F(Commands, KeepEngineSettingsThatTheMasterHasNotReportedYet)
{
    const UID node = AddEngine("node")->ID();
    Select(*m_Engines, {node});
    EngineEdits window;
    const auto apply = [&](int priority) {
        window.Change(node, [=](Engine& engine) { engine.SetPriority(priority); });
        window.Send({node});
    };
    apply(40);
    Run(k_DisableEnginesLater);
    const auto disabled = TakeSent<EngineMsg>();
    ASSERT_THAT(disabled, SizeIs(1));
    EXPECT_EQ(disabled[0]->Priority(), 40);

    apply(30);
    const auto applied = TakeSent<EngineMsg>();
    ASSERT_THAT(applied, SizeIs(1));
    EXPECT_FALSE(applied[0]->Enabled());

    Receive(disabled[0]);
    Run(k_EnableEngines);
    EXPECT_EQ(TakeSent<EngineMsg>().at(0)->Priority(), 30) << "the report was older";
}

TEST_F(Commands, RemoveOfflineEnginesOnlyAfterAQuestion)
{
    const auto node = AddEngine("node");
    node->SetStatus(Engine::k_Offline);
    Select(*m_Engines, {node->ID(), AddEngine("online")->ID()});
    test::CountedMessages questions;
    questions.answer = 0;
    for (const int command : {k_RemoveOfflineEngines, k_RemoveAllOffline}) {
        Run(command);
        EXPECT_THAT(Sent(), IsEmpty());
    }
    EXPECT_EQ(questions.count, 2);

    questions.answer = wxID_OK;
    Run(k_RemoveOfflineEngines);
    const auto sent = TakeSent<RemoveEngineMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_EngineID, node->ID());

    questions.answer = 0;
    Run(k_RemoveOfflineEngines, "RemoveOfflineEngines"); // answered for good
    EXPECT_THAT(Sent(), SizeIs(1));
    Run(k_RemoveAllOffline);
    EXPECT_THAT(Sent(), IsEmpty());
    PlonixApp::GetOptions().SetValue("Confirm", "RemoveOfflineEngines", false);
}

/// Each menu that lists the pools gives them the same IDs.
TEST_F(Commands, SetThePoolThatTheOpenMenuShows)
{
    const UID low("00000000-0000-0000-0000-000000000001");
    const UID high("00000000-0000-0000-0000-000000000002");
    Select(*m_Jobs, {AddJob({{p_Name, "shot"}})->ID()});
    Pools::Change({{high, "high"}});
    wxMenuBar bar;
    BuildMenuBar(bar, {.connected = true});

    Pools::Change({{low, "low"}});
    wxMenu opened;
    AppendRows(opened, {FindCommand(k_SetPool), 1}, {.connected = true});
    wxMenu& jobMenu = *bar.GetMenu(bar.FindMenu("Job"));
    dynamic_cast<wxpMenu&>(jobMenu).OnOpening();
    wxMenu& pools = *jobMenu.FindItem(k_SetPool)->GetSubMenu();
    ASSERT_THAT(pools.FindItem("low"), Ge(0));
    Run(pools.FindItem("high"));
    EXPECT_THAT(Sent(), ElementsAre("shot Pool=" + high.ToString()));
}

TEST_F(Commands, ApplyToWhatWasSelectedWhenTheyBegan)
{
    const auto visible = [](const JobInfo& job) { return !job.GetJob()->IsPaused(); };
    auto* const list = new JobListCtrl(m_Frame, 2601, visible);
    const auto hidden = AddJob({{p_Name, "hidden"}});
    const auto deleted = AddJob({{p_Name, "deleted"}});
    Select(*list, {});
    list->Refill();
    list->SetSelection({hidden->ID(), deleted->ID()});

    /// Answers a question only after the farm has changed.
    struct SlowUser : wxModalDialogHook {
        explicit SlowUser(std::function<void()> wait) : m_Wait(std::move(wait)) { Register(); }
        int Enter(wxDialog*) override
        {
            m_Wait();
            return wxID_OK;
        }
        std::function<void()> m_Wait;
    };
    const SlowUser user([&] {
        SetParameter(hidden->ID(), p_Status, "-1");
        Receive(DeleteJobMsg::Create(deleted->ID()));
        list->Refill();
        EXPECT_FALSE(list->HasSelection());
    });
    PlonixApp::GetOptions().SetValue("Confirm", "DeleteNow", false);
    DiscardSent();
    EXPECT_TRUE(RunCommand(k_DeleteJobNow));
    const auto sent = TakeSent<DeleteJobMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_JobID, hidden->ID());
}

/// Ticks engines in the dialog, and presses OK.
struct EngineChooser : wxModalDialogHook {
    explicit EngineChooser(std::function<void(wxpCheckListBox&)> choose) : m_Choose(choose)
    {
        Register();
    }
    int Enter(wxDialog* dialog) override
    {
        EXPECT_TRUE(test::FindIn(*dialog, [this](wxWindow& window) {
            auto* const list = dynamic_cast<wxpCheckListBox*>(&window);
            if (list)
                m_Choose(*list);
            return list != nullptr;
        }));
        return wxID_OK;
    }
    std::function<void(wxpCheckListBox&)> m_Choose;
};

TEST_F(Commands, ExcludeTheShownEnginesFromAllJobsAfterAChange)
{
    const UID a = AddEngine("a")->ID(), b = AddEngine("b")->ID(), c = AddEngine("c")->ID();
    const UID removed(/*generate=*/true);
    const auto addJob = [this](const char* name, const set<UID>& excluded) {
        return AddJob({{p_Name, name}, {p_ExcludeEngines, UIDsToString(excluded)}})->ID();
    };
    const auto exclude = [this](std::function<void(wxpCheckListBox&)> choose) {
        const EngineChooser user(choose);
        Run(k_ExcludeEngines);
        return Sent();
    };
    const auto bothGet = [](const set<UID>& engines) {
        const String value = " ExcludeEngines=" + UIDsToString(engines);
        return UnorderedElementsAre("1" + value, "2" + value);
    };
    Select(*m_Jobs, {addJob("1", {a, removed}), addJob("2", {})});
    EXPECT_THAT(exclude([](wxpCheckListBox&) {}), IsEmpty());
    EXPECT_THAT(exclude([](wxpCheckListBox& list) { list.Check(list.FindString("c")); }),
                bothGet({a, c}));
    EXPECT_THAT(exclude([](wxpCheckListBox& list) { list.Uncheck(list.FindString("a")); }),
                bothGet({}));
    EXPECT_THAT(exclude([](wxpCheckListBox& list) { list.CheckAll(); }), bothGet({a, b, c}));

    Select(*m_Jobs, {addJob("3", {removed})});
    EXPECT_THAT(exclude([](wxpCheckListBox& list) { list.CheckNone(); }),
                ElementsAre("3 ExcludeEngines="));
}

TEST_F(Commands, StartAViewerWithoutWaitingForANameServer)
{
    const auto engine = AddEngine();
    engine->Set(p_LastIP, "slow-10.1.2.3:5000");
    const String started = test::Folder() + "/slow-10.1.2.3";
    PlonixApp::GetOptions().SetValue("Configuration", "VNCCommand",
                                     "touch \"" + test::Folder() + "/$(Engine.IP)\"");
    VNCToEngine(engine);
    EXPECT_TRUE(test::Eventually([&] { return File::Exists(started); }));
}

TEST_F(Commands, SetOnlyParametersThatTheJobsCanUse)
{
    /// Fills the text boxes of the first dialog, and counts the messages that follow.
    struct User : wxModalDialogHook {
        explicit User(std::vector<wxString> texts) : m_Texts(std::move(texts)) { Register(); }
        int Enter(wxDialog* dialog) override
        {
            if (m_Texts.empty())
                ++messages;
            test::FindIn(*dialog, [this](wxWindow& window) {
                auto* const box = dynamic_cast<wxpTextCtrl*>(&window);
                if (box && !m_Texts.empty()) {
                    EXPECT_EQ(box->HasFocus(), m_Texts.size() == 2)
                        << "the user begins in the first";
                    box->SetValue(m_Texts.front());
                    m_Texts.erase(m_Texts.begin());
                }
                return false;
            });
            return wxID_OK;
        }
        int messages = 0;
        std::vector<wxString> m_Texts;
    };
    const auto job = test::NewJobWith<SequenceDistributor>({{p_Range, "1-9"}});
    Receive(JobMsg::Create(job));
    Select(*m_Jobs, {job->ID(), AddJob()->ID()}); // the other one has no range
    const String pool = UID(/*generate=*/true).ToString();
    const Time morning = Time(2027, 1, 31, 8, 30, 0, 0).ConvertToUTC();
    Pools::Change({{UID(pool), "night"}});
    const struct {
        const char *name, *value;
        String sent; // empty: refused
    } cases[] = {{"Range", "\r\n1-20\n", "1-20"}, // pasted
                 {"Range", "1-2o", ""},
                 {"Range To Process", "1-20", ""},
                 {"Status", "Paused", "-1"},
                 {"Status", "Pausd", ""},
                 {"RAM", "Expect to use: 1500", "1500"},
                 {"RAM", "16 GB", "15200"},
                 {"Pool", "Night", pool},
                 {"Pool", "Whole System", UID::Null.ToString()},
                 {"Pool", "nihgt", ""},
                 {"StartAfter", "31.01.2027 8:30", std::to_string(morning.TotalMilliseconds())},
                 {"StartAfter", "0", "0"},
                 {"StartAfter", "next wek", ""}};
    for (const auto& c : cases) {
        const User user({c.name, c.value});
        Run(k_SetJobParameter);
        EXPECT_EQ(user.messages, c.sent.Empty() ? 1 : 0) << c.name << c.value;
        const auto sent = Sent();
        EXPECT_EQ(sent.size(), c.sent.Empty() ? 0u : 2u) << c.name << c.value;
        for (const String& change : sent)
            EXPECT_TRUE(change.EndsWith(String(c.name) + "=" + c.sent)) << change;
    }
}

TEST_F(Commands, ResubmitAChainOfJobsAsAChain)
{
    // In the order of their IDs, in which the selected jobs are visited.
    set<UID> ids;
    while (ids.size() < 3)
        ids.insert(UID(/*generate=*/true));
    const vector<UID> order(ids.begin(), ids.end());
    const String deletedPool = UID(/*generate=*/true).ToString();
    const UID other = AddJob()->ID();
    const auto add = [&](const UID& id, const char* name, const UID& awaited) {
        const auto job = NewJob({{p_Name, name},
                                 {p_Pool, deletedPool},
                                 {p_Status, "7"},
                                 {p_WaitForJobID, awaited.ToString()}});
        job->SetID(id);
        Receive(JobMsg::Create(job));
    };
    add(order[0], "film", order[1]);
    add(order[1], "comp", order[2]);
    add(order[2], "render", other);
    Select(*m_Jobs, ids);

    test::CountedMessages questions;
    questions.answer = wxID_IGNORE;
    Run(k_ResubmitJob);
    EXPECT_EQ(questions.count, 1) << "once for all jobs of the deleted pool";
    const auto sent = TakeSent<JobMsg>();
    ASSERT_EQ(sent.size(), 3u);
    UID awaited = other;
    vector<String> names;
    for (const std::shared_ptr<JobMsg>& message : sent) {
        const Job& job = *message->m_Job;
        names.push_back(job.Name());
        EXPECT_THAT(job.GetDependencies(), ElementsAre(Pair(awaited, Job::k_WholeJob)));
        EXPECT_FALSE(ids.contains(job.ID()));
        awaited = job.ID();
    }
    EXPECT_THAT(names, ElementsAre("render", "comp", "film"));
}

/// Remembers the texts of a question, and answers it.
struct Reader : wxModalDialogHook {
    explicit Reader(int answer) : answer(answer) { Register(); }
    int Enter(wxDialog* dialog) override
    {
        ++count;
        test::FindIn(*dialog, [this](wxWindow& window) {
            text += window.GetLabel() + "\n";
            return false;
        });
        return answer;
    }
    const int answer;
    int count = 0;
    wxString text;
};

TEST_F(Commands, NameTheJobsThatWillBeDeleted)
{
    set<UID> ids{AddJob({{p_Name, "the only one"}})->ID()};
    for (const int command : {k_DeleteJobLater, k_DeleteJobNow, k_FinishJob}) {
        Select(*m_Jobs, {*ids.begin()});
        for (const char* const key : {"DeleteLater", "DeleteNow", "FinishJob"})
            PlonixApp::GetOptions().SetValue("Confirm", key, false);
        Reader one(wxID_CANCEL);
        Run(command);
        EXPECT_TRUE(one.text.Contains("the only one")) << one.text;
    }

    while (ids.size() < 120)
        ids.insert(AddJob({{p_Name, "shot"}})->ID());
    Select(*m_Jobs, ids);
    Reader many(wxID_CANCEL);
    Run(k_DeleteJobLater);
    EXPECT_TRUE(many.text.Contains("120 jobs:\n")) << many.text;
    EXPECT_THAT(Sent(), IsEmpty());
}

TEST_F(Commands, SayThatAllSelectedJobsBelongToOthers)
{
    MasterSettings::SetRestrictions({{"My Jobs Only", true}});
    const UID other = AddJob({{p_Name, "other"}, {p_Creator, "Ann"}})->ID();
    const UID own = AddJob({{p_Name, "own"}, {p_Creator, GetCreator()}})->ID();
    const int commands[] = {k_PauseJob, k_SetJobParameter, k_DeleteJobLater, k_ExecuteWithJobs};
    for (const int command : commands) {
        Select(*m_Jobs, {other});
        const Reader user(wxID_OK);
        Run(command);
        EXPECT_EQ(user.count, 1) << command;
        EXPECT_EQ(user.text, "Message\n") << "only then should it ask";
        EXPECT_THAT(Sent(), IsEmpty());
    }

    Select(*m_Jobs, {other, own});
    const Reader user(wxID_OK);
    Run(k_PauseJob);
    EXPECT_EQ(user.count, 0);
    EXPECT_THAT(Sent(), ElementsAre("own Status=-1"));
}

TEST_F(Commands, AskBeforeTheyOpenManyWindows)
{
    set<UID> jobs, engines;
    for (int i = 0; i < 51; i++) {
        jobs.insert(AddJob()->ID());
        engines.insert(AddEngine()->ID());
    }
    for (const int command : {k_ViewJobDispatch, k_ViewDistributorStatus, k_ViewEngineDispatch}) {
        Select(*m_Jobs, jobs);
        m_Engines->SetSelection(engines);
        const Reader user(wxID_NO);
        Run(command);
        EXPECT_EQ(user.count, 1) << command;
        EXPECT_THAT(Sent(), IsEmpty());
    }
}

TEST_F(Commands, ShiftTheWindowsOfSeveralJobs)
{
    Select(*m_Jobs, {AddJob()->ID(), AddJob()->ID()});
    for (const int command : {k_ViewJobHistory, k_ViewWorkChart}) {
        Run(command);
        vector<wxPoint> places;
        for (const wxWindow* const window : wxTopLevelWindows) {
            if (dynamic_cast<const wxPlonixFrame*>(window))
                places.push_back(window->GetPosition());
        }
        ASSERT_THAT(places, SizeIs(2));
        EXPECT_NE(places[0], places[1]) << command;
        delete wxPlonixFrame::s_Frame; // and the other one with it
    }
}

TEST_F(Commands, TellTheUserWhyTheyFail)
{
    struct Unique : test::TestJob {
        void Copy(const Job&, bool) override
        {
            throw Exception("Test", "Copy", Err::NotCreated, "This job cannot be copied");
        }
    };
    const auto job = test::NewJob(test::InstallProduct<Unique>());
    Receive(JobMsg::Create(job));
    Select(*m_Jobs, {job->ID()});
    DiscardSent();
    PlonixApp::GetOptions().SetValue("Confirm", SFormat("CommandFailed-%d", k_ResubmitJob),
                                     true); // by an older version
    const test::CountedMessages messages;
    EXPECT_TRUE(RunCommand(k_ResubmitJob));
    EXPECT_EQ(messages.count, 1);
    EXPECT_THAT(Sent(), IsEmpty());
}

TEST_F(Commands, AlwaysTellTheUserThatAChosenFileIsDamaged)
{
    PlonixApp::GetOptions().SetValue("Confirm", "LoadJobFile", true); // by an older version
    const test::CountedMessages messages;
    for (int i = 1; i <= 2; ++i) {
        LoadJobFile("missing.pj", /*submit=*/true);
        EXPECT_EQ(messages.count, i);
    }
}

TEST_F(Commands, CheckTheFramesOfAllLoadedJobsBeforeTheySubmitOne)
{
    const String type = test::NewJobWith<SequenceDistributor>({})->Type().ToString();
    const std::string file = test::Folder() + "/ranges.pj";
    const std::pair<const char*, size_t> cases[] = {{"1,2;4", 0}, {"", 0}, {"1,2,4", 2}};
    for (const auto& [range, sent] : cases) {
        String content;
        for (const char* const each : {range, "1-9"})
            content += SFormat("[%s]\nType=%s\nRange=%s\n",
                               UID(/*generate=*/true).ToString().c_str(), type.c_str(), each);
        test::Fill(file, content);
        const test::CountedMessages messages;
        DiscardSent();
        LoadJobFile(Path(file), /*submit=*/true);
        EXPECT_EQ(messages.count, sent ? 0 : 1) << range;
        EXPECT_EQ(TakeSent<JobMsg>().size(), sent) << range;
    }
}

TEST_F(Commands, SayWhenThereIsNoConnection)
{
    Select(*m_Jobs, {AddJob()->ID()});
    ProductManager::ResetProducts(); // while the menu was open
    const Reader user(wxID_OK);
    Run(k_ResubmitJob);
    EXPECT_TRUE(user.text.Contains("There is no connection to the Master.")) << user.text;
}

TEST_F(Commands, KeepWhatWasTypedUntilThereIsAConnection)
{
    struct User : wxModalDialogHook {
        explicit User(const UID& type) : product(JobFactory::GetProduct(type)) { Register(); }
        int Enter(wxDialog* dialog) override
        {
            if (!dynamic_cast<wxPlonixDlg*>(dialog)) {
                ++messages;
                return wxID_OK;
            }
            dialog->CallAfter([this, dialog] {
                test::FindIn(*dialog, [](wxWindow& window) {
                    if (auto* const box = dynamic_cast<wxpTextCtrl*>(&window))
                        box->SetValue("Note");
                    return false;
                });
                ProductManager::ResetProducts();
                test::Press(*dialog, "OK");
                JobFactory::InstallProduct(product);
                if (dialog->IsModal())
                    test::Press(*dialog, "OK");
            });
            return wxID_NONE;
        }
        const std::shared_ptr<const Product> product;
        int messages = 0;
    };
    Select(*m_Jobs, {AddJob({{p_Name, "shot"}})->ID()});
    const User user(m_Type);
    Run(k_SetJobParameter);
    EXPECT_EQ(user.messages, 1);
    EXPECT_THAT(Sent(), ElementsAre("shot Note=Note"));
}

}
