#include <wx/wxplistctrl.h>

#include <gtk/gtk.h>
#include <wx/button.h>
#include <wx/dialog.h>
#include <wx/sizer.h>
#include <wx/wxpbutton.h>
#include <wx/wxplistbox.h>
#include <wx/wxplonixdlg.h>

#include "support/input.h"

namespace plonix {
namespace {

using ListControls = test::Gui;

/// Writes down the events of a list, such as "selected 3".
template <class List>
std::string& Record(List& list)
{
    static std::string events;
    events.clear();
    const auto note = [&list](wxEventType type, const char* name) {
        list.Bind(wxEventTypeTag<wxListEvent>(type), [name](wxListEvent& event) {
            event.Skip();
            events += std::string(name) + " " + std::to_string(event.GetIndex()) + ", ";
        });
    };
    note(wxEVT_LIST_ITEM_SELECTED, "selected");
    note(wxEVT_LIST_ITEM_DESELECTED, "deselected");
    note(wxEVT_LIST_ITEM_ACTIVATED, "activated");
    note(wxEVT_LIST_ITEM_RIGHT_CLICK, "menu");
    note(wxEVT_LIST_END_LABEL_EDIT, "edited");
    return events;
}

wxpListCtrl* ShowList(int rows, long style = 0)
{
    return test::ShowInFrame([&](wxWindow* parent) {
        auto* list = new wxpListCtrl(parent, wxID_ANY, style);
        list->AddColumn(0, "Name");
        list->AddColumn(1, "Value");
        for (int i = 0; i < rows; ++i)
            list->InsertItem(i, String(std::to_string(i)));
        return list;
    });
}

TEST_F(ListControls, CanBeUsedWithTheKeyboard)
{
    wxpListCtrl* list = ShowList(100);
    std::string& events = Record(*list);
    list->SetFocus();
    test::PumpUntil([&] { return list->GetBody()->HasFocus(); });

    const int visible = list->GetBody()->GetClientSize().y / list->GetCellRect(0, 0).height;
    for (int i = 0; i <= visible + 2; ++i)
        test::Press(WXK_DOWN);
    const int last = visible + 2;
    EXPECT_TRUE(test::PumpUntil([&] { return list->IsRowSelected(last); }));
    EXPECT_EQ(list->GetSelection(), std::vector<int>{last});
    const auto isVisible = [list](int row) {
        return list->GetBody()->GetClientRect().Contains(list->GetCellRect(row, 0));
    };
    EXPECT_TRUE(isVisible(last));
    test::Press(WXK_END);
    EXPECT_TRUE(test::PumpUntil([&] { return isVisible(99); })) << "GTK scrolls to the very end";

    events.clear();
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return !events.empty(); }));
    EXPECT_EQ(events, "activated " + std::to_string(last) + ", ");

    events.clear();
    test::Press(WXK_F10, wxMOD_SHIFT);
    EXPECT_TRUE(test::PumpUntil([&] { return !events.empty(); }));
    EXPECT_EQ(events, "menu " + std::to_string(last) + ", ");
}

TEST_F(ListControls, AskForTheTextColorOfExistingRowsOnly)
{
    struct List : wxpListCtrl {
        using wxpListCtrl::wxpListCtrl;
        wxColour GetRowColor(int row) const override
        {
            rows.insert(row);
            return wxpListCtrl::GetRowColor(row);
        }
        mutable std::set<int> rows;
    };
    List* list = test::ShowInFrame([](wxWindow* parent) {
        auto* list = new List(parent);
        list->AddColumn(0, "Name");
        list->InsertItem(0, "only one");
        return list;
    });
    EXPECT_TRUE(test::PumpUntil([&] { return !list->rows.empty(); }));
    EXPECT_EQ(list->rows, std::set<int>{0}) << "empty rows are drawn below";
}

TEST_F(ListControls, TakeTheirPlaceInTheTabOrder)
{
    wxWindow* before = nullptr;
    wxWindow* after = nullptr;
    wxpListCtrl* list = nullptr;
    test::ShowInFrame([&](wxWindow* parent) {
        auto* panel = new wxPanel(parent);
        before = new wxButton(panel, wxID_ANY, "Before");
        list = new wxpListCtrl(panel);
        list->AddColumn(0, "Name");
        list->InsertItem(0, "row");
        after = new wxButton(panel, wxID_ANY, "After");
        auto* sizer = new wxBoxSizer(wxVERTICAL);
        sizer->Add(before);
        sizer->Add(list, wxSizerFlags(1).Expand());
        sizer->Add(after);
        panel->SetSizer(sizer);
        return panel;
    });
    before->SetFocus();
    test::PumpUntil([&] { return before->HasFocus(); });
    test::Press(WXK_TAB);
    EXPECT_TRUE(test::PumpUntil([&] { return list->GetBody()->HasFocus(); }));
    test::Press(WXK_TAB);
    EXPECT_TRUE(test::PumpUntil([&] { return after->HasFocus(); }));
    test::Press(WXK_TAB, wxMOD_SHIFT);
    EXPECT_TRUE(test::PumpUntil([&] { return list->GetBody()->HasFocus(); }));
}

