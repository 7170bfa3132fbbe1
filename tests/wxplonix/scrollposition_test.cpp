#include <wx/scrollposition.h>

#include <gtest/gtest.h>

namespace plonix {
namespace {

constexpr int k_Line = 10;
constexpr int k_Page = 200;

/// 100 lines in a window that shows 20.
ScrollPosition HundredLines(int position)
{
    ScrollPosition axis;
    axis.SetContent(100 * k_Line, k_Page);
    axis.MoveTo(position);
    return axis;
}

TEST(ScrollPosition, FollowsScrollBarEvents)
{
    struct Case {
        wxEventType type;
        int from;
        int to;
    };
    for (const auto& [type, from, to] : std::vector<Case>{
             {wxEVT_SCROLLWIN_TOP, 300, 0},
             {wxEVT_SCROLLWIN_BOTTOM, 300, 800},
             {wxEVT_SCROLLWIN_LINEUP, 300, 290},
             {wxEVT_SCROLLWIN_LINEUP, 5, 0},
             {wxEVT_SCROLLWIN_LINEDOWN, 300, 310},
             {wxEVT_SCROLLWIN_PAGEUP, 300, 100},
             {wxEVT_SCROLLWIN_PAGEDOWN, 300, 500},
             {wxEVT_SCROLLWIN_PAGEDOWN, 770, 800},
             {wxEVT_SCROLLWIN_THUMBTRACK, 300, 42},
         }) {
        ScrollPosition axis = HundredLines(from);
        axis.Move(wxScrollWinEvent(type, 42, wxVERTICAL), k_Line, k_Page);
        EXPECT_EQ(axis.Position(), to) << "event " << type << " from " << from;
    }
}

TEST(ScrollPosition, ShowsWholeLinesWithoutMovingFurtherThanNecessary)
{
    struct Case {
        int line;
        int position;
    };
    for (const auto& [line, position] :
         std::vector<Case>{{49, 490}, {50, 500}, {69, 500}, {70, 510}, {71, 520}, {99, 800}})
        EXPECT_EQ(HundredLines(500).PositionToShow(line, k_Line), position) << "line " << line;

    EXPECT_EQ(HundredLines(505).PositionToShow(50, k_Line), 500) << "partly hidden at the top";
    EXPECT_EQ(HundredLines(505).PositionToShow(70, k_Line), 510) << "partly hidden at the bottom";

    ScrollPosition low;
    low.SetContent(100 * k_Line, k_Line / 2);
    EXPECT_EQ(low.PositionToShow(50, k_Line), 500) << "no room for a line";
}

TEST(ScrollPosition, StaysInsideAContentThatShrinks)
{
    ScrollPosition axis = HundredLines(700);
    axis.SetContent(50 * k_Line, k_Page);
    EXPECT_EQ(axis.Position(), 300);
    axis.SetContent(5 * k_Line, k_Page);
    EXPECT_EQ(axis.Position(), 0);
    EXPECT_EQ(axis.Thumb(), 50);
    EXPECT_TRUE(axis.IsAtEnd());
}

}
}
