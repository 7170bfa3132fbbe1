#include "shell/selectiontracker.h"

#include <wx/button.h>
#include <wx/frame.h>
#include <wx/listbase.h>
#include <wx/sizer.h>

#include <wx/wxpnotebook.h>

#include "clientfarm.h"
#include "lists/enginelistctrl.h"
#include "lists/joblistctrl.h"
#include "panels/infopane.h"
#include "support/input.h"

using namespace plonix;
using namespace testing;

namespace {

class SelectionTrackers : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        EndRefresh();
        StartUnit(*AddJob(), *AddEngine());

        m_Frame = new wxFrame(nullptr, wxID_ANY, "Farm", wxDefaultPosition, wxSize(900, 700));
        m_Jobs = new JobListCtrl(m_Frame, 2600, {});
        m_Engines = new EngineListCtrl(m_Frame, 2500, {});
        m_Button = new wxButton(m_Frame, wxID_ANY, "Other");
        m_Pane = new InfoPane(m_Frame);
        auto* const sizer = new wxBoxSizer(wxVERTICAL);
        for (wxWindow* const child : m_Frame->GetChildren())
            sizer->Add(child, wxSizerFlags(1).Expand());
        m_Frame->SetSizer(sizer);
        m_Tracker.emplace(*m_Pane);
        m_Frame->Bind(wxEVT_LIST_ITEM_SELECTED, &SelectionTracker::OnSelected, &*m_Tracker);
        m_Frame->Bind(wxEVT_LIST_ITEM_DESELECTED, &SelectionTracker::OnDeselected, &*m_Tracker);
        test::Show(*m_Frame);
    }

    void TearDown() override
    {
        delete m_Frame;
        m_Tracker.reset();
    }

    /// Selects the first row and waits until the info pane has followed, which moves the focus.
    void Select(ListCtrlBase& list)
    {
        m_Button->SetFocus();
        list.Select(0);
        EXPECT_TRUE(test::PumpUntil([&list] { return HasFocus(list); }));
    }

    static bool HasFocus(const ListCtrlBase& list)
    {
        return list.IsDescendant(wxWindow::FindFocus());
    }

    /// As Ctrl and the right mouse button do.
    static void Deselect(ListCtrlBase& list, int row)
    {
        wxListEvent event(wxEVT_LIST_ITEM_DESELECTED, list.GetId());
        event.SetEventObject(&list);
        event.m_itemIndex = row;
        list.ProcessWindowEvent(event);
    }

    wxString FirstTab() const
    {
        return dynamic_cast<wxpNotebook&>(*m_Pane->GetChildren().front()).GetPageText(0);
    }

    wxFrame* m_Frame = nullptr;
    InfoPane* m_Pane = nullptr;
    JobListCtrl* m_Jobs = nullptr;
    EngineListCtrl* m_Engines = nullptr;
    wxButton* m_Button = nullptr;
    std::optional<SelectionTracker> m_Tracker;
};

TEST_F(SelectionTrackers, ReturnTheFocusWithTheSelection)
{
    Select(*m_Jobs);
    Select(*m_Engines);
    EXPECT_FALSE(m_Jobs->HasSelection());
    m_Tracker->SelectPrevious();
    EXPECT_TRUE(m_Jobs->HasSelection());
    EXPECT_FALSE(m_Engines->HasSelection());
    EXPECT_TRUE(HasFocus(*m_Jobs));
}

TEST_F(SelectionTrackers, KeepOneSelectionAtAnyTime)
{
    Select(*m_Jobs);
    m_Engines->Select(0);
    EXPECT_FALSE(m_Jobs->HasSelection()) << "a command can follow the click at once";
    EXPECT_TRUE(m_Engines->HasSelection());
}

TEST_F(SelectionTrackers, KeepTheJobSelectedWhoseActiveWorkIsClicked)
{
    Select(*m_Jobs);
    auto& work = dynamic_cast<ListCtrlBase&>(*wxWindow::FindWindowById(8001, m_Pane));
    work.Select(0);
    EXPECT_TRUE(work.HasSelection());
    EXPECT_TRUE(m_Jobs->HasSelection());
    m_Engines->Select(0);
    EXPECT_FALSE(work.HasSelection()) << "a command can follow the click at once";
}

TEST_F(SelectionTrackers, ShowTheNewRecordsAfterTheFarmWasCleared)
{
    Select(*m_Jobs);
    EXPECT_EQ(FirstTab(), "Details");
    m_Tracker->Clear();
    EXPECT_FALSE(m_Jobs->HasSelection());
    EXPECT_EQ(FirstTab(), "Nothing Selected");
    Select(*m_Jobs);
    EXPECT_EQ(FirstTab(), "Details");
}

TEST_F(SelectionTrackers, FollowARestoredSelectionThatIsChanged)
{
    Select(*m_Jobs);
    Select(*m_Engines);
    m_Tracker->SelectPrevious();
    EXPECT_EQ(FirstTab(), "Details");
    Deselect(*m_Jobs, 0);
    EXPECT_TRUE(test::PumpUntil([this] { return FirstTab() == "Nothing Selected"; }));
}

}