TEST_F(ListControls, ForgetTheAnchorWithTheirRows)
{
    wxpListCtrl* list = ShowList(5);
    list->Select(3);
    list->Clear();
    for (int i = 0; i < 5; ++i)
        list->InsertItem(i, "new");

    for (const auto& type : {wxEVT_LEFT_DOWN, wxEVT_LEFT_UP}) {
        wxMouseEvent click(type);
        click.SetShiftDown(true);
        click.SetPosition(list->GetCellRect(1, 0).GetPosition() + wxPoint(5, 5));
        list->GetBody()->ProcessWindowEvent(click);
    }
    EXPECT_EQ(list->GetSelection(), std::vector<int>{1});
}

/// Sends an event of the left mouse button, or of a motion, to the column heads.
void SendToHeader(wxDBListCtrl& list, wxEventType type, int x)
{
    wxMouseEvent event(type);
    event.SetPosition({x, 5});
    list.GetChildren().front()->ProcessWindowEvent(event);
}

TEST_F(ListControls, StopResizingAColumnWhenTheyLoseTheMouse)
{
    wxpListCtrl* list = ShowList(1);
    const int width = list->GetColumnWidth(0);
    SendToHeader(*list, wxEVT_LEFT_DOWN, width);
    SendToHeader(*list, wxEVT_MOTION, width + 10);
    EXPECT_EQ(list->GetColumnWidth(0), width + 10);

    // As when a message opens meanwhile.
    wxMouseCaptureLostEvent lost;
    list->GetChildren().front()->ProcessWindowEvent(lost);
    SendToHeader(*list, wxEVT_MOTION, width + 50);
    SendToHeader(*list, wxEVT_LEFT_UP, width + 50);
    EXPECT_EQ(list->GetColumnWidth(0), width + 10);
}

TEST_F(ListControls, ReportNoClickBesideTheirColumns)
{
    wxpListCtrl* list = ShowList(1);
    std::vector<int> clicks;
    list->Bind(wxEVT_LIST_COL_CLICK,
               [&](wxListEvent& event) { clicks.push_back(event.GetColumn()); });
    const int end = list->GetColumnWidth(0) + list->GetColumnWidth(1);
    for (const int x : {50, end + 50}) {
        SendToHeader(*list, wxEVT_LEFT_DOWN, 50);
        SendToHeader(*list, wxEVT_LEFT_UP, x);
    }
    EXPECT_EQ(clicks, std::vector<int>{0});
}

TEST_F(ListControls, SendEventsForExistingRowsOnly)
{
    wxpListCtrl* list = ShowList(3);
    std::string& events = Record(*list);
    const wxPoint below = list->GetCellRect(5, 0).GetPosition() + wxPoint(5, 5);
    const wxPoint third = list->GetCellRect(2, 0).GetPosition() + wxPoint(5, 5);
    // On a busy machine, more than the usual 0.4 s can pass between two clicks.
    GtkSettings* const settings = gtk_settings_get_default();
    g_object_set(settings, "gtk-double-click-time", 60'000, nullptr);
    test::MoveMouse(*list->GetBody(), below);
    wxUIActionSimulator().MouseDblClick();
    test::MoveMouse(*list->GetBody(), third);
    wxUIActionSimulator().MouseDblClick();
    EXPECT_TRUE(test::PumpUntil([&] { return events.ends_with("activated 2, "); }));
    EXPECT_EQ(events, "selected 2, activated 2, ");
    gtk_settings_reset_property(settings, "gtk-double-click-time");
}

TEST_F(ListControls, CommitAnEditBeforeTheClickThatEndsIt)
{
    wxButton* ok = nullptr;
    wxpListCtrl* list = nullptr;
    test::ShowInFrame([&](wxWindow* parent) {
        auto* panel = new wxPanel(parent);
        list = new wxpListCtrl(panel, wxID_ANY, wxDBListCtrl::k_EditCells);
        list->AddColumn(0, "Name");
        list->InsertItem(0, "before");
        ok = new wxButton(panel, wxID_OK);
        auto* sizer = new wxBoxSizer(wxVERTICAL);
        sizer->Add(list, wxSizerFlags(1).Expand());
        sizer->Add(ok);
        panel->SetSizer(sizer);
        return panel;
    });
    std::string& events = Record(*list);
    String stored;
    ok->Bind(wxEVT_BUTTON, [&](wxCommandEvent&) { stored = list->GetDisplayText(0, 0); });

    const auto edit = [&](const char* text) {
        list->Activate(0);
        test::PumpUntil([&] { return !list->GetBody()->HasFocus() && wxWindow::FindFocus(); });
        wxUIActionSimulator().Text(text);
    };
    edit("after");
    test::Click(*ok, {5, 5});
    EXPECT_TRUE(test::PumpUntil([&] { return !stored.Empty(); }));
    EXPECT_EQ(stored, "after");
    EXPECT_EQ(events, "selected 0, activated 0, edited 0, ");

    edit("dropped");
    test::Press(WXK_ESCAPE);
    EXPECT_TRUE(test::PumpUntil([&] { return list->GetBody()->HasFocus(); }));
    EXPECT_EQ(list->GetDisplayText(0, 0), "after");

    edit("final");
    events.clear();
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return list->GetBody()->HasFocus(); }));
    EXPECT_EQ(list->GetDisplayText(0, 0), "final");
    EXPECT_EQ(events, "edited 0, ") << "exactly once";
}

