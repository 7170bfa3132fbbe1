#include <wx/wxpcolormanaged.h>

#include <wx/window.h>

#include <wx/wxpdrawing.h>

namespace plonix {

wxpColorManaged::wxpColorManaged(wxWindow* window)
{
    Manage(window);
}

void wxpColorManaged::Manage(wxWindow* window)
{
    m_Window = window;
    window->Bind(wxEVT_SYS_COLOUR_CHANGED, [this](wxSysColourChangedEvent& event) {
        event.Skip(); // the toolkit hands it on to the child windows
        RefreshColors();
    });

    if (const auto* parent = dynamic_cast<const wxpColorManaged*>(window->GetParent())) {
        m_Foreground = parent->m_Foreground;
        m_Background = parent->m_Background;
        m_DisabledForeground = parent->m_DisabledForeground;
        m_DisabledBackground = parent->m_DisabledBackground;
    }
    RefreshColors();
}

void wxpColorManaged::SetFGColor(ColorName name, int brightness)
{
    m_Foreground = {name, brightness};
    RefreshColors();
}

void wxpColorManaged::SetBGColor(ColorName name, int brightness)
{
    m_Background = {name, brightness};
    RefreshColors();
}

void wxpColorManaged::SetDisabledFGColor(ColorName name, int brightness)
{
    m_DisabledForeground = {name, brightness};
    RefreshColors();
}

void wxpColorManaged::SetDisabledBGColor(ColorName name, int brightness)
{
    m_DisabledBackground = {name, brightness};
    RefreshColors();
}

ColorName wxpColorManaged::GetFGColor(int* brightness) const
{
    return m_Foreground.Get(brightness);
}

ColorName wxpColorManaged::GetBGColor(int* brightness) const
{
    return m_Background.Get(brightness);
}

ColorName wxpColorManaged::GetDisabledFGColor(int* brightness) const
{
    return m_DisabledForeground.Get(brightness);
}

ColorName wxpColorManaged::GetDisabledBGColor(int* brightness) const
{
    return m_DisabledBackground.Get(brightness);
}

void wxpColorManaged::RefreshColors() const
{
    if (!m_Window)
        return;

    const bool enabled = m_Window->IsEnabled();
    const ManagedColor& foreground = enabled ? m_Foreground : m_DisabledForeground;
    const ManagedColor& background = enabled ? m_Background : m_DisabledBackground;

    m_Window->Freeze();
    m_Window->SetForegroundColour(Brighten(wxpGetColor(foreground.name), foreground.brightness));
    m_Window->SetBackgroundColour(Brighten(wxpGetColor(background.name), background.brightness));
    m_Window->Thaw();
}

}
