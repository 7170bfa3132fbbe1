#include <wx/wxpmenu.h>

#include <gtk/gtk.h>
#include <wx/app.h>

namespace plonix {
namespace {

void OnShow(GtkWidget*, gpointer menu)
{
    // An exception must not pass through GTK.
    try {
        static_cast<wxpMenu*>(menu)->OnOpening();
    } catch (...) {
        wxTheApp->OnExceptionInMainLoop();
    }
}

}

bool OpenMenuByLetter(wxFrame& frame, int letter)
{
    const guint key = gdk_keyval_to_lower(gdk_unicode_to_keyval(letter));
    return gtk_window_mnemonic_activate(GTK_WINDOW(frame.GetHandle()), key, GDK_MOD1_MASK);
}

wxpMenu::wxpMenu()
{
    g_signal_connect(m_menu, "show", G_CALLBACK(OnShow), this);
}

}
