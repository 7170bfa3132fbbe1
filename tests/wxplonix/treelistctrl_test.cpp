#include <wx/wxdbtreelistctrl.h>

#include "support/input.h"

namespace plonix {
namespace {

class Tree : public wxDBTreeListCtrl {
public:
    explicit Tree(wxWindow* parent) : wxDBTreeListCtrl(parent) { AddColumn(0, "Name"); }

    wxDBTreeListItem* Add(const char* key, wxDBTreeListItem* parent = nullptr)
    {
        return AppendItem(wxDBTreeListItem(
            key, [](auto&, auto& item, int) { return item.GetKey(); }, {}, parent));
    }
    /// A with A1 and A2, B, and C with C1.
    void Fill()
    {
        wxDBTreeListItem* a = Add("A");
        Add("A1", a);
        Add("A2", a);
        Add("B");
        Add("C1", Add("C"));
    }

    std::string Rows() const
    {
        std::string rows;
        for (int i = 0; i < GetItemCount(); ++i)
            rows += std::string(i ? " " : "") + GetDisplayText(i, 0).c_str();
        return rows;
    }
    wxDBTreeListItem* Find(const char* key) { return GetRoot()->FindChild(key); }

    void AddChildren(wxDBTreeListItem& item) override { Add("child", &item); }

    using wxDBTreeListCtrl::GetLastSelect;
    using wxDBTreeListCtrl::m_AlwaysInsert;
    using wxDBTreeListCtrl::PopExpandState;
    using wxDBTreeListCtrl::PushExpandState;
};

class TreeList : public test::Gui {
protected:
    void SetUp() override
    {
        Gui::SetUp();
        tree = test::ShowInFrame([](wxWindow* parent) { return new Tree(parent); });
    }

