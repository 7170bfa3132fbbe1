#include <wx/wxpdatepickerctrl.h>

#include <wx/wxpscrolledwindow.h>

namespace plonix {

wxpDatePickerCtrl::wxpDatePickerCtrl(wxWindow* parent, int id)
    : wxDatePickerCtrl(parent, id, wxDefaultDateTime, wxDefaultPosition, wxDefaultSize,
                       wxDP_SHOWCENTURY),
      wxpColorManaged(this)
{
    SetBGColor(ColorName::WindowBG);
    SetFGColor(ColorName::Text);
}

bool wxpDatePickerCtrl::Enable(bool enable)
{
    const bool changed = wxDatePickerCtrl::Enable(enable);
    RefreshColors();
    return changed;
}

wxpTimePickerCtrl::wxpTimePickerCtrl(wxWindow* parent, int id)
    : wxTimePickerCtrl(parent, id, wxDefaultDateTime, wxDefaultPosition, wxDefaultSize, 0),
      wxpColorManaged(this)
{
    SetBGColor(ColorName::WindowBG);
    SetFGColor(ColorName::Text);
    ScrollPageWithWheel(this);
}

bool wxpTimePickerCtrl::Enable(bool enable)
{
    const bool changed = wxTimePickerCtrl::Enable(enable);
    RefreshColors();
    return changed;
}

}
