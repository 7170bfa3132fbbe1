#include "base/openmenu.h"

#include <gtk/gtk.h>

namespace plonix {
namespace {

GtkMenuShell* OpenMenu()
{
    // An open menu receives all input of the program.
    GtkWidget* grab = gtk_grab_get_current();
    return GTK_IS_MENU_SHELL(grab) ? GTK_MENU_SHELL(grab) : nullptr;
}

}

bool IsAnyMenuOpen()
{
    return OpenMenu();
}

bool CloseOpenMenu()
{
    GtkMenuShell* menu = OpenMenu();
    if (menu)
        gtk_menu_shell_cancel(menu);
    return menu;
}

}
