#include <wx/frame.h>

#include <plonix/archivemessages.h>

#include "clientfarm.h"
#include "farm/mastersettings.h"
#include "lists/joblistctrl.h"
#include "lists/selection.h"
#include "lists/worklistctrl.h"
#include "lists/zjoblistctrl.h"
#include "support/input.h"

using namespace plonix;
using namespace testing;

namespace {

/// A visible job list.
class JobLists : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        EndRefresh();
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Jobs", wxDefaultPosition, wxSize(1200, 500));
    }

    void TearDown() override { delete m_Frame; }

    JobListCtrl* NewList(JobListCtrl::Filter filter = {}, int id = 2600)
    {
        auto* list = new JobListCtrl(m_Frame, id, std::move(filter));
        m_Frame->Show();
        m_Frame->SendSizeEvent();
        return list;
    }

    /// Waits until the mouse and the keys reach the list.
    void WaitForInput(const ListCtrlBase& list)
    {
        test::Show(*m_Frame);
        EXPECT_TRUE(test::PumpUntil([&list] { return list.GetBody()->GetSize().y > 100; }));
    }

    static std::vector<String> Names(const ListCtrlBase& list)
    {
        std::vector<String> names;
        for (int row = 0; row < list.GetItemCount(); row++)
            names.push_back(list.GetDisplayText(row, 0));
        return names;
    }

    wxFrame* m_Frame = nullptr;
};

TEST_F(JobLists, ShowTheirDefaultColumns)
{
    AddJob({{p_Name, "shot"}, {p_Priority, "42"}, {p_Creator, "ann"}});
    const JobListCtrl* list = NewList();
    std::vector<String> titles;
    for (int column = 0; column < list->GetColumnCount(); column++)
        titles.push_back(list->GetColumnName(column));
    EXPECT_THAT(titles,
                ElementsAre("Name", "Summary", "Priority", "Progress", "Status", "Failures", "Pool",
                            "Creator", "Created", "Note"));
    EXPECT_EQ(list->GetDisplayText(0, 2), "42");
    EXPECT_EQ(list->GetDisplayText(0, 3), "0%");
    EXPECT_EQ(list->GetDisplayText(0, 4), "Queued");
    EXPECT_EQ(list->GetDisplayText(0, 5), "0 (0 total)");
    EXPECT_EQ(list->GetDisplayText(0, 6), "Whole System");
}

TEST_F(JobLists, SortPausedJobsFirstAndFailedJobsLast)
{
    const auto engine = AddEngine();
    const auto add = [&](const String& name, const String& status, int units = 0) {
        const auto job = AddJob({{p_Name, name}, {p_Status, status}});
        for (int i = 0; i < units; i++)
            StartUnit(*job, *engine);
    };
    add("failed", "9");
    add("canceled", "8");
    add("complete", "7");
    add("two units", "0", 2);
    add("one unit", "0", 1);
    add("paused with a unit", "-1", 1);
    add("queued", "0");
    add("paused", "-1");

    JobListCtrl* list = NewList();
    list->SortBy(4);
    EXPECT_THAT(Names(*list),
                ElementsAre("paused", "queued", "paused with a unit", "one unit", "two units",
                            "complete", "canceled", "failed"));
    list->SortBy(4);
    EXPECT_EQ(Names(*list).front(), "failed");
}

TEST_F(JobLists, KeepTheSelectedJobsWhileRowsMove)
{
    const auto b = AddJob({{p_Name, "b"}});
    const auto c = AddJob({{p_Name, "c"}});
    JobListCtrl* list = NewList();
    list->Select(0);
    EXPECT_THAT(list->GetSelectedIDs(), ElementsAre(b->ID()));

    AddJob({{p_Name, "a"}});
    SetParameter(b->ID(), p_Name, "z");
    EXPECT_TRUE(
        test::PumpUntil([&] { return Names(*list) == std::vector<String>{"a", "c", "z"}; }));
    EXPECT_THAT(list->GetSelection(), ElementsAre(2));

    Receive(DeleteJobMsg::Create(b->ID()));
    EXPECT_TRUE(test::PumpUntil([&] { return list->GetItemCount() == 2; }));
    EXPECT_FALSE(list->HasSelection());
}

TEST_F(JobLists, KeepTheirRowsInPlaceWhileTheMouseIsDragged)
{
    const auto clicked = AddJob({{p_Name, "a"}});
    const auto next = AddJob({{p_Name, "b"}});
    for (const char* name : {"c", "d", "e"})
        AddJob({{p_Name, name}});
    JobListCtrl* list = NewList();
    WaitForInput(*list);
    wxWindow& body = *list->GetBody();
    const wxPoint point = list->GetCellRect(0, 0).GetTopLeft() + wxPoint(20, 5);
    test::MoveMouse(body, point);
    wxUIActionSimulator().MouseDown();
    EXPECT_TRUE(test::PumpUntil([&] { return list->HasSelection(); }));

    SetParameter(clicked->ID(), p_Name, "z");
    list->ShowChanges();
    test::MoveMouse(body, point + wxPoint(0, list->GetCellRect(0, 0).height));
    wxUIActionSimulator().MouseUp();
    EXPECT_TRUE(test::PumpUntil([&] { return list->RowOf(clicked->ID()) == 4; }));
    EXPECT_THAT(list->GetSelectedIDs(), UnorderedElementsAre(clicked->ID(), next->ID()));
}

