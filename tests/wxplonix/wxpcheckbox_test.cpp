#include "themed.h"

#include <wx/textctrl.h>
#include <wx/wxpchecklistbox.h>
#include <wx/wxpradiobutton.h>
#include <wx/wxpstatictext.h>

namespace {

using namespace plonix;

class CheckBox : public test::Themed {
protected:
    /// Records the integers of all events of this type.
    void Record(const wxEventTypeTag<wxCommandEvent>& type)
    {
        m_Panel->Bind(type, [this](wxCommandEvent& event) { m_Events.push_back(event.GetInt()); });
    }

    bool PumpUntilEvents(size_t count)
    {
        return test::PumpUntil([=, this] { return m_Events.size() == count; });
    }

    std::vector<int> m_Events;
};

TEST_F(CheckBox, ChangesByClickAndSpace)
{
    auto* box = new wxpCheckBox(m_Panel, wxID_ANY, "Check", wxPoint(0, 50), wxSize(200, 21));
    Record(wxEVT_CHECKBOX);
    (new wxTextCtrl(m_Panel, wxID_ANY))->SetFocus(); // the click moves the focus
    Show();

    test::Click(*box, wxPoint(50, 10));
    ASSERT_TRUE(PumpUntilEvents(1));
    EXPECT_TRUE(box->GetValue());
    test::Press(WXK_SPACE);
    ASSERT_TRUE(PumpUntilEvents(2));
    EXPECT_FALSE(box->GetValue());
    EXPECT_EQ(m_Events, (std::vector{1, 0}));

    box->SetValue(true);
    EXPECT_EQ(m_Events.size(), 2U);
}

TEST_F(CheckBox, RadioButtonsExcludeEachOtherInTheirGroup)
{
    const auto add = [this](long style) {
        return new wxpRadioButton(m_Panel, wxID_ANY, "Radio", wxDefaultPosition, wxDefaultSize,
                                  style);
    };
    const std::vector<wxpRadioButton*> first{add(wxRB_GROUP), add(0)};
    new wxpStaticText(m_Panel, wxID_ANY, "Does not end the group");
    const auto* last = add(0);
    const auto* other = add(wxRB_GROUP);
    EXPECT_TRUE(first[0]->GetValue());

    const_cast<wxpRadioButton*>(last)->SetValue(true);
    EXPECT_FALSE(first[0]->GetValue());
    EXPECT_TRUE(other->GetValue());

    first[1]->SetValue(true);
    EXPECT_FALSE(last->GetValue());
    EXPECT_TRUE(other->GetValue());
}

TEST_F(CheckBox, ListChecksEntriesByMouseAndKeyboard)
{
    wxArrayString entries;
    for (int i = 0; i < 20; i++)
        entries.Add(wxString::Format("Entry %d", i));
    auto* list = new wxpCheckListBox(m_Panel, wxID_ANY, wxPoint(0, 50), wxSize(200, 100), entries);
    Record(wxEVT_CHECKLISTBOX);
    Show();

    test::Click(*list, wxPoint(5, 5)); // the mark
    ASSERT_TRUE(PumpUntilEvents(1));
    test::Click(*list, wxPoint(80, 5)); // the text
    test::Press(WXK_SPACE);
    ASSERT_TRUE(PumpUntilEvents(2));
    for (int i = 0; i < 10; i++)
        test::Press(WXK_DOWN);
    test::Press(WXK_NUMPAD_ADD);
    ASSERT_TRUE(PumpUntilEvents(3));
    EXPECT_EQ(list->GetSelection(), 10);
    EXPECT_GT(list->GetViewStart().y, 0);
    EXPECT_TRUE(list->IsChecked(10));

    // A click counts from the first visible row.
    const int visible = list->GetViewStart().y;
    test::Click(*list, wxPoint(5, 5));
    ASSERT_TRUE(PumpUntilEvents(4));
    EXPECT_EQ(list->GetSelection(), visible);
    EXPECT_EQ(m_Events, (std::vector{1, 0, 1, 1}));

    for (const auto& [key, row] : {std::pair{WXK_END, 19}, {WXK_HOME, 0}}) {
        test::Press(key);
        EXPECT_TRUE(test::PumpUntil([=] { return list->GetSelection() == row; })) << row;
    }

    auto* next = new wxTextCtrl(m_Panel, wxID_ANY);
    test::Press(WXK_TAB);
    EXPECT_TRUE(test::PumpUntil([=] { return next->HasFocus(); }));
}

TEST_F(CheckBox, ListTakesThePlusSignOfTheMainKeys)
{
    wxArrayString entries;
    entries.Add("Entry");
    auto* list = new wxpCheckListBox(m_Panel, wxID_ANY, wxPoint(0, 50), wxSize(200, 100), entries);
    Record(wxEVT_CHECKLISTBOX);
    Show();
    list->SetFocus(); // selects the first entry

    test::Press('=');
    test::Press('=', wxMOD_SHIFT);
    ASSERT_TRUE(PumpUntilEvents(1));
    test::Press('-');
    ASSERT_TRUE(PumpUntilEvents(2));
    EXPECT_EQ(m_Events, (std::vector{1, 0}));
}

TEST_F(CheckBox, ListInsertsAndCountsEntries)
{
    const wxString names[] = {"a", "b", "c"};
    auto* list = new wxpCheckListBox(m_Panel, wxID_ANY, wxDefaultPosition, wxDefaultSize, 3, names);
    Record(wxEVT_CHECKLISTBOX);
    EXPECT_EQ(list->GetSelection(), wxNOT_FOUND);
    EXPECT_EQ(list->Insert(3, names, 1), 3);
    EXPECT_EQ(list->GetString(4), "b");
    list->Delete(0);
    EXPECT_EQ(list->GetCount(), 5U);
    list->SetClientData(list->Append("d", m_Panel), m_Frame);
    EXPECT_EQ(list->GetClientData(5), m_Frame);
    list->Delete(5);

    list->CheckAll();
    EXPECT_EQ(m_Events, std::vector{-1});
    wxArrayInt checked;
    checked.Add(99);
    EXPECT_EQ(list->GetCheckedItems(checked), 6U);
    list->Clear();
    EXPECT_FALSE(list->IsAnyChecked());
}

}
