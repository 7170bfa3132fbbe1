#pragma once

#include <wx/wxplonixcolors.h>

#include <wx/event.h>

class wxWindow;

namespace plonix {

/// Gives a window its colors by name, and again after each change of the color scheme.
///
/// Derive from the toolkit's class first and from this one second, and pass `this` to the
/// constructor. A new window takes the names of its parent if that is color-managed too.
class wxpColorManaged {
public:
    /// Call Manage later.
    wxpColorManaged() = default;
    explicit wxpColorManaged(wxWindow* window);

    void Manage(wxWindow* window);

    /// `brightness` is added to red, green and blue.
    void SetFGColor(ColorName name, int brightness = 0);
    void SetBGColor(ColorName name, int brightness = 0);
    void SetDisabledFGColor(ColorName name, int brightness = 0);
    void SetDisabledBGColor(ColorName name, int brightness = 0);

    ColorName GetFGColor(int* brightness = nullptr) const;
    ColorName GetBGColor(int* brightness = nullptr) const;
    ColorName GetDisabledFGColor(int* brightness = nullptr) const;
    ColorName GetDisabledBGColor(int* brightness = nullptr) const;

    /// Call this after the window has been enabled or disabled.
    void RefreshColors() const;

protected:
    wxpColorManaged(const wxpColorManaged&) = default;
    wxpColorManaged& operator=(const wxpColorManaged&) = default;
    virtual ~wxpColorManaged() = default;

private:
    struct ManagedColor {
        ColorName name;
        int brightness = 0;

        ColorName Get(int* brightnessOut) const
        {
            if (brightnessOut)
                *brightnessOut = brightness;
            return name;
        }
    };

    ManagedColor m_Foreground{ColorName::Text};
    ManagedColor m_Background{ColorName::WindowBG};
    ManagedColor m_DisabledForeground{ColorName::TextGrey};
    ManagedColor m_DisabledBackground{ColorName::WindowBGLighter, 50};
    wxWindow* m_Window = nullptr;
};

} // namespace plonix
