#include "themed.h"

#include <wx/clipbrd.h>
#include <wx/dnd.h>

#include <plonix/plonixapp.h>
#include <wx/wxpautocompleter.h>
#include <wx/wxpchoice.h>
#include <wx/wxpcombobox.h>
#include <wx/wxpdrawing.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/optionsfile.h>
#include <zelk/process.h>

namespace {

using namespace plonix;

class TextBox : public test::Themed {
protected:
    void SetUp() override
    {
        Themed::SetUp();
        m_Panel->Bind(wxEVT_TEXT,
                      [this](wxCommandEvent& event) { m_Texts.push_back(event.GetString()); });
    }

    std::vector<wxString> m_Texts;
};

TEST_F(TextBox, IsEmptiedByItsButton)
{
    auto* box = new wxpTextCtrl(m_Panel, wxID_ANY, "Some text", wxPoint(0, 50), wxSize(200, 22));
    auto* other = new wxTextCtrl(m_Panel, wxID_ANY, "", wxPoint(0, 100));
    other->SetFocus();
    Show();

    // The button appears some time after the pointer has entered the box.
    wxUIActionSimulator().MouseMove(box->ClientToScreen(wxPoint(190, 10)));
    for (int clicks = 0; clicks < 5000 && m_Texts.empty(); clicks++) {
        wxUIActionSimulator().MouseClick();
        wxMilliSleep(10);
        wxYield();
    }
    EXPECT_EQ(m_Texts, std::vector<wxString>{""});
}

TEST_F(TextBox, ShowsItsState)
{
    auto* box = new wxpTextCtrl(m_Panel, wxID_ANY);
    EXPECT_EQ(box->GetBackgroundColour(), wxpGetColor(ColorName::WindowBGDarker));
    EXPECT_FALSE(box->Enable());
    EXPECT_TRUE(box->Enable(false));
    EXPECT_EQ(box->GetForegroundColour(), Faded(wxpGetColor(ColorName::Text)));

    auto* readOnly =
        new wxpTextCtrl(m_Panel, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, wxTE_READONLY);
    readOnly->Enable(false);
    EXPECT_EQ(readOnly->GetBackgroundColour(), wxpGetColor(ColorName::WindowBGLighter));
}

TEST_F(TextBox, InsertsThePathOfAPastedFile)
{
    auto* box = new wxpTextCtrl(m_Panel, wxID_ANY, "", wxPoint(0, 50), wxSize(200, 22));
    Show();
    box->SetFocus();
    const struct {
        const char* copied;
        const char* pasted; // empty if it is the same
    } cases[] = {
        {"file:///show/my%20sc%C3%A8ne.pov", "/show/my scène.pov"},
        {"file:///show/my scène 100%25 %231.pov\n", "/show/my scène 100% #1.pov"}, // by Plasma
        {"file:///show/a.pov\nfile:///show/b.pov", ""},
        {"file://server/show/a.pov", ""},
        {"file:///show/sc%E8ne.pov", ""}, // no UTF-8
        {"print('file:///show/a%20b.pov')", ""},
        {"/show/a%20b.pov", ""},
    };
    for (const auto& [copied, pasted] : cases) {
        {
            const wxClipboardLocker open;
            wxTheClipboard->SetData(new wxTextDataObject(wxString::FromUTF8(copied)));
        }
        box->Clear();
        test::Press('V', wxMOD_CONTROL);
        ASSERT_TRUE(test::PumpUntil([&] { return !box->IsEmpty(); }));
        EXPECT_EQ(box->GetValue().utf8_string(), *pasted ? pasted : copied);
    }
}

TEST_F(TextBox, DropsTheLineBreaksAtTheEndOfWhatIsPasted)
{
    auto* box = new wxpTextCtrl(m_Panel, wxID_ANY, "", wxPoint(0, 50), wxSize(200, 22));
    auto* lines =
        new wxpTextCtrl(m_Panel, wxID_ANY, "", wxPoint(0, 100), wxSize(200, 100), wxTE_MULTILINE);
    Show();
    const auto copy = [](bool primary) {
        wxTheClipboard->UsePrimarySelection(primary);
        const wxClipboardLocker open;
        wxTheClipboard->SetData(new wxTextDataObject("\nshot 7\r\n\n"));
    };
    copy(/*primary=*/false);
    for (wxpTextCtrl* const target : {lines, box}) {
        target->SetFocus();
        test::Press('V', wxMOD_CONTROL);
        ASSERT_TRUE(test::PumpUntil([&] { return !target->IsEmpty(); }));
    }
    EXPECT_EQ(box->GetValue(), "\nshot 7");
    EXPECT_TRUE(lines->GetValue().EndsWith("\n"));

    copy(/*primary=*/true);
    box->Clear();
    lines->SetFocus();
    wxUIActionSimulator mouse;
    for (int clicks = 0; clicks < 5000 && !box->HasFocus(); clicks++) {
        mouse.MouseMove(box->ClientToScreen(wxPoint(20, 10)));
        mouse.MouseClick();
        wxMilliSleep(10);
        wxYield();
    }
    mouse.MouseClick(wxMOUSE_BTN_MIDDLE);
    ASSERT_TRUE(test::PumpUntil([&] { return !box->IsEmpty(); }));
    EXPECT_EQ(box->GetValue(), "\nshot 7");
    wxTheClipboard->UsePrimarySelection(false);

    wxTheClipboard->Clear();
    bool pasted = false;
    box->Bind(wxEVT_TEXT_PASTE, [&](wxClipboardTextEvent& event) {
        event.Skip();
        pasted = true;
    });
    test::Press('V', wxMOD_CONTROL);
    ASSERT_TRUE(test::PumpUntil([&] { return pasted; }));
    box->SetValue("stored\n");
    EXPECT_EQ(box->GetValue(), "stored\n");
}

TEST_F(TextBox, OffersCompletionsIfTheUserWantsThem)
{
    PlonixApp::GetOptions().SetValue("Window", "AutoComplete", true);
    auto* box = new wxpTextCtrl(m_Panel, wxID_ANY);
    box->SetFocus();
    Show();
    wxUIActionSimulator().Text("x.fal");
    ASSERT_TRUE(test::PumpUntil([&] { return box->GetValue() == "x.fal"; }));
    ASSERT_TRUE(test::PumpUntil([&] { return box->IsCompletionListShown(); }));
    test::Press(WXK_ESCAPE);
    EXPECT_TRUE(test::PumpUntil([&] { return !box->IsCompletionListShown(); }));
}

TEST_F(TextBox, InsertsThePathOfADroppedFile)
{
    auto* box = new wxpTextCtrl(m_Panel, wxID_ANY, "", wxPoint(0, 50), wxSize(200, 22));
    auto* source = new wxPanel(m_Panel, wxID_ANY, wxPoint(0, 100), wxSize(50, 50));
    source->Bind(wxEVT_LEFT_DOWN, [source](wxMouseEvent&) {
        wxFileDataObject file;
        file.AddFile(wxString::FromUTF8("/show/my scène.pov"));
        wxDropSource(file, source).DoDragDrop();
    });
    Show();

    const auto at = [](const wxWindow* window, int x) {
        const wxPoint point = window->ClientToScreen(wxPoint(x, 10));
        return " mousemove " + std::to_string(point.x) + " " + std::to_string(point.y);
    };
    // The toolkit's simulator cannot move the mouse during a drag. GTK needs time to notice the box.
    const std::string drag = "xdotool" + at(source, 10) + " mousedown 1" + at(source, 40)
        + " sleep 0.1" + at(box, 10) + " sleep 0.1" + at(box, 20) + " sleep 0.1 mouseup 1";
    std::optional<Process> mouse;
    EXPECT_TRUE(test::PumpUntil([&] {
        if (!mouse || !mouse->IsRunning())
            mouse.emplace(drag);
        return !box->IsEmpty();
    }));
    EXPECT_EQ(box->GetValue().utf8_string(), "/show/my scène.pov");
}

TEST(AutoCompleter, CompletesTheLastWord)
{
    const auto complete = [](const wxString& text) {
        wxpAutoCompleter completer;
        std::vector<wxString> completions;
        if (completer.Start(text)) {
            for (wxString next = completer.GetNext(); !next.empty(); next = completer.GetNext())
                completions.push_back(next);
        }
        return completions;
    };
    using Completions = std::vector<wxString>;
    EXPECT_EQ(complete("if (fals"), Completions{"if (false"});
    EXPECT_EQ(complete("plonix_test_f"), Completions{"PLONIX_TEST_FOLDER"}); // in the environment
    EXPECT_EQ(complete(""), Completions{});
    EXPECT_EQ(complete("false "), Completions{});
    EXPECT_EQ(complete("false"), Completions{}); // already complete
    EXPECT_THAT(complete("n"), testing::Not(testing::Contains("no"))); // too short
}

class Choice : public test::Themed {
protected:
    void SetUp() override
    {
        Themed::SetUp();
        for (const char* name : {"Alpha", "Delta two", "Delta one"})
            m_Names.Add(name);
        m_Panel->Bind(wxEVT_COMBOBOX,
                      [this](wxCommandEvent& event) { m_Selected.push_back(event.GetInt()); });
    }

