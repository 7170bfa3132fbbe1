#include <wx/wxpbutton.h>

#include <wx/dcbuffer.h>
#include <wx/dcmemory.h>
#include <wx/renderer.h>
#include <wx/settings.h>
#include <wx/toplevel.h>

#include <wx/wxpdrawing.h>

namespace plonix {
namespace {

constexpr int k_Highlight = 25;

wxFont NormalFont()
{
    wxFont font = wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT);
    font.SetPointSize(font.GetPointSize() + 1);
    return font;
}

wxFont DefaultButtonFont()
{
    return NormalFont().Bold();
}

wxTopLevelWindow* TopLevelOf(wxWindow* button)
{
    return dynamic_cast<wxTopLevelWindow*>(wxGetTopLevelParent(button));
}

bool IsClickKey(int key)
{
    return key == WXK_RETURN || key == WXK_SPACE || key == WXK_NUMPAD_ENTER;
}

}

wxpButton::wxpButton(wxWindow* parent, int id, const wxString& label, const wxPoint& position,
                     const wxSize& size, long style, const wxValidator& validator,
                     const wxString& name)
    : wxControl(parent, id, position, size, style & wxBORDER_MASK ? style : style | wxBORDER_NONE,
                validator, name),
      wxpColorManaged(this)
{
    SetDisabledFGColor(ColorName::TextGrey);
    SetDisabledBGColor(ColorName::WindowBGDarker);
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    SetNormal();
    SetLabel(label);

    Bind(wxEVT_PAINT, &wxpButton::Paint, this);
    for (const auto& type : {wxEVT_SET_FOCUS, wxEVT_KILL_FOCUS})
        Bind(type, &wxpButton::Focus, this);
    for (const auto& type : {wxEVT_ENTER_WINDOW, wxEVT_LEAVE_WINDOW, wxEVT_LEFT_DOWN,
                             wxEVT_LEFT_DCLICK, wxEVT_LEFT_UP})
        Bind(type, &wxpButton::Mouse, this);
    for (const auto& type : {wxEVT_KEY_DOWN, wxEVT_KEY_UP})
        Bind(type, &wxpButton::Key, this);
    Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
        event.Skip();
        Refresh(false);
    });
}

void wxpButton::SetLabel(const wxString& label)
{
    wxControl::SetLabel(label);
    SetMinimumSize();
    Refresh(false);
}

void wxpButton::SetMinimumSize()
{
    wxMemoryDC dc;
    dc.SetFont(DefaultButtonFont()); // the button must not grow when it becomes the default
    wxSize size = dc.GetTextExtent(GetLabelText());
    if (HasFlag(wxBU_EXACTFIT))
        size.IncTo(wxSize(dc.GetCharWidth() * 3 / 2, 0));
    else
        size = wxSize(std::max(size.x, wxButton::GetDefaultSize().x), wxButton::GetDefaultSize().y);
    SetMinSize(size + wxSize(dc.GetCharWidth(), dc.GetCharHeight() / 8));
}

void wxpButton::SetNormal()
{
    const int brightness = m_Hilighted ? k_Highlight : 0;
    SetFont(NormalFont());
    SetFGColor(ColorName::ButtonText, brightness);
    SetBGColor(ColorName::ButtonFace, brightness);
    Refresh(false);
}

wxWindow* wxpButton::SetDefault()
{
    wxTopLevelWindow* top = TopLevelOf(this);
    wxCHECK_MSG(top, nullptr, "button without top level window?");

    const int brightness = m_Hilighted ? k_Highlight : 0;
    SetFont(DefaultButtonFont());
    SetFGColor(ColorName::Dark3D, -20 + brightness);
    SetBGColor(ColorName::Selected, 20 + brightness);
    Refresh(false);
    return top->SetDefaultItem(this);
}

bool wxpButton::IsDefault() const
{
    const wxTopLevelWindow* top = TopLevelOf(const_cast<wxpButton*>(this));
    return top && top->GetDefaultItem() == this;
}

