#include <wx/wxpdatetimectrl.h>

#include <algorithm>

#include <wx/datetime.h>
#include <wx/sizer.h>

#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpdatepickerctrl.h>

namespace plonix {

wxpDateTimeCtrl::wxpDateTimeCtrl(wxWindow* parent, int id)
    : wxpPanel(parent, id),
      m_Never(new wxpCheckBox(this, wxID_ANY, _("Never"))),
      m_Date(new wxpDatePickerCtrl(this)),
      m_Time(new wxpTimePickerCtrl(this)),
      m_Now(
          new wxpButton(this, wxID_ANY, _("Now"), wxDefaultPosition, wxDefaultSize, wxBU_EXACTFIT))
{
    constexpr int k_Gap = 5;
    auto* sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(m_Never, wxSizerFlags().Expand());
    sizer->AddSpacer(k_Gap);
    sizer->Add(m_Date, wxSizerFlags().Expand());
    sizer->AddSpacer(k_Gap);
    sizer->Add(m_Time, wxSizerFlags(1).Expand());
    sizer->AddSpacer(k_Gap);
    sizer->Add(m_Now, wxSizerFlags().Expand());
    SetSizer(sizer);

    m_Never->Bind(wxEVT_CHECKBOX, [this](wxCommandEvent&) { EnablePickers(); });
    m_Now->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { SetValue(Time::CurrentTime()); });
}

Time wxpDateTimeCtrl::GetValue() const
{
    if (m_Never->GetValue())
        return Time();
    // Joined before the conversion to UTC, which can change the date. The toolkit's own conversion
    // fails after 2037.
    const wxDateTime date = m_Date->GetDate();
    const wxDateTime time = m_Time->GetValue();
    return Time(date.GetYear(), date.GetMonth() + 1, date.GetDay(), time.GetHour(),
                time.GetMinute(), time.GetSecond(), 0)
        .ConvertToUTC();
}

void wxpDateTimeCtrl::SetValue(const Time& value)
{
    m_Never->SetValue(!value);
    if (value) {
        // A stored number can be outside the calendar.
        const Time shown =
            std::clamp(value, Time(2, 1, 1, 0, 0, 0, 0), Time(9999, 12, 30, 0, 0, 0, 0))
                .ConvertToLocal();
        const wxDateTime local(static_cast<wxDateTime::wxDateTime_t>(shown.Day()),
                               static_cast<wxDateTime::Month>(shown.Month() - 1), shown.Year(),
                               shown.Hour(), shown.Minute(), shown.Second());
        m_Date->SetDate(local);
        m_Time->SetValue(local);
    }
    EnablePickers();
}

void wxpDateTimeCtrl::EnablePickers()
{
    m_Date->Enable(!m_Never->GetValue());
    m_Time->Enable(!m_Never->GetValue());
    Layout();
}

bool wxpDateTimeCtrl::Enable(bool enable)
{
    const bool changed = wxpPanel::Enable(enable);
    Layout();
    return changed;
}

/// In a narrow row, the date and the time are shown at the expense of the other controls.
bool wxpDateTimeCtrl::Layout()
{
    m_Time->SetMinSize(wxDefaultSize);
    m_Now->Show();
    m_Never->Show();
    const auto isTooNarrow = [this] { return GetSizer()->CalcMin().x > GetClientSize().x; };
    if (isTooNarrow())
        m_Time->SetMinSize(wxSize(m_Time->GetTextWidth(), -1));
    if (isTooNarrow())
        m_Now->Hide();
    if (isTooNarrow() && !IsEnabled())
        m_Never->Show(m_Never->GetValue());
    return wxpPanel::Layout();
}

}
