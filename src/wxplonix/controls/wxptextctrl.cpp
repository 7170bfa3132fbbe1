#include <wx/wxptextctrl.h>

#include <gtk/gtk.h>

#include <plonix/plonixapp.h>
#include <wx/wxpautocompleter.h>
#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxpstring.h>
#include <zelk/optionsfile.h>

#include "controls/nativetext.h"

namespace plonix {
namespace {

constexpr long k_NoClearButton = wxTE_READONLY | wxTE_RICH2 | wxTE_MULTILINE;
constexpr long k_NoCompletion = wxTE_READONLY | wxTE_MULTILINE | wxTE_PASSWORD | wxTE_RICH;

/// The rich styles only switch features off.
long NativeStyle(long style)
{
    const long border = style & wxBORDER_MASK ? 0 : wxBORDER_NONE;
    return (style & ~(wxTE_RICH | wxTE_RICH2)) | border;
}

/// Returns the letter that a number in ASCII has instead.
gunichar ToASCII(gunichar letter)
{
    if (const int digit = g_unichar_digit_value(letter); digit >= 0)
        return '0' + digit;
    if (letter >= U'！' && letter <= U'～')
        return letter - U'！' + '!';
    switch (letter) {
    case U'−':
    case U'ー': return '-';
    case U'٫': return '.';
    }
    return letter;
}

bool IsCompletionOn()
{
    return PlonixApp::GetOptions().GetValue("Window", "AutoComplete", false);
}

}

wxpTextCtrl::wxpTextCtrl(wxWindow* parent, int id, const wxString& value, const wxPoint& position,
                         const wxSize& size, long style, const wxValidator& validator,
                         const wxString& name)
    : wxTextCtrl(parent, id, value, position, size, NativeStyle(style), validator, name)
{
    StyleNativeText(this);
    ApplyColors();
    Bind(wxEVT_SYS_COLOUR_CHANGED, [this](wxSysColourChangedEvent& event) {
        event.Skip();
        ApplyColors();
    });

    if (!(style & wxTE_MULTILINE))
        SetMinSize(wxSize(-1, GetCharHeight() + 4));
    if (!(style & k_NoCompletion) && IsCompletionOn())
        AutoComplete(new wxpAutoCompleter);
    if (!(style & k_NoClearButton))
        AddClearButton();
}

void wxpTextCtrl::EmptyWithEscape()
{
    Bind(wxEVT_CHAR_HOOK, [this](wxKeyEvent& event) {
        if (event.GetKeyCode() == WXK_ESCAPE && !IsEmpty())
            Clear();
        else
            event.Skip();
    });
}

bool wxpTextCtrl::Enable(bool enable)
{
    if (!wxTextCtrl::Enable(enable))
        return false;
    ApplyColors();
    if (!enable)
        ShowClearButton(false);
    Refresh();
    return true;
}

void wxpTextCtrl::ApplyColors()
{
    wxColour text = wxpGetColor(ColorName::Text);
    wxColour background = wxpGetColor(ColorName::WindowBGDarker);
    if (!IsEnabled() && !IsEditable()) {
        background = wxpGetColor(ColorName::WindowBGLighter);
    } else if (!IsEnabled()) {
        text = Faded(text);
        // With the color of the window, an empty box would be invisible.
        background = Blend(background, wxpGetColor(ColorName::WindowBG), 0.5);
    }

    SetForegroundColour(text);
    SetBackgroundColour(background);
    wxTextAttr style = GetDefaultStyle();
    style.SetTextColour(text);
    SetDefaultStyle(style);
}

// The button is an icon of the native text box, which cannot have child windows.
void wxpTextCtrl::AddClearButton()
{
    GtkWidget* entry = GetHandle();

    // With an icon, the toolkit no longer reports the pointer over the text.
    const auto onCrossing = +[](GtkWidget*, GdkEvent*, gpointer data) -> gboolean {
        auto* box = static_cast<wxpTextCtrl*>(data);
        const bool inside = box->GetScreenRect().Contains(wxGetMousePosition());
        box->ShowClearButton(inside && box->IsThisEnabled());
        return FALSE;
    };
    g_signal_connect(entry, "enter-notify-event", G_CALLBACK(onCrossing), this);
    g_signal_connect(entry, "leave-notify-event", G_CALLBACK(onCrossing), this);

    const auto onPress = +[](GtkEntry*, int, GdkEvent*, gpointer data) {
        auto* box = static_cast<wxpTextCtrl*>(data);
        box->ShowClearButton(false);
        box->SetValue(wxString());
    };
    g_signal_connect(entry, "icon-press", G_CALLBACK(onPress), this);

    Bind(wxEVT_SET_FOCUS, [this](wxFocusEvent& event) {
        event.Skip();
        ShowClearButton(true);
    });
    Bind(wxEVT_KILL_FOCUS, [this](wxFocusEvent& event) {
        event.Skip();
        ShowClearButton(false);
    });
    Bind(wxEVT_KEY_DOWN, [this](wxKeyEvent& event) {
        event.Skip();
        ShowClearButton(false);
    });
}

void wxpTextCtrl::ShowClearButton(bool show)
{
    if (HasFlag(wxTE_MULTILINE))
        return;
    gtk_entry_set_icon_from_icon_name(GTK_ENTRY(GetHandle()), GTK_ENTRY_ICON_SECONDARY,
                                      show && !IsEmpty() ? "window-close-symbolic" : nullptr);
}

bool wxpTextCtrl::IsCompletionListShown() const
{
    // GTK has no function for this, but its list takes all input while it is open.
    GtkWidget* owner = gtk_grab_get_current();
    return GTK_IS_WINDOW(owner) && HasFocus()
        && gtk_window_get_type_hint(GTK_WINDOW(owner)) == GDK_WINDOW_TYPE_HINT_COMBO;
}

void UseASCIIDigits(wxTextCtrl* box)
{
    const auto onInsert =
        +[](GtkEditable* box, const char* text, int length, int* position, void*) {
            const wxString typed = ToWx({text, static_cast<size_t>(length)});
            wxString number = typed;
            for (wxUniCharRef letter : number)
                letter = ToASCII(letter);
            const wxString before = ToWx(gtk_entry_get_text(GTK_ENTRY(box)));
            if (number == typed || !(before + number).IsAscii())
                return;
            g_signal_stop_emission_by_name(box, "insert-text");
            gtk_editable_insert_text(box, number.utf8_str(), -1, position);
        };
    g_signal_connect(box->GetHandle(), "insert-text", G_CALLBACK(onInsert), nullptr);
}

}
