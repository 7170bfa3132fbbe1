#include "themed.h"

#include "controls/perspective.h"

#include <plonix/plonixapp.h>
#include <wx/wxpnotebook.h>
#include <wx/wxppanel.h>
#include <zelk/optionsfile.h>

namespace {

using namespace plonix;

TEST(Perspective, ReadsWhatIsUsable)
{
    struct Case {
        const char* text;
        const char* usable; ///< For a notebook of four pages.
    };
    const Case cases[] = {
        {"A=0,*2|B=3,+1@sizes", "A=0,*2|B=3,+1@sizes"},
        {"A=*0,7,1@", "A=*0,1,2,3@"}, // page 7 no longer exists, 2 and 3 are new
        {"A=*0,0,1,x,2|B=9|C=2,+3@", "A=*0,1,2|C=+3@"},
        {"A=0,1,2,3", "A=*0,1,2,3@"},
    };
    for (const Case& c : cases) {
        const auto perspective = Perspective::Parse(c.text, 4);
        ASSERT_TRUE(perspective) << c.text;
        EXPECT_EQ(perspective->ToString(), c.usable);
    }
    for (const char* text : {"", "@", "@sizes", "A=@", "A=9|B=x@", "|=,@"})
        EXPECT_FALSE(Perspective::Parse(text, 4)) << text;
}

class Notebook : public test::Themed {
protected:
    wxpNotebook* Create(const char* key)
    {
        auto* notebook = new wxpNotebook(m_Panel, wxID_ANY, key);
        notebook->SetSize(500, 300);
        for (const char* name : {"Jobs", "Engines", "Work", "History"})
            notebook->AddPage(new wxpPanel(notebook), name);
        return notebook;
    }
};

TEST_F(Notebook, RestoresItsLayout)
{
    auto* notebook = Create("Layout");
    EXPECT_FALSE(notebook->LoadLayout());
    notebook->Split(2, wxRIGHT);
    notebook->Split(3, wxBOTTOM);
    notebook->SetSelection(1);
    notebook->SaveLayout();
    const wxString saved = notebook->SavePerspective();
    EXPECT_EQ(saved.BeforeFirst('@').Freq('|'), 2);

    auto* restored = Create("Layout");
    EXPECT_TRUE(restored->LoadLayout());
    EXPECT_EQ(restored->SavePerspective(), saved);
    EXPECT_EQ(restored->GetSelection(), 1);
    EXPECT_TRUE(restored->GetPage(3)->IsShown());
}

TEST_F(Notebook, KeepsItsArrangementIfTheLayoutIsUnusable)
{
    PlonixApp::GetOptions().SetValue("Window", "Layout", String("@"));
    auto* notebook = Create("Layout");
    notebook->Split(2, wxRIGHT);
    const wxString before = notebook->SavePerspective();
    EXPECT_FALSE(notebook->LoadLayout());
    EXPECT_EQ(notebook->SavePerspective(), before);
}

TEST_F(Notebook, ShowsItsPagesIfTheLayoutIsIncomplete)
{
    for (const char* sizes : {"", "layout2|", "layout2|name=Other;caption=;state=2044|"}) {
        auto* notebook = Create("");
        EXPECT_TRUE(notebook->LoadPerspective(wxString("A=+1,2|B=0,*3@") + sizes));
        for (const size_t page : {1, 3}) {
            EXPECT_TRUE(notebook->GetPage(page)->IsShown()) << page;
            EXPECT_GT(notebook->GetPage(page)->GetSize().x, 100) << sizes;
        }
    }
}

TEST_F(Notebook, SavesItsLayoutWhenASashIsDragged)
{
    auto* notebook = Create("Layout");
    notebook->Split(2, wxRIGHT);
    Show();
    const wxRect left = notebook->GetPage(0)->GetScreenRect();
    const wxPoint sash(left.GetRight() + 3, left.y + left.height / 2);
    wxUIActionSimulator input;
    input.MouseMove(sash);
    input.MouseDown();
    input.MouseMove(sash + wxPoint(60, 0));
    input.MouseUp();
    ASSERT_TRUE(
        test::PumpUntil([&] { return notebook->GetPage(0)->GetSize().x > left.width + 40; }));
    EXPECT_TRUE(test::PumpUntil(
        [] { return !PlonixApp::GetOptions().GetValue("Window", "Layout", String()).Empty(); }));
}

TEST_F(Notebook, KeepsTheNumbersOfItsPagesWhenATabIsDragged)
{
    auto* const notebook = Create("Layout");
    Show();
    wxAuiTabCtrl* tabs = nullptr;
    for (wxWindow* const child : notebook->GetChildren()) {
        if (!tabs)
            tabs = dynamic_cast<wxAuiTabCtrl*>(child);
    }
    ASSERT_TRUE(tabs);
    wxWindow* const work = notebook->GetPage(2);
    const auto middleOf = [&](int position) {
        const wxRect tab = tabs->GetPages()[position].rect;
        return tabs->ClientToScreen(tab.GetPosition() + tab.GetSize() / 2);
    };
    ASSERT_TRUE(test::PumpUntil([&] { return !tabs->GetPages()[2].rect.IsEmpty(); }));
    const wxPoint from = middleOf(2);
    const wxPoint to = middleOf(0);
    wxUIActionSimulator input;
    input.MouseMove(from);
    input.MouseDown();
    ASSERT_TRUE(test::PumpUntil([&] { return notebook->GetSelection() == 2; }));
    for (int step = 1; step <= 4; step++)
        input.MouseMove(from + (to - from) * step / 4);
    EXPECT_TRUE(test::PumpUntil([&] { return tabs->GetIdxFromWindow(work) == 0; }));
    input.MouseUp();
    EXPECT_TRUE(test::PumpUntil([] {
        const String saved = PlonixApp::GetOptions().GetValue("Window", "Layout", String());
        return saved.Contains("=*2,0,1,3@");
    }));
    EXPECT_EQ(notebook->GetPage(2), work);
    EXPECT_EQ(notebook->GetSelection(), 2);
}

TEST_F(Notebook, LeavesOtherWindowsActive)
{
    auto* const notebook = Create("");
    Show();
    test::ShowAnother(*m_Frame);

    bool activated = false;
    m_Frame->Bind(wxEVT_ACTIVATE, [&](wxActivateEvent& event) { activated |= event.GetActive(); });
    notebook->SetSelection(1);
    notebook->SetSelection(1);
    notebook->AddPage(new wxpPanel(notebook), "Errors", /*select=*/true);
    test::ShowAnother(*m_Frame); // the window manager has answered earlier requests by then
    EXPECT_FALSE(activated);
    EXPECT_EQ(notebook->GetSelection(), 4);
    EXPECT_TRUE(notebook->GetPage(4)->IsShownOnScreen());
}

}
