#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <wx/frame.h>
#include <wx/textctrl.h>
#include <wx/wxpchoice.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>

#include "clientfarm.h"
#include "findwindow.h"
#include "lists/listctrlbase.h"
#include "support/gui.h"
#include "views/viewmanager.h"
#include "views/viewpresets.h"

using namespace plonix;
using namespace testing;

namespace {

class ViewManagers : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        PlonixApp::GetOptions().ClearSection("Window"); // of the previous test
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Views");
        m_Views = new ViewManager(m_Frame);
        m_Frame->Show();
    }
    void TearDown() override { delete m_Frame; }

    static void ReceiveDefault(const char* preset)
    {
        const auto message = SetMasterOptionsMsg::Create();
        message->m_Section = "ViewPresets";
        message->m_Values = {{"ViewPresets", R"({"count":"1","name":"Team"})"},
                             {"Team-0", R"({"ViewName":"Jobs of the team"})"},
                             {"Default", preset}};
        Receive(message);
    }

    /// Waits until all requested changes have been made, and returns the name of the first view.
    String FirstView()
    {
        const ViewManager::Views& views = m_Views->GetViews();
        m_Views->AddView();
        EXPECT_TRUE(test::PumpUntil([&] { return views.back()->Name() == "New View"; }));
        m_Views->RenameView(views.size() - 1, "Last");
        return views[0]->Name();
    }

    wxFrame* m_Frame = nullptr;
    ViewManager* m_Views = nullptr;
};

TEST_F(ViewManagers, ApplyADefaultOfTheMasterOnce)
{
    for (const char* preset : {"Team", ViewManager::k_DefaultViews}) {
        ReceiveDefault(preset);
        EXPECT_EQ(FirstView(), preset == String("Team") ? "Jobs of the team" : "Overview");
        m_Views->RenameView(0, "Mine");
        ReceiveDefault(preset); // as at each refresh
        EXPECT_EQ(FirstView(), "Mine");
    }
}

TEST_F(ViewManagers, IgnoreADamagedNumberOfViews)
{
    OptionsFile& options = PlonixApp::GetOptions();
    options.ClearSection("View 2");
    options.SetValue("Window", "ViewCount", 200);
    const ViewManager views(m_Frame);
    EXPECT_THAT(views.GetViews().size(), AllOf(Gt(0u), Lt(200u)));
}

TEST_F(ViewManagers, KeepEachEditForTheNextStart)
{
    const std::pair<const char*, std::function<void()>> edits[] = {
        {"name", [this] { m_Views->RenameView(4, "Mine"); }},
        {"lists", [this] { m_Views->SetLists(4, View::Engines); }},
        {"filter", [this] { m_Views->SetMainFilter(4, ViewFilter("priority > 50")); }},
        {"filter bar",
         [this] {
             test::FindIn(*m_Views->GetPage(4), [](wxWindow& window) {
                 auto* const text = dynamic_cast<wxTextCtrl*>(&window);
                 if (text)
                     text->SetValue("shot");
                 return text != nullptr;
             });
         }},
    };
    for (const auto& [name, edit] : edits) {
        PlonixApp::GetOptions().ClearSection("Window");
        edit();
        const ViewManager restarted(m_Frame);
        EXPECT_EQ(restarted.GetViews()[4]->ToMap(), m_Views->GetViews()[4]->ToMap()) << name;
    }
}

TEST_F(ViewManagers, MoveTheLayoutOfAListWithItsView)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const auto layouts = [&options](int count) {
        vector<String> found;
        for (int i = 0; i < count; ++i)
            found.push_back(
                options.GetValue(std::to_string(2600 + i), "SortCol", String())
                + options.GetValue("View " + std::to_string(i), "Splitter 0", String()));
        return found;
    };
    for (int i = 0; i < 8; ++i) {
        options.SetValue(std::to_string(2600 + i), "SortCol", i);
        options.SetValue("View " + std::to_string(i), "Splitter 0", 100 + i);
    }
    m_Views->RemoveView(1);
    FirstView(); // adds one without a layout
    EXPECT_THAT(layouts(5), ElementsAre("0100", "2102", "3103", "4104", ""));

    m_Views->MoveViewUp(2);
    FirstView();
    EXPECT_THAT(layouts(6), ElementsAre("0100", "3103", "2102", "4104", "", ""));

    m_Views->RenameView(1, "Overview");
    m_Views->RenameView(0, "Work");
    m_Views->RestoreDefaultViews();
    FirstView();
    EXPECT_THAT(layouts(6), ElementsAre("3103", "", "2102", "", "0100", ""));
}

