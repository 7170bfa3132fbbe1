#include "controls/textpadding.h"

#include <wx/textctrl.h>

#include <gtk/gtk.h>

namespace plonix {

void SetTextPadding(wxTextCtrl* box)
{
    if (box->IsMultiLine()) {
        constexpr int k_Padding = 4;
        auto* view = GTK_TEXT_VIEW(gtk_bin_get_child(GTK_BIN(box->GetHandle())));
        gtk_text_view_set_left_margin(view, k_Padding);
        gtk_text_view_set_right_margin(view, k_Padding);
        return;
    }
    static GtkCssProvider* const padding = [] {
        GtkCssProvider* created = gtk_css_provider_new();
        gtk_css_provider_load_from_data(created, "entry { padding: 0 4px; }", -1, nullptr);
        return created;
    }();
    gtk_style_context_add_provider(gtk_widget_get_style_context(box->GetHandle()),
                                   GTK_STYLE_PROVIDER(padding),
                                   GTK_STYLE_PROVIDER_PRIORITY_APPLICATION + 1);
}

}
