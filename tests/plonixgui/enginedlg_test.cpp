#include <wx/frame.h>
#include <wx/weakref.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchecklistbox.h>
#include <wx/wxptextctrl.h>

#include <plonix/plonixapp.h>
#include <plonix/poolmessages.h>
#include <plonix/processnames.h>
#include <zelk/optionsfile.h>

#include "clientfarm.h"
#include "farm/pools.h"
#include "farm/watcher.h"
#include "findwindow.h"
#include "lists/enginelistctrl.h"
#include "properties/propertygrid.h"
#include "settings/drivemapperdlg.h"
#include "settings/enginedlg.h"
#include "support/gui.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr ParameterRow k_Rows[] = {
    {.name = "Threads", .flags = Parameter::Engine | Parameter::Option, .defaultValue = "4"}};

/// One engine's window, while another administrator changes the same engine.
class EngineWindow : public test::ClientFarm {
protected:
    void SetUp() override
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        EndRefresh();
        Pools::Change({{m_Day, "day"}, {m_Night, "night"}});
        PlonixApp::GetOptions().SetValue("EngineDlg", "Product", m_Product);
        m_Engine = AddEngine("node");
        m_Frame = new wxFrame(nullptr, wxID_ANY, "Engines");
        m_List = new EngineListCtrl(m_Frame, 2500, {});
        m_Window = OpenFor({m_Engine->ID()}, "node");
        ASSERT_TRUE(m_Window);
        DiscardSent();
    }

    wxWindow* OpenFor(const set<UID>& engines, const wxString& title)
    {
        m_List->Refill();
        m_List->SetSelection(engines);
        EngineDlg::Open(EngineDlg::k_Settings);
        return wxWindow::FindWindowByLabel("Configure Engine: " + title);
    }

    void TearDown() override
    {
        if (m_Window)
            m_Window->Destroy();
        delete m_Frame;
        Pools::Clear();
    }

    void Report(const std::function<void(Engine&)>& change)
    {
        const auto message = EngineMsg::Create(*m_Engine);
        change(*message);
        Receive(message);
        EngineWatcher::UpdateMarked();
    }

    wxTextCtrl* FindDevices()
    {
        wxTextCtrl* found = nullptr;
        test::FindIn(*m_Window, [&](wxWindow& window) {
            found = dynamic_cast<wxTextCtrl*>(&window);
            return found && found->GetToolTipText().Contains("GPU devices");
        });
        return found;
    }

    /// The window offers only one product of each name.
    static UID InstallOnce()
    {
        static const UID product = test::InstallProduct(k_Rows, "Renderer");
        return product;
    }

    const UID m_Product = InstallOnce();
    const UID m_Day{/*generate=*/true};
    const UID m_Night{/*generate=*/true};
    std::shared_ptr<EngineInfo> m_Engine;
    wxFrame* m_Frame = nullptr;
    EngineListCtrl* m_List = nullptr;
    wxWeakRef<wxWindow> m_Window;
};

TEST_F(EngineWindow, ShowsWhatOthersChangeAndKeepsIt)
{
    wxTextCtrl* const devices = FindDevices();
    Report([this](Engine& engine) {
        engine.SetPools({m_Day});
        engine.Set(p_UseGPUs, "2");
    });
    EXPECT_EQ(devices->GetValue(), "2");
    test::Select(*m_Window, "night");
    test::Press(*m_Window, "<-- Add Pool");
    test::Press(*m_Window, "Apply");
    const auto sent = TakeSent<EngineMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_THAT(sent[0]->GetAllPools(), ElementsAre(m_Day, m_Night));
}

TEST_F(EngineWindow, KeepsTheOtherEntriesInTheListsOfAllEngines)
{
    const UID hidden(/*generate=*/true);
    const auto other = EngineMsg::Create(*AddEngine("other"));
    other->SetPools({m_Night});
    other->DisableProducts({hidden});
    other->RestrictDays(0b10);
    Receive(other);
    wxWindow* const window = OpenFor({m_Engine->ID(), other->ID()}, "node and 1 more");
    test::Select(*window, "day");
    test::Press(*window, "<-- Add Pool");
    test::FindIn(*window, [](wxWindow& found) {
        auto* const products = dynamic_cast<wxpCheckListBox*>(&found);
        if (products)
            products->Uncheck(products->FindString("Renderer"));
        return products != nullptr;
    });
    test::FindIn(*window, [](wxWindow& found) {
        auto* const box = dynamic_cast<wxpCheckBox*>(&found);
        if (!box || !box->GetToolTipText().Contains("Tuesday"))
            return false;
        box->SetValue(true);
        wxCommandEvent event(wxEVT_CHECKBOX, box->GetId());
        return box->ProcessWindowEvent(event);
    });
    DiscardSent();
    test::Press(*window, "Apply");
    const auto sent = TakeSent<EngineMsg>();
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_THAT(sent[0]->GetAllPools(), ElementsAre(m_Day));
    EXPECT_THAT(sent[1]->GetAllPools(), ElementsAre(m_Night, m_Day));
    EXPECT_EQ(sent[1]->DisabledProducts(), (set<UID>{hidden, m_Product}));
    EXPECT_EQ(sent[1]->RestrictedDays(), 0b110);

    // The highest priority, although there is no other pool in the list that the user sees.
    test::Press(*window, "Increase Priority");
    test::Press(*window, "Apply");
    window->Destroy();
    const auto raised = TakeSent<EngineMsg>();
    ASSERT_EQ(raised.size(), 1u);
    EXPECT_THAT(raised[0]->GetAllPools(), ElementsAre(m_Day, m_Night));
}

