#include <wx/dateevt.h>
#include <wx/frame.h>
#include <wx/slider.h>

#include <wx/wxpchecklistbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpdatepickerctrl.h>
#include <wx/wxpdatetimectrl.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxpnumberselector.h>
#include <wx/wxpscrolledwindow.h>
#include <wx/wxpslider.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "support/gui.h"
#include "support/input.h"

using namespace plonix;

namespace {

class Inputs : public test::Gui {
protected:
    wxFrame* NewFrame() const { return new wxFrame(nullptr, wxID_ANY, "Inputs"); }
};

struct Selector : wxpNumberSelector {
    Selector(wxWindow* parent, const Labels& labels)
        : wxpNumberSelector(parent, wxID_ANY, {{"10", "Low"}, {"50", "Normal"}}, labels)
    {
    }

    /// Returns the selected entry and the text.
    std::string Shown() const
    {
        return FromWx(m_Choice->GetStringSelection() + " " + m_Text->GetValue());
    }
    void Type(const wxString& text) { m_Text->SetValue(text); }
    void Pick(int entry)
    {
        m_Choice->SetSelection(entry);
        wxCommandEvent event(wxEVT_COMBOBOX, m_Choice->GetId());
        m_Choice->HandleWindowEvent(event);
    }
};

TEST_F(Inputs, NumberSelectorKeepsItsChoiceAndTextInStep)
{
    wxpNumberSelector::Labels labels;
    labels.negative = "Below zero";
    labels.customValue = "1";
    Selector selector(NewFrame(), labels);

    const struct {
        const char* value;
        const char* shown;
        const char* result;
    } values[] = {
        {"50", "Normal 50", "50"},
        {"normal", "Normal normal", "normal"},
        {"33", "Custom: 33", "33"},
        {"-5", "Below zero 5", "-5"},
    };
    for (const auto& [value, shown, result] : values) {
        selector.SetValue(value);
        EXPECT_EQ(selector.Shown(), shown);
        EXPECT_EQ(selector.GetValue(), result);
    }

    const std::pair<const char*, const char*> typed[] = {
        {"10", "Low 10"}, {"12", "Custom: 12"}, {"-7", "Below zero 7"}, {"8", "Below zero 8"}};
    for (const auto& [text, shown] : typed) {
        selector.Type(text);
        EXPECT_EQ(selector.Shown(), shown);
    }

    selector.Pick(1);
    EXPECT_EQ(selector.Shown(), "Normal 50");
    selector.Pick(3);
    EXPECT_EQ(selector.Shown(), "Below zero 50") << "no replacement is set";
    selector.Pick(2);
    EXPECT_EQ(selector.Shown(), "Custom: 1");
    selector.SetValue("");
    selector.Pick(2);
    EXPECT_EQ(selector.Shown(), "Custom: 1");
}

TEST_F(Inputs, NumberSelectorWithoutNegativeEntryKeepsTheSign)
{
    Selector selector(NewFrame(), {});
    selector.SetValue("-5");
    EXPECT_EQ(selector.Shown(), "Custom: -5");
    EXPECT_EQ(selector.GetValue(), "-5");
}

struct Slider : wxpSlider {
    using wxpSlider::wxpSlider;

