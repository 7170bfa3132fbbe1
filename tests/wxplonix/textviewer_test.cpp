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
    struct Viewer : wxTextLineCtrl {
        using wxTextLineCtrl::wxTextLineCtrl;

        wxImage Draw()
        {
            m_Bitmap.Create(GetClientSize());
            DrawBitmap();
            return m_Bitmap.ConvertToImage();
        }
    };

    void SetUp() override
    {
        Gui::SetUp();
        test::ShowInFrame([this](wxWindow* parent) {
            auto* panel = new wxPanel(parent);
            viewer = new Viewer(panel);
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

    Viewer* viewer = nullptr;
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

// Without a font for the letter, a box takes its place. It has another size than Latin letters, too.
TEST_F(TextViewer, ShowsAllOfALineWithLettersFromOtherFonts)
{
    const String latin = "g_";
    const String japanese = "が";
    const int height = viewer->LineToMouse(1) - viewer->LineToMouse(0);
    viewer->Clear();
    viewer->Append(latin);
    const wxRect area(0, 0, viewer->GetTextExtent(ToWx(latin)).x, height);
    const wxImage expected = viewer->Draw().GetSubImage(area);
    viewer->SetLine(0, latin + japanese);
    const wxImage drawn = viewer->Draw().GetSubImage(area);
    EXPECT_TRUE(std::equal(drawn.GetData(), drawn.GetData() + 3 * area.width * area.height,
                           expected.GetData()));

    const wxString line(300, ToWx(japanese)[0]);
    viewer->Append(FromWx(line));
    EXPECT_GE(viewer->GetTextWidth(), viewer->GetTextExtent(line).x);
}

TEST_F(TextViewer, MarksAMatchBehindLettersFromOtherFonts)
{
    const wxString before = ToWx("[が] 가_");
    const wxString match = "END";
    viewer->Clear();
    viewer->Append(FromWx(before + match));
    viewer->Append(String('x', 1000));
    viewer->Search(FromWx(match), /*down=*/true, /*caseSensitive=*/true);

    const int begin = viewer->GetTextExtent(before).x + viewer->GetTextExtent("M").x / 2;
    for (const int hidden : {0, 20}) {
        viewer->ScrollTo(wxHORIZONTAL, hidden);
        const wxImage drawn = viewer->Draw();
        const auto colorAt = [&](int x) { return drawn.GetGreen(x, 0); }; // above the letters
        int end = drawn.GetWidth() - 1;
        while (end > 0 && colorAt(end - 1) == colorAt(drawn.GetWidth() - 1))
            --end;
        int first = end - 1;
        while (first > 0 && colorAt(first - 1) == colorAt(end - 1))
            --first;
        EXPECT_EQ(first, begin - hidden);
        EXPECT_EQ(end - first, viewer->GetTextExtent(match).x);
    }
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
