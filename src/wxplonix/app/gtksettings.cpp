#include "app/gtksettings.h"

#include <gtk/gtk.h>

namespace plonix {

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

}
