#include "look/nativestyle.h"

#include <gtk/gtk.h>
#include <wx/wxplonixcolors.h>

#include "support/gui.h"

using namespace plonix;

namespace {

/// Some desktops have their own colors for these. Every window without the focus is a backdrop.
constexpr const char* k_DesktopStyle =
    "label:backdrop, row, menubar > menuitem, .search-bar { color: red; }";

TEST(NativeStyle, ReplacesTheColorsOfTheDesktop)
{
    test::StartGui(new wxApp);
    GtkCssProvider* const desktop = gtk_css_provider_new();
    gtk_css_provider_load_from_data(desktop, k_DesktopStyle, -1, nullptr);
    gtk_style_context_add_provider_for_screen(gdk_screen_get_default(), GTK_STYLE_PROVIDER(desktop),
                                              GTK_STYLE_PROVIDER_PRIORITY_THEME);
    UpdateNativeStyle();

    GtkWidget* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget* const searchBar = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
    gtk_style_context_add_class(gtk_widget_get_style_context(searchBar), "search-bar");
    GtkWidget* const label = gtk_label_new("label");
    GtkWidget* const row = gtk_list_box_row_new();
    GtkWidget* const menuBar = gtk_menu_bar_new();
    GtkWidget* const menu = gtk_menu_item_new_with_label("menu");
    gtk_container_add(GTK_CONTAINER(window), searchBar);
    for (GtkWidget* const child : {label, row, menuBar})
        gtk_container_add(GTK_CONTAINER(searchBar), child);
    gtk_menu_shell_append(GTK_MENU_SHELL(menuBar), menu);
    gtk_widget_set_state_flags(window, GTK_STATE_FLAG_BACKDROP, /*clear=*/false);

    for (GtkWidget* const widget : {searchBar, label, row, menu}) {
        GtkStyleContext* const style = gtk_widget_get_style_context(widget);
        GdkRGBA color;
        gtk_style_context_get_color(style, gtk_style_context_get_state(style), &color);
        EXPECT_EQ(wxColour(color), wxpGetColor(ColorName::Text)) << G_OBJECT_TYPE_NAME(widget);
    }
    gtk_widget_destroy(window);
}

}
