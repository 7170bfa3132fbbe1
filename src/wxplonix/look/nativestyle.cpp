#include "look/nativestyle.h"

#include <gtk/gtk.h>

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>

namespace plonix {
namespace {

constexpr const char* k_Rules = R"(
window, dialog, menubar, menu, menu > arrow, notebook > header, notebook > stack, .background,
.titlebar, .search-bar, #pathbarbox {
    background-color: @window; background-image: none; color: @text; }
entry, textview text, .view, list, row, spinbutton {
    background-color: @darker; background-image: none; color: @text; border-color: @face; }
entry:focus, spinbutton:focus { border-color: @accent; box-shadow: inset 0 0 0 1px @accent; }
button, treeview header button {
    background-color: @face; background-image: none; color: @text; border-color: @darker;
    box-shadow: none; text-shadow: none; }
button:hover { background-color: mix(@face, @text, 0.15); }
row:hover { background-color: mix(@darker, @text, 0.1); }
menuitem:hover, selection, calendar:selected, .view:selected, row:selected {
    background-color: @selected; background-image: none; color: @text; }
menubar > menuitem:hover { box-shadow: inset 0 -2px @accent; }
*:disabled { color: mix(@text, @window, 0.4); }
scrollbar, scrollbar trough, scrolledwindow junction {
    background-color: @darker; border-color: @darker; border-image: none; }
scrollbar slider { background-color: mix(@face, @text, 0.3); }
tooltip, tooltip.background { background-color: @darker; text-shadow: none; }
tooltip * { color: @text; }
frame > border { border-color: mix(@window, @text, 0.25); }
separator { background-color: mix(@window, @text, 0.15); }
check, radio {
    background-color: @darker; background-image: none; border-color: mix(@darker, @text, 0.3);
    color: @text; }
check:checked, radio:checked { background-color: @accent; color: black; }
scale:not(:disabled) trough, progressbar trough { background-color: mix(@window, @text, 0.25); }
scale:not(:disabled) slider { border-color: mix(@window, @text, 0.4); }
scale highlight, progressbar progress {
    background-color: @accent; background-image: none; border-color: @accent; }

/* Single-line controls have the height of ours. */
entry { min-height: 17px; padding: 2px 5px; }
spinbutton { min-height: 0; }
spinbutton button { min-height: 0; }
combobox button { min-height: 17px; padding: 2px 5px; }
)";

GtkCssProvider* StyleSheet(GdkScreen* screen)
{
    static GtkCssProvider* const sheet = [screen] {
        GtkCssProvider* created = gtk_css_provider_new();
        // The colors that a window sets for itself have the next higher priority.
        gtk_style_context_add_provider_for_screen(screen, GTK_STYLE_PROVIDER(created),
                                                  GTK_STYLE_PROVIDER_PRIORITY_APPLICATION - 1);
        return created;
    }();
    return sheet;
}

wxString Define(const char* name, const wxColour& color)
{
    return wxString::Format("@define-color %s %s;\n", name, color.GetAsString(wxC2S_CSS_SYNTAX));
}

}

void UpdateNativeStyle()
{
    GdkScreen* screen = gdk_screen_get_default();
    if (!screen)
        return;

    const wxColour window = wxpGetColor(ColorName::WindowBG);
    const wxColour darker = wxpGetColor(ColorName::WindowBGDarker);
    const wxColour selectedRow = Blend(darker, wxpGetColor(ColorName::Selected), 0.33);
    const wxString style = Define("window", window) + Define("darker", darker)
        + Define("text", wxpGetColor(ColorName::Text))
        + Define("face", wxpGetColor(ColorName::ButtonFace)) + Define("selected", selectedRow)
        + Define("accent", wxpGetColor(ColorName::Selected)) + k_Rules;
    gtk_css_provider_load_from_data(StyleSheet(screen), style.utf8_str(), -1, nullptr);

    // For what the rules do not cover. The desktop's own theme and icons may need other colors.
    const gboolean dark = window.GetLuminance() < 0.5;
    g_object_set(gtk_settings_get_default(), "gtk-theme-name", "Adwaita", "gtk-icon-theme-name",
                 "Adwaita", "gtk-application-prefer-dark-theme", dark, nullptr);
}

}