void wxpButton::Hilight(bool on)
{
    if (on == m_Hilighted)
        return;
    m_Hilighted = on;

    const int change = on ? k_Highlight : -k_Highlight;
    int foreground = 0;
    int background = 0;
    const ColorName foregroundName = GetFGColor(&foreground);
    const ColorName backgroundName = GetBGColor(&background);
    SetFGColor(foregroundName, foreground + change);
    SetBGColor(backgroundName, background + change);
    Refresh(false);
}

void wxpButton::EmulateClick()
{
    const wxWeakRef<wxpButton> self = this;
    wxCommandEvent event(wxEVT_BUTTON, GetId());
    event.SetEventObject(this);
    ProcessWindowEvent(event);
    if (self) // the handler may have closed the window
        RefreshColors();
}

bool wxpButton::Enable(bool enable)
{
    if (!wxControl::Enable(enable))
        return false;

    if (!enable)
        Hilight(false); // a disabled button does not notice that the pointer leaves
    if (!enable && IsDefault()) {
        TopLevelOf(this)->SetDefaultItem(nullptr);
        m_SavedDefault = this;
        SetNormal(); // grey text could not be read on the accent color
    } else if (enable && m_SavedDefault == this) {
        m_SavedDefault = nullptr;
        // A button that has become the default in the meantime keeps that role.
        if (auto* other = dynamic_cast<wxpButton*>(SetDefault()); other && other != this) {
            other->SetDefault();
            SetNormal();
        }
    } else if (enable) {
        SetNormal();
    }
    RefreshColors();
    Refresh(false);
    return true;
}

void wxpButton::Paint(wxPaintEvent&)
{
    wxAutoBufferedPaintDC dc(this);
    const wxSize size = GetClientSize();

    int brightness = 0;
    const ColorName face = GetBGColor(&brightness);
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(Brighten(wxpGetColor(face), brightness));
    dc.DrawRectangle(size);

    dc.SetFont(GetFont());
    dc.SetTextForeground(GetForegroundColour());
    dc.DrawLabel(GetLabelText(), size, wxALIGN_CENTRE, FindAccelIndex(GetLabel()));

    if (HasFocus())
        wxRendererNative::Get().DrawFocusRect(this, dc, size, wxCONTROL_FOCUSED);
}

void wxpButton::Focus(wxFocusEvent& event)
{
    event.Skip();
    Refresh(false);
    if (event.GetEventType() == wxEVT_KILL_FOCUS)
        m_Pressed = false;
    const wxTopLevelWindow* top = TopLevelOf(this);
    if (!top || HasFlag(k_IgnoreFocus)) // a window that is being destroyed is no top-level window
        return;

    if (event.GetEventType() == wxEVT_SET_FOCUS) {
        m_SavedDefault = top->GetDefaultItem() ? SetDefault() : this;
        if (m_SavedDefault == this)
            Hilight(true);
        else if (auto* previous = dynamic_cast<wxpButton*>(m_SavedDefault.get()))
            previous->SetNormal();
        return;
    }

    if (m_SavedDefault == this) {
        Hilight(false);
    } else {
        SetNormal();
        if (auto* previous = dynamic_cast<wxpButton*>(m_SavedDefault.get()))
            previous->SetDefault();
    }
    m_SavedDefault = nullptr;
}

void wxpButton::Mouse(wxMouseEvent& event)
{
    if (event.LeftDown() || event.LeftDClick()) {
        m_Pressed = true;
        event.Skip(); // the toolkit moves the focus here
    } else if (event.LeftUp()) {
        // The pressed button also gets the release outside.
        const bool clicked = m_Pressed && GetClientRect().Contains(event.GetPosition());
        m_Pressed = false;
        if (clicked)
            EmulateClick();
    } else {
        Hilight(event.Entering());
        event.Skip();
    }
}

void wxpButton::Key(wxKeyEvent& event)
{
    if (!IsClickKey(event.GetKeyCode())) {
        event.Skip();
        return;
    }
    if (event.GetEventType() == wxEVT_KEY_DOWN) {
        m_Pressed = true;
        return;
    }
    const bool clicked = m_Pressed;
    m_Pressed = false;
    if (clicked)
        EmulateClick();
}

}
