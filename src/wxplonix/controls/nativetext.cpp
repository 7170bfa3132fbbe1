#include "controls/nativetext.h"

#include <gtk/gtk.h>
#include <wx/textctrl.h>

namespace plonix {
namespace {

/// The colors are those that UpdateNativeStyle defines.
constexpr const char* k_Rules = R"(
entry { padding: 0 4px; }
selection { background-color: @selected; color: @text; }
)";

}

void StyleNativeText(wxTextCtrl* box)
{
    GtkWidget* widget = box->GetHandle();
    if (box->IsMultiLine()) {
        constexpr int k_Padding = 4;
        widget = gtk_bin_get_child(GTK_BIN(widget));
        gtk_text_view_set_left_margin(GTK_TEXT_VIEW(widget), k_Padding);
        gtk_text_view_set_right_margin(GTK_TEXT_VIEW(widget), k_Padding);
    }

    static GtkCssProvider* const rules = [] {
        GtkCssProvider* created = gtk_css_provider_new();
        gtk_css_provider_load_from_data(created, k_Rules, -1, nullptr);
        return created;
    }();
    gtk_style_context_add_provider(gtk_widget_get_style_context(widget), GTK_STYLE_PROVIDER(rules),
                                   GTK_STYLE_PROVIDER_PRIORITY_APPLICATION + 1);
}

}
