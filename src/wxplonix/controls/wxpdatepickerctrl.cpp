#include <wx/wxpdatepickerctrl.h>

namespace plonix {

wxpDatePickerCtrl::wxpDatePickerCtrl(wxWindow* parent, int id)
    : wxDatePickerCtrl(parent, id, wxDefaultDateTime, wxDefaultPosition, wxDefaultSize,
                       wxDP_SHOWCENTURY),
      wxpColorManaged(this)
{
    SetBGColor(ColorName::WindowBG);
    SetFGColor(ColorName::Text);
}

wxpTimePickerCtrl::wxpTimePickerCtrl(wxWindow* parent, int id)
    : wxTimePickerCtrl(parent, id, wxDefaultDateTime, wxDefaultPosition, wxDefaultSize, 0),
      wxpColorManaged(this)
{
    SetBGColor(ColorName::WindowBG);
    SetFGColor(ColorName::Text);
}

}
