#include <wx/wxpdatepickerctrl.h>

#include <langinfo.h>

#include <algorithm>
#include <cctype>
#include <iterator>
#include <sstream>

#include <gdk/gdk.h>
#include <wx/calctrl.h>
#include <wx/dateevt.h>
#include <wx/textctrl.h>

#include <wx/wxpscrolledwindow.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

namespace plonix {
namespace {

// Positions in the text of a time
constexpr long k_Seconds = 6;
constexpr long k_FieldWidth = 3;

constexpr int k_Noon = 12;

wxString ToText(const wxDateTime& date)
{
    return date.Format("%Y/%m/%d");
}

}

wxDateTime ReadLocalDate(std::string text, const std::string& format)
{
    std::ranges::replace_if(text, [](unsigned char c) { return !std::isdigit(c); }, ' ');
    std::istringstream numbers(text);
    std::vector<std::string> parts{std::istream_iterator<std::string>(numbers), {}};
    if (parts.size() != 3)
        return {};

    const size_t year = format.find_first_of("yYF");
    const size_t month = format.find_first_of("mbB");
    const size_t day = format.find_first_of("de");
    if (parts[0].size() != 4 && year > std::min(month, day)) {
        std::swap(parts[0], parts[2]);
        if (month < day)
            std::swap(parts[1], parts[2]);
    }
    // The parts are now year, month and day.
    if (parts[0].size() == 2)
        parts[0].insert(0, "20");
    wxDateTime date;
    const bool isDate =
        parts[0].size() == 4 && date.ParseISODate(parts[0] + "-" + parts[1] + "-" + parts[2]);
    return isDate ? date : wxDateTime();
}

class wxpDatePickerCtrl::Calendar : public wxCalendarCtrl, public wxComboPopup {
public:
    bool Create(wxWindow* parent) override
    {
        const auto show = [this](wxCalendarEvent&) { m_combo->SetText(GetStringValue()); };
        Bind(wxEVT_CALENDAR_SEL_CHANGED, show);
        Bind(wxEVT_CALENDAR_PAGE_CHANGED, show);
        Bind(wxEVT_CALENDAR_DOUBLECLICKED, [this](wxCalendarEvent&) { Dismiss(); });
        Bind(wxEVT_KEY_DOWN, [this](wxKeyEvent& event) {
            if (event.GetKeyCode() == WXK_ESCAPE)
                Dismiss();
            else
                event.Skip();
        });
        return wxCalendarCtrl::Create(parent, wxID_ANY);
    }

