#include <wx/wxtextlinectrl.h>

#include <wx/clipbrd.h>
#include <wx/sizer.h>
#include <wx/windowhelpers.h>
#include <wx/wxpstring.h>

#include "support/input.h"

namespace plonix {
namespace {

class TextViewer : public test::Gui {
protected:
    void SetUp() override
    {
        Gui::SetUp();
        test::ShowInFrame([this](wxWindow* parent) {
            auto* panel = new wxPanel(parent);
            viewer = new wxTextLineCtrl(panel);
            auto* sizer = new wxBoxSizer(wxVERTICAL);
            sizer->Add(viewer->GetSearchPanel(), wxSizerFlags().Expand());
            sizer->Add(viewer, wxSizerFlags(1).Expand());
            panel->SetSizer(sizer);
            return panel;
        });
        for (int i = 0; i < 200; ++i)
            viewer->Append(String("line ") + std::to_string(i));
        viewer->SetFocus();
        test::PumpUntil([&] { return viewer->HasFocus(); });
    }

    int LastVisible() const { return viewer->MouseToLine(viewer->GetClientSize().y - 1); }

    wxTextLineCtrl* viewer = nullptr;
};

TEST_F(TextViewer, FollowsTheEndUntilTheUserScrolls)
{
    EXPECT_TRUE(test::PumpUntil([&] { return LastVisible() == 199; }));
    test::Press(WXK_UP);
    EXPECT_TRUE(test::PumpUntil([&] { return LastVisible() == 198; }));
    viewer->Append("more");
    EXPECT_EQ(LastVisible(), 198);
    test::Press(WXK_HOME, wxMOD_CONTROL);
    EXPECT_TRUE(test::PumpUntil([&] { return viewer->MouseToLine(0) == 0; }));
    EXPECT_TRUE(viewer->HasFocus()) << "arrow keys stay in the viewer";
}

TEST_F(TextViewer, SearchesWithItsPanel)
{
    wxWindow* panel = viewer->GetSearchPanel();
    EXPECT_FALSE(panel->IsShown());
    test::Press(WXK_HOME, wxMOD_CONTROL);
    test::Press('F', wxMOD_CONTROL);
    EXPECT_TRUE(test::PumpUntil([&] { return panel->IsDescendant(wxWindow::FindFocus()); }));

    wxUIActionSimulator().Text("line 15");
    const auto isVisible = [&](int line) {
        return viewer->MouseToLine(0) <= line && line <= LastVisible();
    };
    for (const int line : {15, 150}) {
        test::Press(WXK_RETURN);
        EXPECT_TRUE(test::PumpUntil([&] { return isVisible(line); })) << line;
    }
    const wxWindow* const box = wxWindow::FindFocus();
    test::Press(WXK_TAB);
    EXPECT_TRUE(test::PumpUntil([&] { return wxWindow::FindFocus() != box; }));
    test::Press(WXK_ESCAPE);
    EXPECT_TRUE(test::PumpUntil([&] { return !panel->IsShown() && viewer->HasFocus(); }));
}

TEST_F(TextViewer, SelectsLinesWithTheMouse)
{
    viewer->ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_TOP);
    wxUIActionSimulator mouse;
    test::MoveMouse(*viewer, {20, viewer->LineToMouse(3) + 2});
    mouse.MouseDown();
    test::MoveMouse(*viewer, {20, viewer->LineToMouse(1) + 2});
    mouse.MouseUp();
    EXPECT_TRUE(test::PumpUntil([&] { return viewer->GetSelectedLine() == 1; }));
    test::Press(WXK_ESCAPE);
    EXPECT_TRUE(test::PumpUntil([&] { return viewer->GetSelectedLine() == -1; }));
}

TEST_F(TextViewer, CopiesTextForOtherPrograms)
{
    const std::pair<const char*, const char*> cases[] = {
        {"Größe\r\n", "Größe\r\n"},
        {"f\xfcr", "für"}, // Latin-1
        {"", ""},
    };
    for (const auto& [text, copied] : cases) {
        ASSERT_TRUE(wxCopyTextToClipboard(String(text)));
        const wxClipboardLocker clipboard;
        wxTextDataObject data;
        EXPECT_TRUE(wxTheClipboard->GetData(data));
        EXPECT_EQ(FromWx(data.GetText()), copied);
    }
}

}
}