TEST_F(ListControls, ContinueAnEditInTheNextCell)
{
    wxpListCtrl* list = ShowList(3, wxDBListCtrl::k_EditCells | wxDBListCtrl::k_SingleSelection);
    wxWindow* editor = nullptr;
    const auto hasNewEditor = [&] {
        wxWindow* const focused = wxWindow::FindFocus();
        return focused && focused != editor && focused != list->GetBody();
    };
    const auto type = [&](const char* text, int key, int modifiers = wxMOD_NONE) {
        EXPECT_TRUE(test::PumpUntil(hasNewEditor)) << text;
        editor = wxWindow::FindFocus();
        wxUIActionSimulator().Text(text);
        test::Press(key, modifiers);
    };

    list->Activate(0, 1);
    type("a", WXK_TAB);
    type("b", WXK_DOWN);
    type("c", WXK_TAB);
    type("d", WXK_TAB, wxMOD_SHIFT);
    type("e", WXK_UP);
    type("f", WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return list->GetBody()->HasFocus(); }));
    String cells;
    for (int row = 0; row < list->GetItemCount(); ++row)
        cells += list->GetDisplayText(row, 0) + "," + list->GetDisplayText(row, 1) + ";";
    EXPECT_EQ(cells, "0,a;f,;e,d;");
    EXPECT_EQ(list->GetSelection(), std::vector{1});
}

TEST_F(ListControls, BeginAnEditWithAKeyInADialog)
{
    wxPlonixDlg dialog(nullptr, "Names", "", /*modal=*/false);
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    auto* const list =
        new wxpListBox(&dialog, wxID_ANY, {}, wxLB_SINGLE | wxDBListCtrl::k_EditCells);
    list->SetMinSize(wxSize(300, 200));
    sizer->Add(list);
    sizer->Add(new wxpButton(&dialog, wxID_OK, "OK"));
    dialog.SetSizer(sizer);
    for (const char* name : {"first", "second"})
        list->Append(name);
    dialog.Show();
    ASSERT_TRUE(test::PumpUntil([&] { return dialog.IsActive(); }));
    list->SetFocus();
    list->SetSelection(1);

    test::Press(WXK_F2);
    EXPECT_TRUE(test::PumpUntil([&] { return !list->GetBody()->HasFocus(); }));
    wxUIActionSimulator().Text("other");
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return list->GetString(1) == "other"; }));
    EXPECT_TRUE(dialog.IsShown());
}

TEST_F(ListControls, KeepAnEditInItsRowWhileOthersComeAndGo)
{
    wxpListCtrl* list = ShowList(4, wxDBListCtrl::k_EditCells);
    const auto names = [list] {
        std::vector<String> names;
        for (int row = 0; row < list->GetItemCount(); ++row)
            names.push_back(list->GetDisplayText(row, 0));
        return names;
    };
    const auto edit = [list](int row) {
        list->Activate(row);
        test::PumpUntil([&] { return !list->GetBody()->HasFocus() && wxWindow::FindFocus(); });
        wxUIActionSimulator().Text("edited");
    };
    const auto hasEnded = [list] { return list->GetBody()->HasFocus(); };

    edit(2);
    list->InsertItem(0, "first");
    list->InsertItem(0, "very first");
    list->DeleteItem(2);
    list->DeleteItem(4);
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil(hasEnded));
    EXPECT_EQ(names(), (std::vector<String>{"very first", "first", "1", "edited"}));

    edit(1);
    list->DeleteItem(1);
    EXPECT_TRUE(test::PumpUntil(hasEnded)) << "the row of the edit is gone";
    EXPECT_EQ(names(), (std::vector<String>{"very first", "1", "edited"}));
}