    wxWindow* GetControl() override { return this; }
    wxSize GetAdjustedSize(int, int, int) override { return GetBestSize(); }
    wxString GetStringValue() const override { return ToText(GetDate()); }
    void SetStringValue(const wxString&) override
    {
        SetDate(static_cast<wxpDatePickerCtrl*>(m_combo)->GetDate());
    }
};

wxpDatePickerCtrl::wxpDatePickerCtrl(wxWindow* parent, int id)
    : wxComboCtrl(parent, id),
      wxpColorManaged(this)
{
    SetPopupControl(new Calendar);
    SetBGColor(ColorName::WindowBG);
    SetDisabledBGColor(ColorName::WindowBG);
    SetFGColor(ColorName::Text);
    SetDate(wxDateTime::Today());
    SetInitialSize(
        GetSizeFromTextSize(GetTextCtrl()->GetSizeFromTextSize(GetTextExtent(GetValue()))));

    UseASCIIDigits(GetTextCtrl());
    GetTextCtrl()->Bind(wxEVT_TEXT, [this](wxCommandEvent& event) {
        event.Skip();
        SetFGColor(ReadText().IsValid() ? ColorName::Text : ColorName::TextRed);
    });
    GetTextCtrl()->Bind(wxEVT_KILL_FOCUS, [this](wxFocusEvent& event) {
        event.Skip();
        SetDate(GetDate());
    });
}

wxpDatePickerCtrl::~wxpDatePickerCtrl()
{
    // This writes into the text field, whose handlers need this object.
    HidePopup();
}

/// A closing calendar asks for the focus, which would bring an abandoned window back to the front.
void wxpDatePickerCtrl::SetFocus()
{
    if (!IsBeingDeleted())
        wxComboCtrl::SetFocus();
}

wxDateTime wxpDatePickerCtrl::ReadText() const
{
    return ReadLocalDate(FromWx(GetValue()), nl_langinfo(D_FMT));
}

wxDateTime wxpDatePickerCtrl::GetDate() const
{
    const wxDateTime typed = ReadText();
    return typed.IsValid() ? typed : m_Date;
}

void wxpDatePickerCtrl::SetDate(const wxDateTime& date)
{
    m_Date = date;
    SetText(ToText(date));
}

bool wxpDatePickerCtrl::Enable(bool enable)
{
    const bool changed = wxComboCtrl::Enable(enable);
    RefreshColors();
    return changed;
}

wxpTimePickerCtrl::wxpTimePickerCtrl(wxWindow* parent, int id)
    : wxTimePickerCtrl(parent, id, wxDefaultDateTime, wxDefaultPosition, wxDefaultSize, 0),
      wxpColorManaged(this)
{
    SetBGColor(ColorName::WindowBG);
    SetDisabledBGColor(ColorName::WindowBG);
    SetFGColor(ColorName::Text);
    ScrollPageWithWheel(this);
    wxWindow* const text = GetChildren()[0];
    text->Bind(wxEVT_KEY_DOWN, &wxpTimePickerCtrl::OnKeyDown, this);
    const auto onEnter = [this](wxEvent& event) {
        event.Skip();
        m_TypedField = -1;
        m_Entered = GetValue();
    };
    text->Bind(wxEVT_LEFT_DOWN, onEnter);
    text->Bind(wxEVT_SET_FOCUS, onEnter);
}

/// The toolkit ends a field after two digits, and ignores a colon. People also type "7.30" or "7,30",
/// and "9:05 PM" although the control shows 24 hours.
void wxpTimePickerCtrl::OnKeyDown(wxKeyEvent& event)
{
    event.Skip();
    long field = 0;
    long end = 0;
    auto* const text = static_cast<wxTextCtrl*>(GetChildren()[0]);
    text->GetSelection(&field, &end);
    // The key code is that of the key without Shift, which some keyboards need for a digit or a colon.
    const int typed = static_cast<int>(event.GetRawKeyCode());
    const int digit = g_unichar_digit_value(gdk_keyval_to_unicode(typed)); // in any script
    if (digit >= 0)
        event.m_keyCode = '0' + digit;
    const int key = event.GetKeyCode();
    const bool endsField = typed == ':' || typed == '.' || typed == ',' || key == WXK_NUMPAD_DECIMAL
        || key == WXK_NUMPAD_SEPARATOR;
    if ((key >= '0' && key <= '9') || (key >= WXK_NUMPAD0 && key <= WXK_NUMPAD9)) {
        m_TypedField = field;
        if (field == 0)
            m_Entered = wxDateTime();
    } else if (endsField && MoveNumberToHour()) {
        wxKeyEvent left(wxEVT_KEY_DOWN);
        left.m_keyCode = WXK_LEFT;
        for (; field > 0; field -= k_FieldWidth)
            text->HandleWindowEvent(left);
        event.m_keyCode = WXK_RIGHT;
    } else if (endsField && field == m_TypedField && field < k_Seconds) {
        event.m_keyCode = WXK_RIGHT;
    } else if ((key == 'A' || key == 'P') && !event.HasModifiers()) {
        MoveNumberToHour();
        wxDateTime time = GetValue();
        time.SetHour(time.GetHour() % k_Noon + (key == 'P' ? k_Noon : 0));
        SetValue(time);
        wxDateEvent changed(this, time, wxEVT_TIME_CHANGED);
        HandleWindowEvent(changed);
    }
}

/// Whoever clicks the minutes and types "22:00" means the hour.
bool wxpTimePickerCtrl::MoveNumberToHour()
{
    constexpr int k_HoursPerDay = 24;
    const wxDateTime entered = std::exchange(m_Entered, {});
    const wxDateTime now = GetValue();
    const int number = m_TypedField == k_Seconds ? now.GetSecond() : now.GetMinute();
    if (!entered.IsValid() || m_TypedField <= 0 || number >= k_HoursPerDay)
        return false;
    SetTime(number, entered.GetMinute(), entered.GetSecond());
    return true;
}

int wxpTimePickerCtrl::GetTextWidth() const
{
    return GetChildren()[0]->GetBestSize().x;
}

void wxpTimePickerCtrl::DoMoveWindow(int x, int y, int width, int height)
{
    wxTimePickerCtrl::DoMoveWindow(x, y, width, height);
    const bool fits = width >= GetBestSize().x;
    GetChildren()[1]->Show(fits);
    if (!fits)
        GetChildren()[0]->SetSize(0, 0, width, height);
}

bool wxpTimePickerCtrl::Enable(bool enable)
{
    const bool changed = wxTimePickerCtrl::Enable(enable);
    RefreshColors();
    return changed;
}

}
