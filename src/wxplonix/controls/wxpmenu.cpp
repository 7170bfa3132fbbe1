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

wxpMenu::wxpMenu()
{
    g_signal_connect(m_menu, "show", G_CALLBACK(OnShow), this);
}

}
