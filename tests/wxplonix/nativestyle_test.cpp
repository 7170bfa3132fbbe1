#include "look/nativestyle.h"

#include <gtk/gtk.h>
#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>

#include "support/files.h"
#include "support/gui.h"

using namespace plonix;

namespace {

using NativeStyle = test::Gui;

wxColour ColorOf(GtkStyleContext* style, const char* property)
{
    GdkRGBA* color;
    gtk_style_context_get(style, gtk_style_context_get_state(style), property, &color, nullptr);
    const wxColour result(*color);
    gdk_rgba_free(color);
    return result;
}

wxColour ColorOf(GtkWidget* widget, const char* property)
{
    return ColorOf(gtk_widget_get_style_context(widget), property);
}

/// Returns the color that a part of a control has in a window, for parts that have no widget.
wxColour ColorInWindow(const char* control, const char* part)
{
    GtkWidgetPath* const path = gtk_widget_path_new();
    for (const char* const name : {control, part}) {
        const int position = gtk_widget_path_append_type(path, G_TYPE_NONE);
        gtk_widget_path_iter_set_object_name(path, position, name);
    }
    GtkStyleContext* const style = gtk_style_context_new();
    gtk_style_context_set_path(style, path);
    const wxColour color = ColorOf(style, GTK_STYLE_PROPERTY_BACKGROUND_COLOR);
    g_object_unref(style);
    gtk_widget_path_unref(path);
    return Blend(wxpGetColor(ColorName::WindowBG), color, color.Alpha() / 255.);
}

GtkWidget* NewBox(const char* styleClass)
{
    GtkWidget* const box = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
    gtk_style_context_add_class(gtk_widget_get_style_context(box), styleClass);
    return box;
}

TEST_F(NativeStyle, ReplacesTheColorsOfTheDesktop)
{
    test::Fill(g_get_home_dir() + std::string("/.themes/Desktop/gtk-3.0/gtk.css"),
               "* { color: red; background-color: red; }");
    g_object_set(gtk_settings_get_default(), "gtk-theme-name", "Desktop", nullptr);
    UpdateNativeStyle();

    GtkWidget* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget* const titleBar = gtk_header_bar_new();
    gtk_window_set_titlebar(GTK_WINDOW(window), titleBar);
    GtkWidget* const searchBar = NewBox("search-bar");
    GtkWidget* const list = NewBox("view");
    GtkWidget* const label = gtk_label_new("label");
    GtkWidget* const row = gtk_list_box_row_new();
    GtkWidget* const entry = gtk_model_button_new(); // as in the context menus of file dialogs
    GtkWidget* const menuBar = gtk_menu_bar_new();
    GtkWidget* const menu = gtk_menu_item_new_with_label("menu");
    gtk_container_add(GTK_CONTAINER(window), searchBar);
    for (GtkWidget* const child : {list, label, row, entry, menuBar})
        gtk_container_add(GTK_CONTAINER(searchBar), child);
    gtk_menu_shell_append(GTK_MENU_SHELL(menuBar), menu);
    // Every window without the focus is a backdrop.
    gtk_widget_set_state_flags(window, GTK_STATE_FLAG_BACKDROP, /*clear=*/false);

    for (GtkWidget* const widget : {titleBar, searchBar, list, label, row, entry, menu}) {
        EXPECT_EQ(ColorOf(widget, GTK_STYLE_PROPERTY_COLOR), wxpGetColor(ColorName::Text))
            << G_OBJECT_TYPE_NAME(widget);
    }
    const std::pair<GtkWidget*, ColorName> backgrounds[] = {{titleBar, ColorName::WindowBG},
                                                            {searchBar, ColorName::WindowBG},
                                                            {list, ColorName::WindowBGDarker}};
    for (const auto& [widget, color] : backgrounds) {
        EXPECT_EQ(ColorOf(widget, GTK_STYLE_PROPERTY_BACKGROUND_COLOR), wxpGetColor(color))
            << G_OBJECT_TYPE_NAME(widget);
    }
    gtk_widget_destroy(window);
}

TEST_F(NativeStyle, DoesNotHideThinLinesInAnyScheme)
{
    constexpr std::pair<const char*, const char*> k_Lines[] = {
        {"scale", "trough"}, {"progressbar", "trough"}, {"menu", "separator"}};
    for (const ColorScheme scheme :
         {ColorScheme::Light, ColorScheme::Lighter, ColorScheme::Dark, ColorScheme::Darker}) {
        wxpSetColorScheme(scheme);
        const int window = wxpGetColor(ColorName::WindowBG).Red(); // all of these are grey
        for (const auto& [control, part] : k_Lines) {
            EXPECT_GE(std::abs(ColorInWindow(control, part).Red() - window), 15)
                << control << ' ' << part << " in scheme " << int(scheme);
        }
    }
}

TEST_F(NativeStyle, DoesNotHideTheSelectedColorOfAPalette)
{
    UpdateNativeStyle();
    g_object_ref_sink(gtk_color_chooser_widget_new()); // registers the type of its colors
    GtkWidget* const color = gtk_widget_new(g_type_from_name("GtkColorSwatch"), nullptr);
    g_object_ref_sink(color);
    gtk_widget_set_state_flags(color, GTK_STATE_FLAG_SELECTED, /*clear=*/false);
    EXPECT_EQ(ColorOf(color, GTK_STYLE_PROPERTY_BACKGROUND_COLOR).Alpha(), wxALPHA_TRANSPARENT);
}

}