TEST_F(EngineWindow, ShowsNewOptionsAndDefaults)
{
    const auto options = EngineOptionsMsg::Create();
    options->AddEngine(m_Engine->ID());
    options->m_ProductID = m_Product;
    options->AddOption("Threads", "8");
    Receive(options);
    const auto defaults = DefaultEngineMsg::Create();
    defaults->Set(p_UseGPUs, "2");
    Receive(defaults);
    EngineWatcher::UpdateMarked();

    EXPECT_EQ(FindDevices()->GetValue(), "2");
    EXPECT_TRUE(test::FindIn(*m_Window, [](wxWindow& window) {
        OptionMap values;
        if (const auto* const grid = dynamic_cast<PropertyGrid*>(&window))
            grid->AddStoredValues(values);
        return values["Threads"] == "8";
    }));
    PlonixObject::Erase(k_DefaultEngineID);
}

TEST_F(EngineWindow, LeavesTheFieldThatIsBeingEditedAlone)
{
    wxTextCtrl* const devices = FindDevices();
    devices->SetFocus();
    ASSERT_TRUE(test::PumpUntil([&] { return devices->HasFocus(); }));
    Report([](Engine& engine) { engine.Set(p_UseGPUs, "2"); });
    EXPECT_EQ(devices->GetValue(), "");

    m_Window->FindWindow(wxID_CANCEL)->SetFocus();
    ASSERT_TRUE(test::PumpUntil([&] {
        EngineWatcher::UpdateMarked();
        return devices->GetValue() == "2";
    }));
}

TEST_F(EngineWindow, AsksBeforeItIgnoresATypedTime)
{
    wxTextCtrl* minutes = nullptr;
    Report([](Engine& engine) { engine.SetIdleSleepTime(30); });
    test::FindIn(*m_Window, [&](wxWindow& window) {
        minutes = dynamic_cast<wxTextCtrl*>(&window);
        return minutes && minutes->GetValue() == "30";
    });
    ASSERT_TRUE(minutes);
    test::CountedMessages questions;
    const struct {
        const char* typed;
        int questions;
        unsigned sent;
    } cases[] = {{"1h", 1, 0}, {"60", 0, 60}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.typed);
        minutes->SetFocus();
        ASSERT_TRUE(test::PumpUntil([&] { return minutes->HasFocus(); }));
        minutes->ChangeValue(row.typed);
        minutes->MarkDirty(); // as typing does
        m_Window->FindWindow(wxID_CANCEL)->SetFocus(); // as a click on a button does
        ASSERT_TRUE(test::PumpUntil([&] { return !minutes->HasFocus(); }));
        questions.count = 0;
        test::Press(*m_Window, "Apply");
        EXPECT_EQ(questions.count, row.questions);
        const auto sent = TakeSent<EngineMsg>();
        EXPECT_EQ(sent.empty() ? 0 : sent[0]->GetIdleSleepTime(), row.sent);
    }
}

TEST_F(EngineWindow, KeepsTheFocusWhenItDisablesTheClickedButton)
{
    auto* const window = dynamic_cast<wxTopLevelWindow*>(m_Window.get());
    ASSERT_TRUE(test::PumpUntil([&] { return window->IsActive(); }));
    Report([](Engine& engine) { engine.SetPriority(30); });
    wxWindow* const reset = wxWindow::FindWindowByLabel("Reset to Default", m_Window);
    ASSERT_TRUE(reset && reset->IsEnabled());
    reset->SetFocus();
    ASSERT_TRUE(test::PumpUntil([&] { return reset->HasFocus(); }));

    test::Press(*m_Window, "Reset to Default");
    EXPECT_FALSE(reset->IsEnabled());
    EXPECT_FALSE(reset->HasFocus());
    EXPECT_TRUE(m_Window->IsDescendant(wxWindow::FindFocus()));
}

TEST_F(EngineWindow, KeepsWhatTheDriveWizardDoesNotEdit)
{
    const UID product = test::InstallProduct(std::array<ParameterRow, 1>{{{.name = p_Resources}}});
    const auto options = EngineOptionsMsg::Create();
    options->AddEngine(m_Engine->ID());
    options->AddOptions(product, {{p_Resources, "/shots = nas"}, {p_Username, "render"}});
    Receive(options);

    DriveMapperDlg wizard(nullptr);
    vector<wxTextCtrl*> texts;
    test::FindIn(wizard, [&](wxWindow& window) {
        if (auto* const text = dynamic_cast<wxTextCtrl*>(&window))
            texts.push_back(text);
        return false;
    });
    ASSERT_THAT(texts, SizeIs(3));
    texts[1]->SetValue("r");
    texts[1]->SetValue("");
    wizard.SendAll();
    const auto sent = TakeSent<EngineOptionsMsg>();
    ASSERT_THAT(sent, SizeIs(1));
    EXPECT_THAT(sent[0]->m_Options,
                ElementsAre(Pair(p_Resources, "/shots = nas"), Pair(p_Username, "")));
}

TEST_F(EngineWindow, AsksBeforeItDeletesAPool)
{
    test::CountedMessages questions;
    questions.answer = 0;
    test::Select(*m_Window, "night");
    test::Press(*m_Window, "Delete Pool");
    EXPECT_EQ(questions.count, 1);
    EXPECT_THAT(TakeSent<DeletePoolMsg>(), IsEmpty());
    questions.answer = wxID_OK;
    test::Press(*m_Window, "Delete Pool");
    EXPECT_THAT(TakeSent<DeletePoolMsg>(), SizeIs(1));
}

}
