#include "controls/nativetext.h"

#include <string>
#include <utility>

#include <gtk/gtk.h>
#include <wx/textctrl.h>

namespace plonix {
namespace {

/// The colors are those that UpdateNativeStyle defines.
constexpr const char* k_Rules = R"(
entry { padding: 0 4px; }
selection { background-color: @selected; color: @text; }
)";

GtkWidget* s_PastedInto = nullptr; // until GTK inserts the text

/// Asks for the text just before GTK does, which inserts nothing if there is none.
void ExpectPaste(GtkWidget* box, GdkAtom selection)
{
    const auto onText = +[](GtkClipboard*, const char* text, void* box) {
        s_PastedInto = text ? static_cast<GtkWidget*>(box) : nullptr;
    };
    if (gtk_editable_get_editable(GTK_EDITABLE(box)))
        gtk_clipboard_request_text(gtk_widget_get_clipboard(box, selection), onText, box);
}

std::string Cleaned(std::string pasted)
{
    // A line that is copied from a terminal ends with a line break, which would stay invisible.
    pasted.erase(pasted.find_last_not_of("\r\n") + 1);
    // Some file managers copy a file as a URL.
    if (!pasted.starts_with("file:///") || pasted.find('\n') != std::string::npos)
        return pasted;
    g_autofree char* path = g_filename_from_uri(pasted.c_str(), nullptr, nullptr);
    return path && g_utf8_validate(path, -1, nullptr) ? path : pasted;
}

void OnInsert(GtkEditable* box, const char* text, int length, int* position, void*)
{
    if (std::exchange(s_PastedInto, nullptr) != GTK_WIDGET(box))
        return;
    const std::string pasted(text, length);
    const std::string cleaned = Cleaned(pasted);
    if (cleaned == pasted)
        return;
    g_signal_stop_emission_by_name(box, "insert-text");
    gtk_editable_insert_text(box, cleaned.data(), static_cast<int>(cleaned.size()), position);
}

/// GTK would insert the URL of a dropped file, and read its letters as Latin-1.
void AcceptFiles(GtkWidget* box)
{
    GtkTargetList* const types = gtk_target_list_new(nullptr, 0);
    gtk_target_list_add_uri_targets(types, 0);
    gtk_target_list_add_text_targets(types, 0);
    gtk_drag_dest_set_target_list(box, types);
    gtk_target_list_unref(types);

    const auto onDrop = +[](GtkWidget* box, GdkDragContext* drag, int x, int y,
                            GtkSelectionData* data, unsigned info, unsigned time, void*) {
        g_auto(GStrv) files = gtk_selection_data_get_uris(data);
        if (!files || g_strv_length(files) != 1)
            return;
        const std::string path = Cleaned(*files);
        g_autoptr(GtkSelectionData) text = gtk_selection_data_copy(data);
        gtk_selection_data_set(text, gdk_atom_intern("UTF8_STRING", FALSE), 8,
                               reinterpret_cast<const guchar*>(path.data()),
                               static_cast<int>(path.size()));
        g_signal_stop_emission_by_name(box, "drag-data-received");
        GTK_WIDGET_GET_CLASS(box)->drag_data_received(box, drag, x, y, text, info, time);
    };
    g_signal_connect(box, "drag-data-received", G_CALLBACK(onDrop), nullptr);
}

void CleanPastedText(GtkWidget* box)
{
    const auto onPaste = +[](GtkWidget* box, void*) { ExpectPaste(box, GDK_SELECTION_CLIPBOARD); };
    g_signal_connect(box, "paste-clipboard", G_CALLBACK(onPaste), nullptr);
    const auto onButton = +[](GtkWidget* box, GdkEventButton* event, void*) -> gboolean {
        if (event->button == GDK_BUTTON_MIDDLE)
            ExpectPaste(box, GDK_SELECTION_PRIMARY);
        return FALSE;
    };
    g_signal_connect(box, "button-press-event", G_CALLBACK(onButton), nullptr);
    g_signal_connect(box, "insert-text", G_CALLBACK(OnInsert), nullptr);
}

}

void StyleNativeText(wxTextCtrl* box)
{
    GtkWidget* widget = box->GetHandle();
    if (box->IsMultiLine()) {
        constexpr int k_Padding = 4;
        widget = gtk_bin_get_child(GTK_BIN(widget));
        gtk_text_view_set_left_margin(GTK_TEXT_VIEW(widget), k_Padding);
        gtk_text_view_set_right_margin(GTK_TEXT_VIEW(widget), k_Padding);
    } else {
        CleanPastedText(widget);
        AcceptFiles(widget);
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
