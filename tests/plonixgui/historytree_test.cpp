#include <wx/frame.h>
#include <wx/listctrl.h>
#include <wx/menu.h>
#include <wx/uiaction.h>
#include <wx/wxpstring.h>

#include <plonix/plonixapp.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

#include "charts/historyctrl.h"
#include "clientfarm.h"
#include "farm/mastersettings.h"
#include "plonixlib/distributedjobs.h"
#include "support/gui.h"
#include "support/input.h"

using namespace plonix;
using namespace testing;

namespace {

struct Tree : HistoryCtrl {
    using HistoryCtrl::GetRowColor;
    using HistoryCtrl::GetRowHeight;
    using HistoryCtrl::HistoryCtrl;
};

class HistoryTree : public test::ClientFarm {
protected:
    using enum JobStatus::Code;

    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        m_Job = AddJob();
        m_Hold = HistoryHold(m_Job);
        JobHistory history;
        Append(history, "0001", 1, Unsuccessful);
        Append(history, "0001", 2, Complete);
        Append(history, "0002", 3, Complete);
        JobList::SetHistory(m_Job->ID(), history);

        m_Frame = new wxFrame(nullptr, wxID_ANY, "History");
        m_Tree = new Tree(m_Frame, /*inWindow=*/true);
        m_Tree->SetToJob(m_Job);
    }
    void TearDown() override { m_Frame->Destroy(); }

    static UID ID(int number) { return UID(SFormat("%08d-0000-0000-0000-000000000000", number)); }

    void Append(JobHistory& history, const char* unit, int run, int status) const
    {
        for (const int next : {int{InProgress}, status})
            history.Append(*m_Job->GetJob(), unit, ID(run), ID(9), {next, Time::CurrentTime(), ""});
    }

    void Report(const char* unit, int run, int status) const
    {
        const auto message = WorkHistoryElementMsg::Create();
        message->m_JobID = m_Job->ID();
        message->m_Name = unit;
        message->m_WorkID = ID(run);
        message->m_EngineID = ID(9);
        message->SetStatus(status);
        message->SetTime(Time::CurrentTime());
        JobList::AppendHistory(*message);
        m_Tree->SetToJob(m_Job);
    }

    void Replace(JobHistory& history) const
    {
        JobList::SetHistory(m_Job->ID(), history);
        m_Tree->SetToJob(m_Job);
    }

    /// Returns the first column, or that of the selected rows.
    std::string Rows(bool selected = false) const
    {
        std::string rows;
        for (int i = 0; i < m_Tree->GetItemCount(); i++) {
            const String text = m_Tree->GetDisplayText(i, 0);
            if (!selected || m_Tree->IsRowSelected(i))
                rows += text.Length() == 9 ? "- " : text + " "; // a date
        }
        return rows;
    }

    std::shared_ptr<JobInfo> m_Job;
    HistoryHold m_Hold;
    wxFrame* m_Frame = nullptr;
    Tree* m_Tree = nullptr;
};

TEST_F(HistoryTree, KeepsItsRowsAndSelectionWhileUnitsStart)
{
    EXPECT_EQ(Rows(), "0002 0001 ");
    m_Tree->ExpandItem(m_Tree->ItemAtRow(1), true);
    EXPECT_EQ(Rows(), "0002 0001 Run 1 Run 2 - - ");
    m_Tree->Select(3);

    Report("0003", 4, InProgress);
    EXPECT_EQ(Rows(), "0003 0002 0001 Run 1 Run 2 - - ");
    Report("0001", 5, InProgress);
    EXPECT_EQ(Rows(), "0003 0002 0001 Run 1 Run 2 - - Run 3 - ");
    Report("0001", 5, Complete);
    EXPECT_EQ(Rows(), "0003 0002 0001 Run 1 Run 2 - - Run 3 - - ");
    EXPECT_EQ(Rows(/*selected=*/true), "Run 2 ");
}

