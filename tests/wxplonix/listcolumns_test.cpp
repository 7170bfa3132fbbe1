#include "lists/listcolumns.h"

#include <gmock/gmock.h>

namespace plonix {
namespace {

using testing::ElementsAre;

/// Columns whose type is their original index.
ListColumns WithWidths(const std::vector<int>& widths)
{
    ListColumns columns;
    for (const int width : widths)
        columns.Insert(columns.Count(), {.m_Width = width, .m_Type = columns.Count()});
    return columns;
}

std::vector<int> Types(const ListColumns& columns)
{
    std::vector<int> types;
    for (int i = 0; i < columns.Count(); ++i)
        types.push_back(columns[i].m_Type);
    return types;
}

TEST(ListColumns, FindsTheColumnAtAPosition)
{
    const ListColumns columns = WithWidths({100, 50});
    struct Case {
        int x;
        int column;
        int offset;
    };
    for (const auto& [x, column, offset] : std::vector<Case>{
             {-1, -1, 0}, {0, 0, 0}, {99, 0, 99}, {100, 1, 0}, {150, 1, 50}, {151, -1, 0}}) {
        int found = 0;
        EXPECT_EQ(columns.At(x, &found), column) << "x " << x;
        EXPECT_EQ(found, offset) << "x " << x;
    }
    EXPECT_EQ(ListColumns().At(0), -1);
}

TEST(ListColumns, FindsTheEdgeUnderTheMouse)
{
    const ListColumns columns = WithWidths({100, 50});
    for (const auto& [x, column] : std::vector<std::pair<int, int>>{
             {96, -1}, {97, 0}, {103, 0}, {104, -1}, {146, -1}, {147, 1}, {153, 1}, {154, -1}})
        EXPECT_EQ(columns.EdgeAt(x), column) << "x " << x;
}

TEST(ListColumns, MoveWithTheHighlight)
{
    struct Case {
        int column;
        int offset;
        int highlight;
        std::vector<int> order;
        int highlightAfter;
    };
    for (const Case& move : std::vector<Case>{
             {3, -10, 1, {3, 0, 1, 2, 4}, 2},
             {3, -10, 3, {3, 0, 1, 2, 4}, 0},
             {3, -10, 4, {3, 0, 1, 2, 4}, 4},
             {1, 10, 3, {0, 2, 3, 4, 1}, 2},
             {1, 10, 0, {0, 2, 3, 4, 1}, 0},
             {1, 1, -1, {0, 2, 1, 3, 4}, -1},
         }) {
        ListColumns columns = WithWidths({1, 1, 1, 1, 1});
        columns.SetHighlight(move.highlight);
        columns.Move(move.column, move.offset);
        EXPECT_EQ(Types(columns), move.order);
        EXPECT_EQ(columns.Highlight(), move.highlightAfter) << "was " << move.highlight;
    }
}

TEST(ListColumns, KeepTheirWidthsAsText)
{
    EXPECT_EQ(WithWidths({150, 80, 200}).Widths(), "150, 80, 200");
    EXPECT_EQ(ListColumns().Widths(), "");

    ListColumns columns = WithWidths({100, 100, 100, 70});
    EXPECT_EQ(columns.SetWidths("90, 5, x"), -170);
    EXPECT_EQ(columns.Widths(), "90, 20, 20, 70") << "no width below 20, no missing width";
    columns.SetWidths("1000,30,40,50,60");
    EXPECT_EQ(columns.Widths(), "1000, 30, 40, 50");
}

}
}
