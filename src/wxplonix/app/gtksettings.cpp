#include "app/gtksettings.h"

#include <X11/Xlib.h>
#include <gtk/gtk.h>

namespace plonix {
namespace {

void (*s_OnLostDisplay)();

}

void ChooseGTKBackend()
{
    // A native Wayland window has no position and sends no event when it is minimized.
    gdk_set_allowed_backends("x11,*");
}

void AdjustGTKSettings()
{
    // Thin overlay scroll bars report a click beside the slider as a dozen drag events.
    g_object_set(gtk_settings_get_default(), "gtk-overlay-scrolling", FALSE,
                 "gtk-primary-button-warps-slider", FALSE, "gtk-enable-animations", FALSE, nullptr);
}

void SetLostDisplayHandler(void (*handler)())
{
    s_OnLostDisplay = handler;
    XSetIOErrorHandler([](Display*) {
        s_OnLostDisplay();
        return 0;
    });
}

}