TEST_F(HistoryTree, KeepsTheVisibleRowsInPlaceWhileUnitsStart)
{
    for (int unit = 3; unit < 60; unit++)
        Report(SFormat("%04d", unit).c_str(), unit + 1, Complete);
    test::Show(*m_Frame);
    ASSERT_TRUE(test::PumpUntil([&] { return m_Tree->GetBody()->GetSize().y > 100; }));
    ASSERT_EQ(m_Tree->GetDisplayText(0, 0), "0059");
    const int top = m_Tree->GetCellRect(0, 0).y;
    Report("0060", 61, InProgress);
    EXPECT_EQ(m_Tree->GetCellRect(0, 0).y, top) << "the newest unit must be visible";

    m_Tree->SetScrollPos(wxVERTICAL, 100);
    const int before = m_Tree->GetCellRect(7, 0).y;
    Report("0061", 62, InProgress);
    EXPECT_EQ(m_Tree->GetCellRect(8, 0).y, before);

    wxWindow& body = *m_Tree->GetBody();
    test::MoveMouse(body, m_Tree->GetCellRect(8, 0).GetTopLeft() + wxPoint(40, 5));
    wxUIActionSimulator().MouseDown();
    ASSERT_TRUE(test::PumpUntil([&] { return m_Tree->IsRowSelected(8); }));
    Report("0062", 63, InProgress);
    EXPECT_EQ(m_Tree->GetDisplayText(0, 0), "0061");
    wxUIActionSimulator().MouseUp();
    EXPECT_TRUE(test::PumpUntil([&] { return m_Tree->GetDisplayText(0, 0) == "0062"; }));
    EXPECT_TRUE(m_Tree->IsRowSelected(9));
}

TEST_F(HistoryTree, DoesNotFollowASingleRowThatMovesAway)
{
    for (int unit = 3; unit < 60; unit++)
        Report(SFormat("%04d", unit).c_str(), unit + 1, Complete);
    test::Show(*m_Frame);
    ASSERT_TRUE(test::PumpUntil([&] { return m_Tree->GetBody()->GetSize().y > 100; }));
    wxListEvent click(wxEVT_LIST_COL_CLICK);
    click.m_col = 2; // the status
    m_Tree->ProcessWindowEvent(click);
    for (const char* const key : {"SortHistoryCol", "SortHistoryAsc"})
        PlonixApp::GetOptions().ClearKey("JobHistory", key); // other tests would read them
    m_Tree->SetScrollPos(wxVERTICAL, 10 * m_Tree->GetRowHeight());

    const String first = m_Tree->GetDisplayText(10, 0);
    const int place = m_Tree->GetCellRect(11, 0).y;
    Report(first.c_str(), 100, InProgress);
    ASSERT_EQ(m_Tree->GetDisplayText(0, 0), first);
    EXPECT_EQ(m_Tree->GetCellRect(11, 0).y, place);
}

TEST_F(HistoryTree, OffersOnlyWhatTheMasterAllows)
{
    test::Show(*m_Frame);
    m_Tree->Select(0);
    const auto offered = [this] {
        vector<String> labels;
        wxTimer close; // again and again, because the menu does not take input at once
        close.Bind(wxEVT_TIMER, [](wxTimerEvent&) { wxUIActionSimulator().Char(WXK_ESCAPE); });
        const auto read = [&](wxMenuEvent& event) {
            for (const wxMenuItem* const item : event.GetMenu()->GetMenuItems())
                labels.push_back(FromWx(item->GetItemLabelText()));
            close.Start(50);
        };
        m_Tree->GetBody()->Bind(wxEVT_MENU_OPEN, read);
        wxListEvent click(wxEVT_LIST_ITEM_RIGHT_CLICK);
        m_Tree->ProcessWindowEvent(click);
        m_Tree->GetBody()->Unbind(wxEVT_MENU_OPEN, read);
        return labels;
    };
    EXPECT_THAT(offered(), IsSupersetOf({"Requeue Selected Work", "VNC to the Engine"}));
    MasterSettings::SetRestrictions({{"Submit Job", true}, {"VNC", true}});
    EXPECT_THAT(offered(),
                AllOf(Contains("Copy Note to Clipboard"), Not(Contains("Requeue Selected Work")),
                      Not(Contains("VNC to the Engine"))));
    MasterSettings::Clear();
}

