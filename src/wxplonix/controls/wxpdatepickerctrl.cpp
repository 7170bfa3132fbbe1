#include <wx/wxpdatepickerctrl.h>

#include <wx/wxpscrolledwindow.h>

namespace plonix {

wxpDatePickerCtrl::wxpDatePickerCtrl(wxWindow* parent, int id)
    : wxDatePickerCtrl(parent, id, wxDefaultDateTime, wxDefaultPosition, wxDefaultSize,
                       wxDP_SHOWCENTURY),
      wxpColorManaged(this)
{
    SetBGColor(ColorName::WindowBG);
    SetDisabledBGColor(ColorName::WindowBG);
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
    SetDisabledBGColor(ColorName::WindowBG);
    SetFGColor(ColorName::Text);
    ScrollPageWithWheel(this);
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