    bool PumpUntilSelected(size_t count)
    {
        return test::PumpUntil([=, this] { return m_Selected.size() == count; });
    }

    wxArrayString m_Names;
    std::vector<int> m_Selected;
};

TEST_F(Choice, SelectsByInitialAndFromItsList)
{
    auto* text = new wxTextCtrl(m_Panel, wxID_ANY, "", wxPoint(0, 100));
    auto* choice = new wxpChoice(m_Panel, wxID_ANY, wxPoint(0, 50), wxSize(200, 24), m_Names);
    choice->SetFocus();
    Show();
    EXPECT_EQ(choice->GetStringSelection(), "");

    test::Press('D');
    ASSERT_TRUE(PumpUntilSelected(1));
    EXPECT_EQ(choice->GetStringSelection(), "Delta two");

    test::Click(*choice, wxPoint(100, 10));
    ASSERT_TRUE(test::PumpUntil([&] { return choice->IsPopupShown(); }));
    test::Press(WXK_DOWN);
    test::Press(WXK_RETURN);
    ASSERT_TRUE(PumpUntilSelected(2));
    EXPECT_EQ(choice->GetStringSelection(), "Delta one");
    EXPECT_FALSE(choice->IsPopupShown());

    text->SetFocus();
    choice->SetFocus();
    test::Press('A');
    ASSERT_TRUE(test::PumpUntil([&] { return m_Selected.size() == 3 || !text->IsEmpty(); }));
    EXPECT_EQ(choice->GetStringSelection(), "Alpha") << "the text field has got the letter";
}

TEST_F(Choice, SelectsTheEntryWhoseNameIsTyped)
{
    auto* choice = new wxpChoice(m_Panel, wxID_ANY, wxPoint(0, 50), wxSize(200, 24), m_Names);
    Show();
    // Returns the entry that was selected last, as the handlers of the selection know it.
    const auto type = [&](wxWindow& focused, const char* text) {
        choice->SetSelection(wxNOT_FOUND);
        m_Selected.clear();
        for (const char letter : std::string_view(text)) {
            // As GTK reports a key: the second event follows if nothing has handled the first.
            for (const wxEventType part : {wxEVT_KEY_DOWN, wxEVT_CHAR}) {
                wxKeyEvent event(part);
                event.m_keyCode = part == wxEVT_CHAR ? letter : std::toupper(letter);
                event.m_uniChar = event.m_keyCode;
                event.SetShiftDown(std::isupper(text[0]));
                if (focused.ProcessWindowEvent(event))
                    break;
            }
        }
        return m_Selected.empty() ? "" : m_Names[m_Selected.back()].utf8_string();
    };
    const std::pair<const char*, const char*> k_Cases[] = {
        {"d", "Delta two"},         {"delta o", "Delta one"},
        {"DELTA ONE", "Delta one"}, {"deltaone", "Delta two"}, // the rest selects no other entry
        {"aaa", "Alpha"},           {"x", ""},
        {"ad", "Delta two"},        {" x delta o", "Delta one"},
    };
    for (const auto& [text, selected] : k_Cases)
        EXPECT_EQ(type(*choice, text), selected) << text;

    choice->Popup();
    ASSERT_TRUE(test::PumpUntil([&] { return choice->IsPopupShown(); }));
    for (const auto& [text, selected] : k_Cases)
        EXPECT_EQ(type(*choice->GetPopupControl()->GetControl(), text), selected) << text;
    choice->Dismiss();
}

TEST_F(Choice, ComboBoxIsEditable)
{
    auto* combo =
        new wxpComboBox(m_Panel, wxID_ANY, "Typed", wxPoint(0, 50), wxSize(200, 24), m_Names);
    Show();
    const wxTextCtrl* text = combo->GetTextCtrl();
    EXPECT_EQ(text->GetRect(), wxRect(2, 2, 178, 20));
    combo->Enable(false);
    EXPECT_FALSE(text->IsShown());
    combo->Enable();

    test::Click(*combo, wxPoint(190, 10));
    ASSERT_TRUE(test::PumpUntil([&] { return combo->IsPopupShown(); }));
    test::Press(WXK_DOWN);
    test::Press(WXK_RETURN);
    ASSERT_TRUE(PumpUntilSelected(1));
    EXPECT_EQ(combo->GetValue(), "Alpha");
}

}
