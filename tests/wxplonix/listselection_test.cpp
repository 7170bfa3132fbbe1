#include "lists/listselection.h"

#include <set>

#include <gtest/gtest.h>

namespace plonix {
namespace {

constexpr Modifiers k_None;
constexpr Modifiers k_Shift{.shift = true};
constexpr Modifiers k_Control{.control = true};

/// A list that writes down what the rules request, such as "-3 +4 +5".
class Rows : public ListSelection::Owner {
public:
    explicit Rows(int count) : m_Count(count) {}

    int RowCount() const override { return m_Count; }
    int Anchor() const override { return m_Anchor; }
    void SetAnchor(int row) override { m_Anchor = row; }
    bool IsSelected(int row) const override { return m_Selected.contains(row); }
    std::vector<int> Selected() const override { return {m_Selected.begin(), m_Selected.end()}; }
    void OnSelect(int row, const Modifiers&) override
    {
        m_Selected.insert(row);
        Note('+', row);
    }
    void OnDeselect(int row, const Modifiers&) override
    {
        m_Selected.erase(row);
        Note('-', row);
    }

    std::string TakeRequests() { return std::exchange(m_Requests, {}); }

private:
    void Note(char sign, int row)
    {
        m_Requests += (m_Requests.empty() ? "" : " ") + (sign + std::to_string(row));
    }

    int m_Count;
    int m_Anchor = -1;
    std::set<int> m_Selected;
    std::string m_Requests;
};

TEST(ListSelection, FollowsClicks)
{
    Rows rows(10);
    ListSelection selection(rows, /*single=*/false);
    struct Click {
        int row;
        Modifiers modifiers;
        const char* requests;
        int anchor;
    };
    for (const auto& [row, modifiers, requests, anchor] : std::vector<Click>{
             {3, k_None, "+3", 3},
             {6, k_Shift, "-3 +3 +4 +5 +6", 3},
             {5, k_None, "", 3}, // keeps a multiple selection
             {1, k_Shift, "-3 -4 -5 -6 +1 +2 +3", 3},
             {8, k_Control, "+8", 8},
             {8, k_Control, "", 8},
             {20, k_Shift, "-1 -2 -3 -8 +8 +9", 8}, // below the last row
             {20, k_None, "-8 -9", -1},
             {4, k_Shift, "+4", 4}, // without an anchor
         }) {
        selection.LeftPress(row, modifiers);
        EXPECT_EQ(rows.TakeRequests(), requests) << "click on " << row;
        EXPECT_EQ(rows.Anchor(), anchor) << "click on " << row;
    }
}

TEST(ListSelection, KeepsOneRowInSingleMode)
{
    Rows rows(10);
    ListSelection selection(rows, /*single=*/true);
    selection.LeftPress(2, k_None);
    selection.LeftPress(5, k_Shift);
    EXPECT_EQ(rows.TakeRequests(), "+2 -2 +5");
    selection.Drag(6);
    selection.Drag(6);
    selection.Drag(12);
    selection.Drag(-1);
    EXPECT_EQ(rows.TakeRequests(), "-5 +6") << "there is no row 12 or -1";
    selection.Select(1);
    EXPECT_EQ(rows.TakeRequests(), "-6 +1");
}

TEST(ListSelection, FollowsTheRightButton)
{
    Rows rows(10);
    ListSelection selection(rows, /*single=*/false);
    selection.LeftPress(2, k_None);
    selection.LeftPress(4, k_Shift);
    rows.TakeRequests();
    EXPECT_EQ(selection.RightPress(3, k_None), 3);
    EXPECT_EQ(rows.TakeRequests(), "+3") << "a context menu concerns the whole selection";
    EXPECT_EQ(selection.RightPress(3, k_Control), 3);
    EXPECT_EQ(rows.TakeRequests(), "-3");
    EXPECT_EQ(selection.RightPress(10, k_None), -1);
    EXPECT_EQ(rows.TakeRequests(), "-2 -4");
}

TEST(ListSelection, GrowsWhileTheMouseIsDragged)
{
    Rows rows(10);
    ListSelection selection(rows, /*single=*/false);
    selection.LeftPress(2, k_None);
    for (const int row : {3, 5, 4, 12, -3})
        selection.Drag(row);
    EXPECT_EQ(rows.TakeRequests(), "+2 +3 +4 +5 +6 +7 +8 +9 +0 +1");
}

TEST(ListSelection, IgnoresSmallMotionsDuringAClick)
{
    Rows rows(10);
    ListSelection selection(rows, /*single=*/false);
    selection.LeftPress(2, k_None);
    selection.LeftPress(9, k_Control);
    rows.TakeRequests();
    selection.LeftPress(2, k_None);
    selection.Drag(2);
    EXPECT_EQ(rows.TakeRequests(), "") << "the rows between two selected ones stay as they are";
}

TEST(ListSelection, FollowsTheArrowKeys)
{
    Rows rows(10);
    ListSelection selection(rows, /*single=*/false);
    EXPECT_TRUE(selection.Step(1, /*start=*/4, k_None)) << "a list can be used without a mouse";
    EXPECT_TRUE(selection.Step(1, 4, k_None));
    EXPECT_TRUE(selection.Step(1, 4, k_Shift));
    EXPECT_TRUE(selection.Step(-1, 4, k_None));
    EXPECT_EQ(rows.TakeRequests(), "+4 -4 +5 +6 -5 -6 +5");

    selection.LeftPress(9, k_None);
    EXPECT_FALSE(selection.Step(1, 4, k_None));
    selection.LeftPress(0, k_None);
    rows.TakeRequests();
    EXPECT_FALSE(selection.Step(-1, 4, k_None));
    EXPECT_EQ(rows.TakeRequests(), "") << "the selection stays at the ends";

    Rows none(0);
    EXPECT_FALSE(ListSelection(none, false).Step(1, 0, k_None));
}

}
}
