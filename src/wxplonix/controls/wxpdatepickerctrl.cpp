#include <wx/wxpdatepickerctrl.h>

#include <wx/textctrl.h>

#include <wx/wxpscrolledwindow.h>

namespace plonix {
namespace {

constexpr long k_Seconds = 6; // their position in the text of a time

}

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
    GetChildren()[0]->Bind(wxEVT_KEY_DOWN, &wxpTimePickerCtrl::OnKeyDown, this);
}

/// The toolkit ends a field after two digits, and ignores a colon.
void wxpTimePickerCtrl::OnKeyDown(wxKeyEvent& event)
{
    event.Skip();
    long field = 0;
    long end = 0;
    static_cast<wxTextCtrl*>(GetChildren()[0])->GetSelection(&field, &end);
    const int key = event.GetKeyCode();
    if ((key >= '0' && key <= '9') || (key >= WXK_NUMPAD0 && key <= WXK_NUMPAD9))
        m_TypedField = field;
    // The key code depends on the keyboard, because it is that of the key without Shift.
    else if (event.GetRawKeyCode() == ':' && field == m_TypedField && field < k_Seconds)
        event.m_keyCode = WXK_RIGHT;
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
