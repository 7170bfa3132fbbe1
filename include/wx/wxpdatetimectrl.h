#pragma once

#include <wx/wxppanel.h>

#include <zelk/time.h>

namespace plonix {

class wxpButton;
class wxpCheckBox;
class wxpDatePickerCtrl;
class wxpTimePickerCtrl;

/// Edits a time, which can be "Never": the zero time.
class wxpDateTimeCtrl : public wxpPanel {
public:
    wxpDateTimeCtrl(wxWindow* parent, int id);

    Time GetValue() const;
    void SetValue(const Time& value);

    bool Enable(bool enable = true) override;
    bool Layout() override;

private:
    void EnablePickers();

    wxpCheckBox* m_Never;
    wxpDatePickerCtrl* m_Date;
    wxpTimePickerCtrl* m_Time;
    wxpButton* m_Now;
};

} // namespace plonix
