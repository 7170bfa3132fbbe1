#include <wx/wxplonixframe.h>

#include <wx/menu.h>

#include <plonix/plonixapp.h>
#include <wx/openwindows.h>
#include <wx/windowhelpers.h>
#include <wx/wxpstring.h>

#include "dialogs/windowplace.h"
#include "support/gui.h"

using namespace plonix;

namespace {

using Frames = test::Gui;

wxPlonixFrame* OpenMainWindow()
{
    auto* frame = new wxPlonixFrame("Main");
    frame->LoadWindowPosition();
    frame->FinishedBuilding();
    frame->Show();
    return frame;
}

String Saved(const char* key)
{
    return PlonixApp::GetOptions().GetValue("Window", key, String::Null);
}

TEST_F(Frames, ReturnToTheirPlaceAlsoAfterBeingMaximized)
{
    const wxRect place(300, 200, 500, 400);
    const char* text = "300, 200, 500, 400";
    PlonixApp::GetOptions().SetValue("Window", "Window", String(text));

    wxPlonixFrame* frame = OpenMainWindow();
    EXPECT_TRUE(test::PumpUntil([&] { return frame->IsActive() && frame->GetRect() == place; }))
        << "the first window of a process is the hardest to place";

    frame->Maximize();
    EXPECT_TRUE(test::PumpUntil([&] { return frame->GetCurrentSize().x > 1000; }));
    frame->SaveWindowPosition();
    EXPECT_TRUE(Saved("Window") == text) << Saved("Window").c_str();
    delete frame;

    frame = OpenMainWindow();
    EXPECT_TRUE(test::PumpUntil([&] { return frame->IsMaximized() && frame->GetSize().x > 1000; }));
    frame->Maximize(false);
    EXPECT_TRUE(test::PumpUntil([&] { return frame->GetSize() == place.GetSize(); }));
    EXPECT_TRUE(test::PumpUntil([&] { return frame->GetRestoredSize() == place.GetSize(); }));
    delete frame;
}

TEST_F(Frames, ReturnToTheirPlaceIfTheFirstOneOpensMaximized)
{
    const wxRect place(300, 200, 500, 400);
    PlonixApp::GetOptions().SetValue("Window", "Window", String("300, 200, 500, 400"));
    PlonixApp::GetOptions().SetValue("Window", "IsMaximized", true);
    wxPlonixFrame* const frame = OpenMainWindow();
    ASSERT_TRUE(test::PumpUntil([&] { return frame->IsActive() && frame->GetSize().x > 1000; }));
    frame->Maximize(false);
    EXPECT_TRUE(test::PumpUntil([&] { return frame->GetRect() == place; }));
    delete frame;
}

TEST_F(Frames, DoNotSaveTheSizeToWhichTheyShrinkWhileTheyOpen)
{
    PlonixApp::GetOptions().SetValue("Window", "Window", String("300, 200, 500, 400"));
    wxPlonixFrame* frame = OpenMainWindow();
    bool activated = false;
    frame->Bind(wxEVT_ACTIVATE, [&](wxActivateEvent& event) {
        event.Skip();
        activated = true;
    });
    ASSERT_TRUE(test::PumpUntil([&] { return activated; }));

    bool shrunk = false;
    frame->Bind(wxEVT_SIZE, [&](wxSizeEvent& event) {
        event.Skip();
        shrunk |= event.GetSize() == wxSize(161, 50);
    });
    frame->SetSize(161, 50);
    ASSERT_TRUE(test::PumpUntil([&] { return shrunk; }));
    EXPECT_EQ(frame->GetRestoredSize(), wxSize(500, 400)) << "the size that is saved";
    delete frame;
}

TEST_F(Frames, FitSmallerDisplays)
{
    PlonixApp::GetOptions().SetValue("Old", "Window", String("50, 40, 9000, 300"));
    auto* const frame = new wxFrame(nullptr, wxID_ANY, "Frame");
    wxSetWindowPos(frame, "Old", /*offset=*/0);
    EXPECT_EQ(frame->GetPosition(), wxPoint(0, 40));
    EXPECT_EQ(frame->GetSize(), wxSize(wxGetDisplaySize().x, 300));

    PlonixApp::GetOptions().SetValue("Old", "Window", String("1250, 40, 20, 20"));
    wxSetWindowPos(frame, "Old", /*offset=*/0, /*minSize=*/wxSize(300, 200));
    EXPECT_EQ(frame->GetRect(), wxRect(980, 40, 300, 200)) << "it has grown since then";
    delete frame;
}

TEST_F(Frames, CascadeFromTheSamePlace)
{
    const char* const corner = "980, 824, 300, 200"; // of the display
    PlonixApp::GetOptions().SetValue("Cascade", "Window", String(corner));
    auto* const frame = new wxFrame(nullptr, wxID_ANY, "Second");
    wxSetWindowPos(frame, "Cascade", /*offset=*/20);
    EXPECT_EQ(frame->GetPosition(), wxPoint(1000, 844));
    wxSaveWindowPos(frame, "Cascade", /*offset=*/20);
    EXPECT_EQ(PlonixApp::GetOptions().GetValue("Cascade", "Window", String()), corner);
    delete frame;
}

TEST(WindowPlace, IsMovedOntoTheDisplaysThatShowIt)
{
    const struct {
        const char* name;
        vector<wxRect> displays;
        wxRect window;
        wxRect moved;
    } k_Cases[] = {
        {"fits", {{0, 0, 1366, 768}}, {100, 50, 900, 600}, {100, 50, 900, 600}},
        {"off the right", {{0, 0, 1366, 768}}, {1300, 50, 900, 600}, {466, 50, 900, 600}},
        {"off the top left", {{0, 30, 1366, 738}}, {-500, -90, 900, 600}, {0, 30, 900, 600}},
        {"too wide", {{0, 0, 1366, 768}}, {100, 50, 2000, 600}, {0, 50, 1366, 600}},
        {"too high", {{0, 30, 1366, 738}}, {100, 50, 900, 1300}, {100, 30, 900, 738}},
        {"on the display that has gone", {{0, 0, 1366, 768}}, {-1800, 50, 900, 600}, {}},
        {"on the lower of two displays",
         {{0, 0, 1366, 768}, {1366, 0, 2560, 1440}},
         {100, 300, 900, 600},
         {100, 168, 900, 600}},
        {"on both displays",
         {{0, 0, 1366, 768}, {1366, 0, 2560, 1440}},
         {900, 300, 900, 600},
         {900, 300, 900, 600}},
    };
    for (const auto& [name, displays, window, moved] : k_Cases)
        EXPECT_EQ(FitToDisplays(window, displays), moved) << name;
}

TEST(WindowPlace, IsWidenedOnTheDisplayThatShowsIt)
{
    const wxRect displays[] = {{0, 0, 1000, 800}, {1000, 0, 1600, 900}};
    const struct {
        wxRect window;
        int width;
        wxRect widened;
    } k_Cases[] = {
        {{100, 50, 400, 300}, 300, {100, 50, 400, 300}},
        {{100, 50, 400, 300}, 800, {100, 50, 800, 300}},
        {{1900, 50, 400, 300}, 800, {1800, 50, 800, 300}},
        {{900, 50, 400, 300}, 9000, {1000, 50, 1600, 300}},
    };
    for (const auto& [window, width, widened] : k_Cases)
        EXPECT_EQ(Widen(window, width, displays), widened) << window.x << " " << width;
}

TEST_F(Frames, KeepWhatTheUserHasChangedAfterBeingWidened)
{
    const struct {
        std::function<void(wxFrame& frame)> change;
        const char* saved;
    } k_Cases[] = {
        {[](wxFrame&) {}, "300, 200, 500, 400"},
        {[](wxFrame& frame) { frame.Move(40, 30); }, "40, 30, 500, 400"},
        {[](wxFrame& frame) { frame.SetSize(50, 60, 700, 350); }, "50, 60, 700, 350"},
    };
    for (const auto& [change, saved] : k_Cases) {
        PlonixApp::GetOptions().SetValue("Widened", "Window", String("300, 200, 500, 400"));
        const wxWeakRef<wxFrame> frame = new wxFrame(nullptr, wxID_ANY, "Frame");
        wxKeepWindowPos(frame, "Widened");
        wxWidenWindow(frame, 1100);
        EXPECT_LT(frame->GetPosition().x, 300);
        change(*frame);
        frame->Close();
        EXPECT_EQ(PlonixApp::GetOptions().GetValue("Widened", "Window", String()), String(saved));
        ASSERT_TRUE(test::PumpUntil([&] { return !frame; }));
    }
}

TEST_F(Frames, KeepTheirPlaceIfTheyAreClosedMaximized)
{
    const char* text = "300, 200, 500, 400";
    PlonixApp::GetOptions().SetValue("Kept", "Window", String(text));
    auto* const frame = new wxFrame(nullptr, wxID_ANY, "Frame");
    wxKeepWindowPos(frame, "Kept");
    frame->Maximize();
    frame->Show();
    ASSERT_TRUE(test::PumpUntil([&] { return frame->IsMaximized() && frame->GetSize().x > 1000; }));
    frame->Close();
    EXPECT_EQ(PlonixApp::GetOptions().GetValue("Kept", "Window", String()), text);
}

TEST_F(Frames, CloseWithTheMainWindow)
{
    wxPlonixFrame* frame = OpenMainWindow();
    const wxWeakRef<wxPlonixFrame> second = new wxPlonixFrame("Second");
    second->Show();
    EXPECT_EQ(wxPlonixFrame::s_Frame, frame);
    delete frame;
    EXPECT_FALSE(second);
    EXPECT_FALSE(wxPlonixFrame::s_Frame);
}

vector<std::string> MenuLabels(const wxMenu& menu)
{
    vector<std::string> labels;
    for (const wxMenuItem* item : menu.GetMenuItems())
        labels.push_back(item->IsSeparator() ? "-" : FromWx(item->GetItemLabelText()));
    return labels;
}

TEST_F(Frames, AreListedInTheWindowMenuUntilTheyClose)
{
    OpenMainWindow();
    EXPECT_THAT(MenuLabels(*wxGetOpenWindowMenu()), testing::ElementsAre("No open windows"));

    const auto open = [](const char* title, const char* group) {
        auto* frame = new wxPlonixFrame(title);
        frame->Show();
        wxOpenUserWindow(frame, group);
        return wxWeakRef<wxPlonixFrame>(frame);
    };
    const auto history = open("History of R&D", "B");
    const auto plain = open("Plain", "");
    const auto output = open("Output", "A");

    wxMenu* menu = wxGetOpenWindowMenu();
    EXPECT_THAT(MenuLabels(*menu),
                testing::ElementsAre("Main Window", "-", "Plain", "-", "   A", "Output", "-",
                                     "   B", "History of R&D", "-", "Collect All", "Close All"));

    delete plain.get();
    const auto choose = [&](const char* label) {
        wxCommandEvent event(wxEVT_MENU, menu->FindItem(label));
        menu->ProcessEvent(event);
    };
    choose("Collect All");
    EXPECT_TRUE(
        test::PumpUntil([&] { return history->GetRect().Contains(output->GetPosition()); }));
    choose("Close All");
    EXPECT_TRUE(test::PumpUntil([&] { return !history && !output; }));
    EXPECT_THAT(MenuLabels(*wxGetOpenWindowMenu()), testing::ElementsAre("No open windows"));
}

TEST_F(Frames, StayInTheWindowMenuIfTheyDoNotClose)
{
    OpenMainWindow();
    auto* frame = new wxPlonixFrame("Edited");
    frame->Bind(wxEVT_CLOSE_WINDOW, [](wxCloseEvent& event) {
        if (event.CanVeto())
            event.Veto();
        else
            event.Skip();
    });
    wxOpenUserWindow(frame, "");
    EXPECT_FALSE(frame->Close());
    EXPECT_THAT(MenuLabels(*wxGetOpenWindowMenu()), testing::Contains("Edited"));
    frame->Close(/*force=*/true);
    EXPECT_THAT(MenuLabels(*wxGetOpenWindowMenu()), testing::ElementsAre("No open windows"));
}

}
