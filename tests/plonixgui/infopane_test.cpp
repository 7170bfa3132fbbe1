#include "panels/infopane.h"

#include <wx/frame.h>

#include <wx/wxdblistctrl.h>
#include <wx/wxpnotebook.h>
#include <wx/wxtextlinectrl.h>

#include "clientfarm.h"
#include "farm/watcher.h"
#include "findwindow.h"
#include "panels/joberrorspanel.h"
#include "support/gui.h"

using namespace plonix;
using namespace testing;

namespace {

class InfoPanes : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        EndRefresh();
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Info", wxDefaultPosition, wxSize(900, 700));
        m_Pane = new InfoPane(m_Frame);
        m_Frame->Show();
        m_Book = dynamic_cast<wxpNotebook*>(m_Pane->GetChildren().front());
    }

    void TearDown() override { delete m_Frame; }

    void Open(const wxString& caption)
    {
        for (size_t page = 0; page < m_Book->GetPageCount(); page++) {
            if (m_Book->GetPageText(page) == caption)
                m_Book->SetSelection(page);
        }
        EXPECT_EQ(m_Book->GetPageText(m_Book->GetSelection()), caption);
    }

    size_t TakeHistoryRequests()
    {
        const auto sent = TakeSent<GetJobInfoMsg>();
        return std::ranges::count_if(sent, [](const auto& message) { return message->m_History; });
    }

    wxFrame* m_Frame = nullptr;
    InfoPane* m_Pane = nullptr;
    wxpNotebook* m_Book = nullptr;
};

TEST_F(InfoPanes, RequestHistoriesOnlyForPagesThatAreLookedAt)
{
    const auto job = AddJob();
    const auto other = AddJob();
    m_Pane->SetToJob(job);
    Open("Details");
    m_Pane->SetToJob(other);
    EXPECT_EQ(TakeHistoryRequests(), 0);

    Open("Errors");
    EXPECT_EQ(TakeHistoryRequests(), 1);
    Open("Histogram");
    EXPECT_EQ(TakeHistoryRequests(), 0) << "the client has it";
    m_Pane->SetToJob(job);
    EXPECT_EQ(TakeHistoryRequests(), 1);
}

TEST_F(InfoPanes, ShowTheErrorOfAUnitThatHasNoOutput)
{
    const auto job = AddJob();
    m_Pane->SetToJob(job);
    Open("Errors");
    JobHistory history;
    history.Append(*job->GetJob(), "0001", UID(/*generate=*/true), UID(/*generate=*/true),
                   {JobStatus::Unsuccessful, Time::CurrentTime(), "a wrong option"});
    JobList::SetHistory(job->ID(), history);
    JobWatcher::UpdateMarked();

    test::FindIn(*m_Book->GetPage(m_Book->GetSelection()), [](wxWindow& window) {
        auto* const list = dynamic_cast<wxDBListCtrl*>(&window);
        if (!list)
            return false;
        EXPECT_EQ(list->GetItemCount(), 1);
        EXPECT_EQ(list->GetDisplayText(0, 1), "a wrong option")
            << "the other columns may be hidden";
        wxListEvent event(wxEVT_LIST_ITEM_ACTIVATED, list->GetId());
        event.m_itemIndex = 0;
        return list->ProcessWindowEvent(event);
    });
    const auto shows = [](wxWindow& window) {
        const auto* const text = dynamic_cast<wxTextLineCtrl*>(&window);
        return text && text->GetLineCount() == 1 && text->GetLine(0) == "a wrong option";
    };
    EXPECT_TRUE(std::ranges::any_of(wxTopLevelWindows, [&](wxWindow* window) {
        return window != m_Frame && test::FindIn(*window, shows) && window->Destroy();
    }));
}

TEST_F(InfoPanes, IgnoreWidthsFromWhenTheErrorsHadOtherColumns)
{
    PlonixApp::GetOptions().SetValue("JobErrorsInfoPanel", "Columns", String("100, 20"));
    EXPECT_TRUE(test::FindIn(*new JobErrorsPanel(m_Frame), [](wxWindow& window) {
        const auto* const list = dynamic_cast<wxDBListCtrl*>(&window);
        return list && list->GetColumnWidth(1) > 20;
    }));
}

TEST_F(InfoPanes, FollowARecordThatIsRemovedAndComesBack)
{
    const auto engine = AddEngine("node 7");
    const auto title = [this] {
        JobWatcher::UpdateMarked();
        EngineWatcher::UpdateMarked();
        wxString text;
        for (const wxWindow* const child : m_Pane->GetChildren()) {
            if (child != m_Book && child->IsShown())
                text += child->GetLabel();
        }
        return text;
    };
    m_Pane->SetToEngine(engine);
    EXPECT_EQ(title(), "");
    Receive(RemoveEngineMsg::Create(engine->ID()));
    EXPECT_EQ(title(), "Removed: node 7");
    Receive(EngineMsg::Create(*engine));
    EXPECT_EQ(title(), "");
    EXPECT_EQ(engine.use_count(), 1) << "the pane still shows the old record";

    const auto job = AddJob({{p_Name, "shot"}});
    m_Pane->SetToJob(job);
    Receive(DeleteJobMsg::Create(job->ID()));
    EXPECT_EQ(title(), "Removed: shot");
    m_Pane->SetToNone();
    EXPECT_EQ(title(), "");
}

}