TEST_F(JobLists, ContinueWithTheNextJobAfterADeletedOne)
{
    AddJob({{p_Name, "a"}});
    const auto deleted = AddJob({{p_Name, "b"}});
    const auto next = AddJob({{p_Name, "c"}});
    JobListCtrl* list = NewList();
    WaitForInput(*list);
    list->SetFocus();
    list->Select(1);
    Receive(DeleteJobMsg::Create(deleted->ID()));
    list->ShowChanges();
    EXPECT_FALSE(list->HasSelection());

    test::Press(WXK_DOWN);
    EXPECT_TRUE(test::PumpUntil([&] { return list->HasSelection(); }));
    EXPECT_THAT(list->GetSelectedIDs(), ElementsAre(next->ID()));
}

TEST_F(JobLists, DoNotActOnJobsThatTheFilterHides)
{
    const auto a = AddJob({{p_Name, "a"}});
    const auto b = AddJob({{p_Name, "b"}});
    String word;
    JobListCtrl* list =
        NewList([&](const JobInfo& job) { return job.GetJob()->Name().Contains(word); });
    list->SetSelection({a->ID(), b->ID()});

    vector<UID> visited;
    const auto visit = [&](const std::shared_ptr<JobInfo>& job) { visited.push_back(job->ID()); };
    OperateOnJobs(JobChoice::All, visit);
    EXPECT_THAT(visited, UnorderedElementsAre(a->ID(), b->ID()));

    word = "b";
    list->Refilter();
    visited.clear();
    OperateOnJobs(JobChoice::All, visit);
    EXPECT_THAT(visited, ElementsAre(b->ID()));
    word = "none";
    list->Refilter();
    EXPECT_FALSE(AnyJobSelected());
}

TEST_F(JobLists, LeaveOutOtherUsersJobsIfTheMasterSaysSo)
{
    const auto own = AddJob({{p_Creator, GetCreator()}});
    const auto other = AddJob({{p_Creator, "somebody else"}});
    NewList()->SetSelection({own->ID(), other->ID()});
    MasterSettings::SetRestrictions({{"My Jobs Only", true}});

    vector<UID> visited;
    OperateOnJobs(JobChoice::Changeable, [&](auto& job) { visited.push_back(job->ID()); });
    EXPECT_THAT(visited, ElementsAre(own->ID()));
}

TEST_F(JobLists, ShowColumnsOfTheUserWithoutSecrets)
{
    const test::ParameterRow rows[] = {{.name = "Password"}};
    const auto job =
        test::NewJob(test::InstallProduct(rows),
                     {{p_Name, "shot"}, {p_Note, String('x', 2'000'000)}, {"Password", "hidden"}});
    Receive(JobMsg::Create(job));
    JobListCtrl* list = NewList();
    list->InsertColumn(0, k_CustomColumn, "Login", "$(Name) $(Password)");
    list->InsertColumn(1, k_CustomColumn, "Name", "<$(Name)>");
    EXPECT_EQ(list->GetDisplayText(0, 0), "**********");
    EXPECT_EQ(list->GetDisplayText(0, 1), "<shot>");
    list->InsertColumn(0, k_CustomColumn, "Too long", "$(Note)$(Note)$(Note)");
    list->SortBy(0);
    EXPECT_TRUE(list->GetDisplayText(0, 0).StartsWith("Unable to expand"));
}

TEST_F(JobLists, DrawUnitsOfWorkThatHaveEndedUntilTheirRowsGo)
{
    const auto job = AddJob();
    const auto unit = StartUnit(*job, *AddEngine("node"), "frame 7");
    auto* const list = new WorkListCtrl(m_Frame, 2700, {});
    m_Frame->Show();

    const std::weak_ptr<WorkInfo> record = WorkList::FindWork(unit->ID());
    Receive(FinishedWorkMsg::Create(unit->ID(), JobStatus::Complete));
    EXPECT_EQ(list->GetDisplayText(0, 0), "frame 7");
    EXPECT_EQ(list->GetDisplayText(0, 3), "node");

    list->ShowChanges();
    EXPECT_EQ(list->GetItemCount(), 0);
    EXPECT_TRUE(record.expired());
}

TEST_F(JobLists, OrderArchivedJobsOfTheSameNameByDateAndSize)
{
    struct Archive {
        const char* name;
        int64 date;
        uint64 size;
    };
    // In ascending order. As text, the numbers would sort otherwise.
    constexpr Archive k_Archives[] = {
        {"shot", 900'000, 7}, {"shot", 1'000'000, 9}, {"shot", 1'000'000, 10}, {"shot 2", 5, 1}};

    auto* const list = new ZjobListCtrl(m_Frame);
    m_Frame->Show();
    vector<UID> expected(std::size(k_Archives));
    std::ranges::generate(expected, [] { return UID(/*generate=*/true); });
    std::ranges::sort(expected, std::greater()); // their IDs alone would reverse the order
    for (const int i : {2, 0, 3, 1}) {
        const auto job = ZjobsMsg::Create();
        job->m_ID = expected[i];
        job->m_Name = k_Archives[i].name;
        job->m_Date = Time(k_Archives[i].date);
        job->m_Size = k_Archives[i].size;
        list->AddZjob(job);
    }
    list->ShowChanges();

    const auto rows = [&] {
        vector<UID> ids;
        for (int row = 0; row < list->GetItemCount(); row++)
            ids.push_back(list->GetID(row));
        return ids;
    };
    EXPECT_EQ(rows(), expected);
    list->SortBy(0);
    std::ranges::reverse(expected);
    EXPECT_EQ(rows(), expected);
}

} // namespace