    /// Returns the text and the slider's position after typing.
    std::string Type(const wxString& text)
    {
        m_Text->SetValue(text);
        return FromWx(m_Text->GetValue()) + " " + std::to_string(m_Slider->GetValue());
    }
};

TEST_F(Inputs, SliderKeepsTheNumberInItsRange)
{
    Slider percent(NewFrame(), wxID_ANY, 20, 0, 100);
    EXPECT_EQ(percent.GetValue(), "20");
    EXPECT_EQ(percent.Type("250"), "100 100");
    EXPECT_EQ(percent.Type("x"), "x 0");
    EXPECT_EQ(percent.Type(ToWx("۸۰")), "80 80");

    Slider port(NewFrame(), wxID_ANY, 20, 10, 100);
    EXPECT_EQ(port.Type("5"), "5 10") << "the user may be typing 50";
    EXPECT_EQ(port.GetValue(), "10");
    EXPECT_EQ(port.Type("50"), "50 50");
    port.SetValue("5");
    EXPECT_EQ(port.Type(port.GetValue()), "10 10");

    Slider decimal(NewFrame(), wxID_ANY, 1.0, 0.5, 2.0);
    EXPECT_EQ(decimal.Type("1.25"), "1.25 1250");
    EXPECT_EQ(decimal.Type("1.001"), "1.001 1001");
    EXPECT_EQ(decimal.Type("7"), "2 2000");
}

TEST_F(Inputs, DateTimeSurvivesTheRoundTripInEveryTimeZone)
{
    wxpDateTimeCtrl input(NewFrame(), wxID_ANY);
    input.SetValue(Time());
    EXPECT_EQ(input.GetValue(), Time());

    const Time times[] = {Time(2026, 12, 31, 23, 30, 15, 0), Time(2026, 7, 1, 0, 10, 0, 0),
                          Time(2026, 3, 29, 1, 30, 0, 0), Time(2050, 7, 1, 10, 0, 0, 0)};
    for (const char* zone : {"UTC", "Asia/Tokyo", "America/Los_Angeles", "Europe/Berlin"}) {
        setenv("TZ", zone, 1);
        tzset();
        for (const Time& time : times) {
            input.SetValue(time);
            EXPECT_EQ(input.GetValue().Format(), time.Format()) << zone;
        }
        input.SetValue(Time(std::numeric_limits<int64>::max()));
        EXPECT_EQ(input.GetValue().Year(), 9999) << zone;
    }
}

TEST(TypedDate, HasTheOrderOfTheLanguageUnlessItBeginsWithTheYear)
{
    constexpr const char* k_American = "%m/%d/%Y";
    constexpr const char* k_British = "%d/%m/%y";
    constexpr const char* k_Czech = "%-d.%-m.%Y";
    constexpr const char* k_Japanese = "%Y年%m月%d日";
    const struct {
        const char* format;
        const char* typed;
        const char* read; // empty if it is no date
    } cases[] = {
        {k_American, "2027/07/02", "2027-07-02"},
        {k_British, "2027/07/02", "2027-07-02"},
        {k_American, "7/4/27", "2027-07-04"},
        {k_British, "7/4/27", "2027-04-07"},
        {k_Czech, "09.02.2027", "2027-02-09"},
        {k_Czech, " 9. 2. 2027\n", "2027-02-09"},
        {k_Japanese, "27/7/4", "2027-07-04"},
        {k_Japanese, "2027年7月4日", "2027-07-04"},
        {"%A, %B %d, %Y", "7-4-2027", "2027-07-04"},
        {"%e %b %Y", "7-4-2027", "2027-04-07"},
        {k_Czech, "29.2.2028", "2028-02-29"},
        {k_Czech, "29.2.2027", ""},
        {k_American, "13/1/2027", ""},
        {k_American, "7/4/202", ""}, // not finished
        {k_American, "7/4/2", ""},
        {k_American, "7/4", ""},
        {k_American, "2027/07/021", ""},
        {k_American, "2027/07/02 10:00", ""},
        {k_American, "tomorrow", ""},
        {k_American, "", ""},
    };
    for (const auto& [format, typed, read] : cases) {
        const wxDateTime date = ReadLocalDate(typed, format);
        EXPECT_EQ(date.IsValid() ? date.FormatISODate() : wxString(), read)
            << typed << " as " << format;
    }
}

TEST_F(Inputs, DateKeepsItsValueUntilAnotherIsTyped)
{
    auto* const input =
        test::ShowInFrame([](wxWindow* parent) { return new wxpDatePickerCtrl(parent); });
    const auto date = [&] { return input->GetDate().FormatISODate(); };
    const auto leave = [&] {
        wxFocusEvent event(wxEVT_KILL_FOCUS);
        input->GetTextCtrl()->HandleWindowEvent(event);
        return input->GetValue();
    };
    input->SetDate(wxDateTime(7, wxDateTime::Jan, 2027));
    EXPECT_EQ(input->GetValue(), "2027/01/07");

    for (const auto& [typed, isDate] : {std::pair{"2/9/202", false}, {"2/9/2027", true}}) {
        input->SetFocus();
        input->SelectAll();
        wxUIActionSimulator().Text(typed);
        ASSERT_TRUE(test::PumpUntil([&] { return input->GetValue() == typed; }));
        EXPECT_EQ(input->GetTextCtrl()->GetForegroundColour(),
                  wxpGetColor(isDate ? ColorName::Text : ColorName::TextRed));
        EXPECT_EQ(date(), isDate ? "2027-02-09" : "2027-01-07");
        EXPECT_EQ(leave(), isDate ? "2027/02/09" : "2027/01/07");
    }

    input->Popup();
    ASSERT_TRUE(test::PumpUntil([&] { return input->IsPopupShown(); }));
    test::Press(WXK_ESCAPE);
    ASSERT_TRUE(test::PumpUntil([&] { return !input->IsPopupShown(); }));
    EXPECT_EQ(input->GetValue(), "2027/02/09");

    input->Popup();
    ASSERT_TRUE(test::PumpUntil([&] { return input->IsPopupShown(); }));
    delete wxGetTopLevelParent(input); // with its open calendar
}

TEST_F(Inputs, SeparatorEndsAFieldOfATime)
{
    auto* const input =
        test::ShowInFrame([](wxWindow* parent) { return new wxpTimePickerCtrl(parent); });
    wxWindow* const text = input->GetChildren()[0];
    text->SetFocus();
    ASSERT_TRUE(test::PumpUntil([&] { return text->HasFocus(); }));
    const std::pair<const char*, const char*> cases[] = {{"9:05:10", "09:05:10"},
                                                         {"7:3:10", "07:03:10"},
                                                         {"09:05:10", "09:05:10"},
                                                         {"7.30", "07:30:56"},
                                                         {"123010", "12:30:10"}};
    for (const auto& [zero, dot] :
         {std::pair<int, int>{'0', '.'}, {WXK_NUMPAD0, WXK_NUMPAD_DECIMAL}}) {
        for (const auto& [typed, expected] : cases) {
            input->SetTime(23, 45, 56);
            for (const char key : std::string_view(typed)) {
                if (key == ':')
                    test::Press(';', wxMOD_SHIFT);
                else
                    test::Press(key == '.' ? dot : zero + key - '0');
            }
            const auto time = [&] { return input->GetValue().FormatISOTime(); };
            EXPECT_TRUE(test::PumpUntil([&] { return time() == expected; }))
                << typed << ": " << time();
            test::Press(WXK_RIGHT); // to the hour
        }
        test::Press(WXK_NUMLOCK); // for the digits of the keypad
    }

    input->SetTime(23, 45, 56);
    wxKeyEvent french(wxEVT_KEY_DOWN); // the digit needs Shift there
    french.m_keyCode = '(';
    french.m_rawCode = '5';
    text->HandleWindowEvent(french);
    wxKeyEvent german(wxEVT_KEY_DOWN); // the keypad has a comma there
    german.m_keyCode = WXK_NUMPAD_SEPARATOR;
    text->HandleWindowEvent(german);
    wxKeyEvent persian(wxEVT_KEY_DOWN);
    persian.m_rawCode = 0x1000000 + U'۸';
    text->HandleWindowEvent(persian);
    EXPECT_EQ(input->GetValue().FormatISOTime(), "05:08:56");
    wxGetTopLevelParent(input)->Destroy();
}

TEST_F(Inputs, WholeTimeCanBeTypedIntoAnyField)
{
    auto* const input =
        test::ShowInFrame([](wxWindow* parent) { return new wxpTimePickerCtrl(parent); });
    auto* const text = static_cast<wxTextCtrl*>(input->GetChildren()[0]);
    const auto click = [text](long position) {
        wxPoint point(0, text->GetSize().y / 2);
        for (long reached = 0; reached < position; point.x++)
            text->HitTest(point, &reached);
        test::Click(*text, point);
    };
    constexpr long k_Hour = 1;
    constexpr long k_Minute = 4;
    constexpr long k_End = 8;
    const struct {
        long clicked;
        const char* typed; // '<' is the Left key, '^' is Ctrl+P
        const char* expected;
    } cases[] = {{k_Minute, "22:00", "22:00:56"},    {k_Minute, "9:05:10", "09:05:10"},
                 {k_End, "22:00", "22:00:56"},       {k_End, "8:5", "08:05:56"},
                 {k_Hour, "23:15:10", "23:15:10"},   {k_Minute, "30", "14:30:56"},
                 {k_Minute, "45:10", "14:45:10"},    {k_End, "15", "14:45:15"},
                 {k_Minute, "<9:30:12", "09:30:12"}, {k_Minute, "10<<9:30", "09:30:56"},
                 {k_Minute, "22.00", "22:00:56"},    {k_End, "22,00", "22:00:56"},
                 {k_Hour, "9:05 PM", "21:05:56"},    {k_Hour, "09:05 AM", "09:05:56"},
                 {k_Hour, "21:05PM", "21:05:56"},    {k_Hour, "12:30 AM", "00:30:56"},
                 {k_Hour, "12:30 PM", "12:30:56"},   {k_Minute, "10 PM", "22:45:56"},
                 {k_Hour, "9^:30", "09:30:56"}};
    wxDateTime reported;
    input->Bind(wxEVT_TIME_CHANGED, [&](wxDateEvent& event) { reported = event.GetDate(); });
    for (const auto& [clicked, typed, expected] : cases) {
        input->SetTime(14, 45, 56);
        reported = input->GetValue();
        click(clicked);
        for (const char key : std::string_view(typed)) {
            if (key == ':')
                test::Press(';', wxMOD_SHIFT);
            else if (key == '^')
                test::Press('P', wxMOD_CONTROL);
            else
                test::Press(key == '<' ? int(WXK_LEFT) : key);
        }
        const auto time = [&] { return reported.FormatISOTime(); };
        EXPECT_TRUE(test::PumpUntil([&] { return time() == expected; }))
            << typed << " at " << clicked << ": " << time();
    }
    wxGetTopLevelParent(input)->Destroy();
}

TEST_F(Inputs, WheelScrollsThePageInsteadOfChangingAChoice)
{
    wxFrame* const frame = NewFrame();
    frame->SetClientSize(200, 100);
    auto* const page = new wxpScrolledWindow(frame);
    const wxString entries[] = {"Keep", "Delete"};
    auto* const choice =
        new wxpChoice(page, wxID_ANY, wxDefaultPosition, wxDefaultSize, 2, entries);
    choice->SetSelection(0);
    page->SetScrollbars(10, 10, 1, 100);
    test::Show(*frame);

    wxMouseEvent down(wxEVT_MOUSEWHEEL);
    down.m_wheelRotation = -120;
    down.m_wheelDelta = 120;
    choice->HandleWindowEvent(down);
    EXPECT_EQ(choice->GetSelection(), 0);
    EXPECT_GT(page->GetScrollPos(wxVERTICAL), 0);
}

TEST_F(Inputs, CheckListOpensItsMenuWithTheKeyboard)
{
    auto* const list = test::ShowInFrame([](wxWindow* parent) {
        const wxString entries[] = {"a", "b"};
        return new wxpCheckListBox(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, 2, entries);
    });
    list->SetFocus();
    ASSERT_TRUE(test::PumpUntil([&] { return list->HasFocus(); }));

    bool opened = false;
    list->Bind(wxEVT_MENU_OPEN, [&](wxMenuEvent&) {
        opened = true;
        list->CallAfter([] { wxPlonixDlg::CloseAll([] {}); }); // also closes menus
    });
    test::Press(WXK_F10, wxMOD_SHIFT);
    EXPECT_TRUE(test::PumpUntil([&] { return opened; }));
}

}
