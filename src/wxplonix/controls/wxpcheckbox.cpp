#include <wx/wxpcheckbox.h>

#include <wx/dcbuffer.h>
#include <wx/renderer.h>

namespace plonix {

wxpCheckBox::wxpCheckBox(wxWindow* parent, int id, const wxString& label, const wxPoint& position,
                         const wxSize& size, long style, const wxValidator& validator,
                         const wxString& name)
    : m_Label(label)
{
    // The constructor of wxCheckBoxBase creates no window.
    Create(parent, id, position, size, style, validator, name);
    Manage(this);
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    SetMaxSize(wxSize(-1, GetCharHeight() + 4));
    SetInitialSize(size);

    Bind(wxEVT_PAINT, &wxpCheckBox::Paint, this);
    Bind(wxEVT_LEFT_DOWN, [this](wxMouseEvent& event) {
        m_Pressed = true;
        event.Skip(); // the toolkit moves the focus here
    });
    Bind(wxEVT_LEFT_DCLICK, [this](wxMouseEvent&) { m_Pressed = true; });
    Bind(wxEVT_LEFT_UP, [this](wxMouseEvent& event) {
        // The pressed control also gets the release outside.
        if (GetClientRect().Contains(event.GetPosition()))
            Click();
        m_Pressed = false;
    });
    Bind(wxEVT_KEY_DOWN, [this](wxKeyEvent& event) {
        if (event.GetKeyCode() == WXK_SPACE)
            m_Pressed = true;
        else
            event.Skip();
    });
    Bind(wxEVT_KEY_UP, [this](wxKeyEvent& event) {
        if (event.GetKeyCode() == WXK_SPACE)
            Click();
        else
            event.Skip();
    });
    for (const auto& type : {wxEVT_ENTER_WINDOW, wxEVT_LEAVE_WINDOW}) {
        Bind(type, [this](wxMouseEvent& event) {
            m_Hover = event.Entering();
            Refresh();
            event.Skip();
        });
    }
    for (const auto& type : {wxEVT_SET_FOCUS, wxEVT_KILL_FOCUS}) {
        Bind(type, [this](wxFocusEvent& event) {
            if (event.GetEventType() == wxEVT_KILL_FOCUS)
                m_Pressed = false;
            Refresh();
            event.Skip();
        });
    }
    Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
        Refresh(false);
        event.Skip();
    });
}

bool wxpCheckBox::GetValue() const
{
    return m_Value;
}

void wxpCheckBox::SetValue(bool value)
{
    if (value == m_Value)
        return;
    m_Value = value;
    Refresh();
}

bool wxpCheckBox::Enable(bool enable)
{
    if (!wxCheckBoxBase::Enable(enable))
        return false;
    Refresh();
    return true;
}

void wxpCheckBox::SetLabel(const wxString& label)
{
    m_Label = label;
    InvalidateBestSize();
    Refresh();
}

wxString wxpCheckBox::GetLabel() const
{
    return m_Label;
}

void wxpCheckBox::DrawButton(wxDC& dc, const wxRect& rectangle, int flags)
{
    wxRendererNative::Get().DrawCheckBox(this, dc, rectangle, flags);
}

wxEventType wxpCheckBox::ClickEventType() const
{
    return wxEVT_CHECKBOX;
}

void wxpCheckBox::HandleClick()
{
    SetValue(!GetValue());
}

wxSize wxpCheckBox::DoGetBestClientSize() const
{
    const int height = GetMaxHeight();
    return wxSize(GetTextExtent(m_Label).x + height + 8, height);
}

void wxpCheckBox::Click()
{
    if (!m_Pressed)
        return;
    m_Pressed = false;

    HandleClick();
    wxCommandEvent event(ClickEventType(), GetId());
    event.SetEventObject(this);
    event.SetInt(GetValue());
    ProcessWindowEvent(event);
}

void wxpCheckBox::Paint(wxPaintEvent&)
{
    wxAutoBufferedPaintDC dc(this);
    const wxSize size = GetClientSize();
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(wxpGetColor(GetBGColor()));
    dc.DrawRectangle(size);

    int flags = 0;
    if (m_Value)
        flags |= wxCONTROL_CHECKED;
    if (!IsEnabled())
        flags |= wxCONTROL_DISABLED;
    if (HasFocus())
        flags |= wxCONTROL_FOCUSED;
    if (m_Hover)
        flags |= wxCONTROL_CURRENT;
    DrawButton(dc, wxRect(2, 2, size.y - 4, size.y - 4), flags);

    dc.SetFont(GetFont());
    dc.SetTextForeground(wxpGetColor(m_Hover ? ColorName::TextOrange : ColorName::Text));
    dc.DrawText(m_Label, size.y + 4, 2);

    if (HasFocus()) {
        const wxRect button(0, 0, size.y, size.y);
        const wxRect label(size.y + 2, 0, dc.GetTextExtent(m_Label).x + 4, size.y);
        wxRendererNative::Get().DrawFocusRect(this, dc, m_Label.empty() ? button : label,
                                              wxCONTROL_FOCUSED);
    }
}

}