TEST_F(ViewManagers, ShowTheJobsOfTheUserWhoseNameChanges)
{
    const auto reportCreatorMode = [](const char* mode) {
        const auto message = SetMasterOptionsMsg::Create();
        message->m_Section = "Distribution";
        message->m_Values = {{"CreatorMode", mode}};
        Receive(message);
    };
    const auto filter = [](const ViewManager& views) {
        return views.GetViews()[1]->MainFilter().GetOnlyCreator();
    };

    reportCreatorMode("1");
    EXPECT_EQ(filter(*m_Views), Application::GetMachineName());
    ClearFarmData(); // the connection is lost
    EXPECT_EQ(filter(*m_Views), Application::GetMachineName());
    {
        const ViewManager restarted(m_Frame);
        EXPECT_EQ(filter(restarted), Application::GetMachineName());
    }
    reportCreatorMode("0");
    EXPECT_EQ(filter(*m_Views), Platform::GetCurrentUserName());

    PlonixApp::GetOptions().SetValue("Configuration", "Creator", "Jim Knopf: Lok");
    EXPECT_TRUE(test::PumpUntil([&] { return filter(*m_Views) == "Jim Knopf: Lok"; }));

    m_Views->SetMainFilter(1, ViewFilter("creator: \"Jim Knopf\\: Lok\" priority > 50"));
    PlonixApp::GetOptions().ClearKey("Configuration", "Creator");
    reportCreatorMode("1");
    EXPECT_TRUE(m_Views->GetViews()[1]->MainFilter().Text().Contains("priority"));
}

TEST_F(ViewManagers, ShowTheUsersOwnJobsAfterAPresetOfSomebodyElse)
{
    const auto message = SetMasterOptionsMsg::Create();
    message->m_Section = "ViewPresets";
    message->m_Values = {{"ViewPresets", R"({"count":"2","name":"Team"})"},
                         {"Team-0", R"({"ViewName":"My Jobs","MainFilter":"Creator:boss"})"},
                         {"Team-1", R"({"ViewName":"Boss","MainFilter":"Creator:boss"})"}};
    Receive(message);
    m_Views->ApplyPreset("Team");
    FirstView();
    const ViewManager::Views& views = m_Views->GetViews();
    EXPECT_EQ(views[0]->MainFilter().GetOnlyCreator(), Platform::GetCurrentUserName());
    EXPECT_EQ(views[1]->MainFilter().GetOnlyCreator(), "boss");
}

TEST_F(ViewManagers, AskBeforeAPresetReplacesThem)
{
    ReceiveDefault("");
    m_Views->ShowCustomize(true);
    for (const auto& [answer, view] :
         {std::pair(wxID_CANCEL, "Overview"), std::pair(wxID_OK, "Jobs of the team")}) {
        test::CountedMessages messages;
        messages.answer = answer;
        EXPECT_TRUE(test::FindIn(*m_Views->GetCurrentPage(), [](wxWindow& window) {
            auto* const choice = dynamic_cast<wxpChoice*>(&window);
            if (!choice || !choice->SetStringSelection("Team"))
                return false;
            wxCommandEvent event(wxEVT_COMBOBOX, choice->GetId());
            return choice->HandleWindowEvent(event);
        }));
        EXPECT_EQ(messages.count, 1);
        EXPECT_EQ(FirstView(), view);
    }
}

TEST_F(ViewManagers, ShowEveryListOfAViewInASmallerWindow)
{
    const auto smallest = [this] {
        int height = 10'000;
        test::FindIn(*m_Views->GetCurrentPage(), [&height](wxWindow& window) {
            if (dynamic_cast<ListCtrlBase*>(&window))
                height = std::min(height, window.GetSize().y);
            return false;
        });
        return height;
    };
    PlonixApp::GetOptions().SetValue("View 0", "Splitter 0", 500); // stored for a large window
    PlonixApp::GetOptions().SetValue("View 0", "Splitter 1", 300);
    m_Views->SetLists(0, View::Jobs);
    m_Views->SetLists(0, View::k_AllLists);
    // The frame's first size can arrive late, and replace the one that is set here.
    ASSERT_TRUE(test::PumpUntil([&] {
        m_Frame->SetClientSize(800, 1000);
        return smallest() > 100;
    }));

    m_Views->SelectView(1);
    ASSERT_TRUE(test::PumpUntil([&] {
        m_Frame->SetClientSize(800, 350);
        return m_Views->GetSize().y == 350;
    }));
    m_Views->SelectView(0);
    EXPECT_TRUE(test::PumpUntil([&] { return smallest() >= 50; }));
}

TEST_F(ViewManagers, StayInTheirGroupsOfTabsWhileViewsAreEdited)
{
    const auto arrangement = [this] {
        // Each group starts with its name.
        wxString text = m_Views->SavePerspective().BeforeFirst('@');
        return (text.BeforeFirst('|').AfterFirst('=') + "|" + text.AfterFirst('|').AfterFirst('='))
            .ToStdString();
    };
    m_Views->Split(2, wxRIGHT);
    m_Views->SelectView(0);
    EXPECT_EQ(arrangement(), "*0,1,3,4|+2");
    m_Views->SetLists(2, View::Jobs);
    EXPECT_EQ(arrangement(), "*0,1,3,4|+2");
    m_Views->RemoveView(1);
    EXPECT_EQ(FirstView(), "Overview");
    EXPECT_EQ(arrangement(), "*0,2,3,4|+1");
}

TEST(ViewPresets, AreReplacedByOneWhoseNameDiffersOnlyInCase)
{
    ViewPresets presets;
    const auto save = [&presets](const char* name, const char* view) {
        ViewPresets::Views views;
        views.push_back(std::make_unique<View>(OptionMap{{"ViewName", view}}));
        presets.Read(presets.WithPreset(name, views));
    };
    save("Team", "old");
    save("team", "new");
    EXPECT_THAT(presets.Names(), ElementsAre("Team"));
    const auto views = presets.Find("TEAM");
    ASSERT_EQ(views.size(), 1u);
    EXPECT_EQ(views[0]->Name(), "new");
}

}