    Tree* tree = nullptr;
};

TEST_F(TreeList, ShowsTheNodesWhoseAncestorsAreExpanded)
{
    EXPECT_EQ(tree->ItemAtRow(0), nullptr);
    EXPECT_EQ(tree->RowWithItem(tree->GetRoot()), -1);

    tree->Fill();
    EXPECT_EQ(tree->Rows(), "A A1 A2 B C C1");
    EXPECT_EQ(tree->RowWithItem(tree->Find("B")), 3);
    tree->ExpandItem(tree->Find("A"), false);
    EXPECT_EQ(tree->Rows(), "A B C C1");

    tree->Add("A3", tree->Find("A"));
    EXPECT_EQ(tree->Rows(), "A B C C1") << "hidden";
    tree->m_AlwaysInsert = true;
    tree->Add("A4", tree->Find("A"));
    EXPECT_EQ(tree->Rows(), "A A1 A2 A3 A4 B C C1") << "shown with its ancestors";

    tree->Add("B");
    EXPECT_EQ(tree->GetRoot()->ChildCount(), 3u) << "keys are unique among siblings";
}

TEST_F(TreeList, AsksForDeferredChildrenWhenTheyAreShown)
{
    for (const char* key : {"A", "B"}) {
        wxDBTreeListItem item(key, [](auto&, auto& node, int) { return node.GetKey(); });
        item.Expand(false);
        item.DeferChildren();
        tree->AppendItem(item);
    }
    EXPECT_EQ(tree->Rows(), "A B");
    EXPECT_TRUE(tree->Find("A")->HasChildren());
    tree->ExpandItem(tree->Find("B"), true);
    EXPECT_EQ(tree->Rows(), "A B child");
    tree->ExpandAll();
    EXPECT_EQ(tree->Rows(), "A child B child");
}

TEST_F(TreeList, CountsRowsBeforeTheyExist)
{
    wxDBTreeListItem item("A", [](auto&, auto& node, int) { return node.GetKey(); });
    item.DeferChildren(1);
    wxDBTreeListItem* const a = tree->AppendItem(item);
    wxDBTreeListItem* const b = tree->Add("B");
    EXPECT_EQ(tree->GetItemCount(), 3);
    EXPECT_EQ(tree->RowWithItem(b), 2);
    EXPECT_EQ(a->ChildCount(), 0u) << "nobody has seen it";

    EXPECT_EQ(tree->Rows(), "A child B");
    tree->ExpandItem(a, false);
    EXPECT_EQ(tree->Rows(), "A B");
    tree->ExpandAll();
    EXPECT_EQ(tree->Rows(), "A child B");
}

TEST_F(TreeList, HiddenNodesLeaveTheSelection)
{
    tree->Fill();
    for (const int row : {1, 3, 5}) // A1, B, C1
        tree->Select(row);
    EXPECT_EQ(tree->GetLastSelect(), 5);

    tree->ExpandItem(tree->Find("A"), false);
    EXPECT_EQ(tree->GetSelection(), (std::vector<int>{1, 3})) << "B and C1 stay selected";
    EXPECT_EQ(tree->GetLastSelect(), 3) << "the anchor stays at C1";
    tree->ContractAll();
    EXPECT_EQ(tree->GetSelection(), std::vector<int>{1});
    tree->ExpandAll();
    EXPECT_EQ(tree->Rows(), "A A1 A2 B C C1");
    EXPECT_EQ(tree->GetSelection(), std::vector<int>{3});
}

TEST_F(TreeList, TogglesWithEachClickOnAnExpandMark)
{
    tree->Fill();
    const wxPoint mark = tree->GetCellRect(0, 0).GetPosition()
        + wxPoint(Tree::IndentMargin() / 2, tree->GetCellRect(0, 0).height / 2);
    int side = 4; // the clicks are too far apart for a double click
    for (const char* rows : {"A B C C1", "A A1 A2 B C C1", "A B C C1"}) {
        test::Click(*tree->GetBody(), mark + wxPoint(side, 0));
        EXPECT_TRUE(test::PumpUntil([&] { return tree->Rows() == rows; })) << tree->Rows();
        side = -side;
    }
    EXPECT_EQ(tree->GetSelection(), std::vector<int>{0});

    tree->Activate(0);
    EXPECT_EQ(tree->Rows(), "A A1 A2 B C C1");
    tree->Activate(1);
    EXPECT_EQ(tree->Rows(), "A A1 A2 B C C1") << "a leaf is only selected";
}

TEST_F(TreeList, KeepsTheExpandedNodesWhileItIsRefilled)
{
    tree->Fill();
    tree->ExpandItem(tree->Find("C"), false);
    tree->PushExpandState();
    tree->Clear();
    EXPECT_EQ(tree->GetItemCount(), 0);
    tree->Fill();
    tree->Add("D1", tree->Add("D"));
    tree->PopExpandState(/*redraw=*/true);
    EXPECT_EQ(tree->Rows(), "A A1 A2 B C D") << "new nodes are collapsed";
    tree->PopExpandState(/*redraw=*/true);
    EXPECT_EQ(tree->Rows(), "A A1 A2 B C D") << "nothing is saved any more";
}

TEST_F(TreeList, SortsTheTopLevelAndInsertsInOrder)
{
    const auto descending = [](const wxDBTreeListItem& a, const wxDBTreeListItem& b) {
        return b.GetKey() < a.GetKey();
    };
    tree->Fill();
    tree->Sort(descending);
    EXPECT_EQ(tree->Rows(), "C C1 B A A1 A2");
    tree->InsertItem(wxDBTreeListItem("B1", [](auto&, auto&, int) { return String("B1"); }),
                     descending);
    EXPECT_EQ(tree->Rows(), "C C1 B1 B A A1 A2");
}

TEST_F(TreeList, ShowsNothingForATextThatCannotBeBuilt)
{
    tree->AppendItem(wxDBTreeListItem(
        "A", [](auto&, auto&, int) -> String { throw std::runtime_error("no text"); }));
    tree->AppendItem(wxDBTreeListItem("B"));
    EXPECT_EQ(tree->GetDisplayText(0, 0), "");
    EXPECT_EQ(tree->GetDisplayText(1, 0), "");
}

}
}