TEST_F(ListControls, HaveTheFocusWhenTheUserReturnsFromAnotherWindow)
{
    wxpListCtrl* list = ShowList(1, wxDBListCtrl::k_EditCells);
    list->Activate(0);
    test::PumpUntil([&] { return !list->GetBody()->HasFocus() && wxWindow::FindFocus(); });
    const std::string& events = Record(*list);

    auto* other = new wxFrame(nullptr, wxID_ANY, "Other");
    other->Show();
    EXPECT_TRUE(test::PumpUntil([&] { return events == "edited 0, "; }));
    EXPECT_FALSE(list->GetBody()->HasFocus());
    other->Destroy();
    EXPECT_TRUE(test::PumpUntil([&] { return list->GetBody()->HasFocus(); }));
}

TEST_F(ListControls, KeepAnEditWhileItsEditorShowsADialog)
{
    wxpListCtrl* list = ShowList(1, wxDBListCtrl::k_EditCells);
    list->Activate(0);
    test::PumpUntil([&] { return !list->GetBody()->HasFocus() && wxWindow::FindFocus(); });
    wxWindow* editor = wxWindow::FindFocus();
    std::string& events = Record(*list);

    wxDialog dialog(editor, wxID_ANY, "Choose");
    dialog.Bind(wxEVT_ACTIVATE, [&](wxActivateEvent& event) {
        if (event.GetActive())
            dialog.CallAfter([&] { dialog.EndModal(wxID_OK); });
    });
    dialog.ShowModal();
    EXPECT_TRUE(test::PumpUntil([&] { return editor->HasFocus(); }));
    EXPECT_EQ(events, "");
}

TEST_F(ListControls, SelectionStaysWithItsRows)
{
    wxpListCtrl* list = ShowList(10);
    for (const int row : {5, 2, 7})
        list->Select(row);
    EXPECT_EQ(list->GetSelection(), (std::vector<int>{5, 2, 7}));
    EXPECT_EQ(list->GetNextItem(-1), 2);
    EXPECT_EQ(list->GetNextItem(5), 7);
    EXPECT_EQ(list->GetNextItem(7), -1);
    list->DeleteItem(3);
    EXPECT_EQ(list->GetSelection(), (std::vector<int>{4, 2, 6}));
    list->InsertItem(0, "new");
    EXPECT_EQ(list->GetSelection(), (std::vector<int>{5, 3, 7}));
    list->DeleteItem(3);
    EXPECT_EQ(list->GetSelection(), (std::vector<int>{4, 6}));
}

TEST_F(ListControls, EnterActivatesTheSelectedRowAfterOthersAreGone)
{
    wxpListCtrl* list = ShowList(10);
    list->SetFocus();
    test::PumpUntil([&] { return list->GetBody()->HasFocus(); });
    list->Select(7);
    list->DeleteItem(2);
    std::string& events = Record(*list);
    test::Press(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return !events.empty(); }));
    EXPECT_EQ(events, "activated 6, ");
}

TEST_F(ListControls, ShowARowThatWasSelectedBeforeTheyHadASize)
{
    wxArrayString entries;
    entries.Add("entry", 100);
    auto* box = test::ShowInFrame([&entries](wxWindow* parent) {
        auto* created = new wxpListBox(parent, wxID_ANY, entries, wxLB_SINGLE);
        created->SetSelection(50);
        return created;
    });
    const wxWindow* body = box->GetBody();
    EXPECT_TRUE(test::PumpUntil([&] { return body->GetScrollThumb(wxVERTICAL) > 100; }));
    EXPECT_TRUE(body->GetClientRect().Contains(box->GetCellRect(50, 0).GetTopLeft()))
        << box->GetCellRect(50, 0).y;
}

TEST_F(ListControls, ListBoxSortsAndReportsTheSelection)
{
    auto* box = test::ShowInFrame(
        [](wxWindow* parent) { return new wxpListBox(parent, wxID_ANY, {}, wxLB_SORT); });
    std::vector<int> events;
    box->Bind(wxEVT_LISTBOX, [&](wxCommandEvent& event) { events.push_back(event.GetInt()); });

    EXPECT_EQ(box->Append("b"), 0);
    EXPECT_EQ(box->Append("a"), 0);
    EXPECT_EQ(box->Append("c", new wxStringClientData("data")), 2);
    EXPECT_EQ(box->GetString(3), "");
    EXPECT_EQ(box->GetClientObject(3), nullptr);

    EXPECT_TRUE(box->SetStringSelection("b"));
    EXPECT_FALSE(box->SetStringSelection("B"));
    EXPECT_EQ(box->GetStringSelection(), "b");
    EXPECT_TRUE(events.empty()) << "the program's own selection";

    box->Select(2);
    box->Delete(1);
    EXPECT_EQ(box->GetStringSelection(), "c") << "the entry that moves up stays selected";
    EXPECT_EQ(events, (std::vector<int>{2, -1}));
}

}
}