TEST_F(HistoryTree, ShowsFailuresInTheirColor)
{
    m_Tree->ExpandItem(m_Tree->ItemAtRow(1), true);
    ASSERT_EQ(Rows(), "0002 0001 Run 1 Run 2 - - ");
    EXPECT_EQ(m_Tree->GetRowColor(0), wxpGetColor(ColorName::TextBlue));
    EXPECT_EQ(m_Tree->GetRowColor(2), wxpGetColor(ColorName::TextRed));
}

TEST_F(HistoryTree, KeepsItsRowsAndSelectionWhenTheHistoryIsReplaced)
{
    m_Tree->ExpandItem(m_Tree->ItemAtRow(1), true);
    m_Tree->Select(3);
    JobHistory longer = m_Job->History();
    Append(longer, "0001", 5, Complete);
    Append(longer, "0003", 4, Complete);
    Replace(longer);
    EXPECT_EQ(Rows(), "0003 0002 0001 Run 1 Run 2 - - Run 3 - - ");
    EXPECT_EQ(Rows(/*selected=*/true), "Run 2 ");
}

TEST_F(HistoryTree, RemovesRowsThatTheNewHistoryLacks)
{
    m_Tree->ExpandItem(m_Tree->ItemAtRow(1), true);
    JobHistory shorter;
    Append(shorter, "0001", 1, Unsuccessful);
    Replace(shorter);
    EXPECT_EQ(Rows(), "0001 Run 1 ");
}

TEST_F(HistoryTree, RequeuesFramesIntoTheirOwnImages)
{
    EndRefresh();
    const auto job = test::NewJobWith<SequenceDistributor>(
        {{p_Range, "1-8"}, {p_RenumberStart, "1001"}, {p_PacketSize, "2"}});
    Receive(JobMsg::Create(job));
    const HistoryHold hold(JobList::FindJobInfo(job->ID()));
    JobHistory history;
    Append(history, "0005-0006", 1, Complete);
    JobList::SetHistory(job->ID(), history);
    m_Tree->SetToJob(JobList::FindJobInfo(job->ID()));
    m_Tree->Select(0);
    DiscardSent();

    m_Tree->RequeueSelectedWork();
    const auto sent = TakeSent<JobMsg>();
    ASSERT_THAT(sent, SizeIs(1));
    EXPECT_EQ(sent[0]->m_Job->Get(p_Range), "5-6");
    EXPECT_EQ(sent[0]->m_Job->Get(p_RenumberStart), "1005");

    Receive(JobParameterMsg::Create(job->ID(), p_Pool, UID(/*generate=*/true).ToString()));
    test::CountedMessages questions;
    questions.answer = wxID_CANCEL;
    m_Tree->RequeueSelectedWork();
    EXPECT_EQ(questions.count, 1) << "the new job would wait forever";
    EXPECT_TRUE(TakeSent<JobMsg>().empty());
}

/// The window that a question belongs to gets the keyboard back.
TEST_F(HistoryTree, AsksInItsOwnWindow)
{
    struct Question : wxModalDialogHook {
        Question() { Register(); }
        int Enter(wxDialog* dialog) override
        {
            window = wxGetTopLevelParent(dialog->GetParent());
            return wxID_CANCEL;
        }
        wxWindow* window = nullptr;
    };
    EndRefresh();
    wxFrame other(nullptr, wxID_ANY, "main window");
    wxTheApp->SetTopWindow(&other);
    const auto job = test::NewJobWith<SequenceDistributor>(
        {{p_Range, "1-8"}, {p_Pool, UID(/*generate=*/true).ToString()}});
    Receive(JobMsg::Create(job));
    const HistoryHold hold(JobList::FindJobInfo(job->ID()));
    JobHistory history;
    Append(history, "0005", 1, Complete);
    JobList::SetHistory(job->ID(), history);
    m_Tree->SetToJob(JobList::FindJobInfo(job->ID()));
    m_Tree->Select(0);

    const Question question;
    m_Tree->RequeueSelectedWork();
    EXPECT_EQ(question.window, m_Frame);
    wxTheApp->SetTopWindow(nullptr);
}

}
