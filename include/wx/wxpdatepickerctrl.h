#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/combo.h>
#include <wx/datetime.h>
#include <wx/timectrl.h>

#include <string>

namespace plonix {

/// Reads a date that begins with its year, or whose parts have the order of `format`, the date format
/// of a locale. Returns an invalid date if the text is none.
wxDateTime ReadLocalDate(std::string text, const std::string& format);

/// A date that the user types or chooses from a calendar. It is shown like the dates in lists. The
/// toolkit's own control knows only American dates.
class wxpDatePickerCtrl : public wxComboCtrl, public wxpColorManaged {
public:
    explicit wxpDatePickerCtrl(wxWindow* parent, int id = wxID_ANY);
    ~wxpDatePickerCtrl() override;
    void SetFocus() override;
    bool Enable(bool enable = true) override;

    /// Text that is no date changes nothing.
    wxDateTime GetDate() const;
    void SetDate(const wxDateTime& date);

private:
    class Calendar;

    wxDateTime ReadText() const;

    wxDateTime m_Date; // before the user began to type
};

/// Without room for its buttons, it shows only the text, which the arrow keys change too.
class wxpTimePickerCtrl : public wxTimePickerCtrl, public wxpColorManaged {
public:
    explicit wxpTimePickerCtrl(wxWindow* parent, int id = wxID_ANY);
    bool Enable(bool enable = true) override;
    int GetTextWidth() const;

protected:
    void DoMoveWindow(int x, int y, int width, int height) override;

private:
    void OnKeyDown(wxKeyEvent& event);
    bool MoveNumberToHour();

    long m_TypedField = -1; // where the last digit was typed
    wxDateTime m_Entered; // the time at the last click, until the hour or a colon is typed
};

} // namespace plonix
