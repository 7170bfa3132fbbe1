#include "app/gtksettings.h"

#include <X11/Xlib.h>
#include <gtk/gtk.h>

#include <clocale>
#include <cstdlib>
#include <string>
#include <string_view>

namespace plonix {
namespace {

void (*s_OnLostDisplay)();

/// Without a choice, GTK uses XIM in some languages. The toolkit does not support that: Enter discards
/// the word and closes the dialog. The modules that GTK uses in other languages know their dead keys.
void ChooseInputMethod(GtkSettings* settings)
{
    // Like GTK, this compares two letters only: Konkani (kok) counts as Korean.
    const std::string_view language = std::string_view(setlocale(LC_CTYPE, nullptr)).substr(0, 2);
    if (language != "ja" && language != "ko" && language != "th" && language != "zh")
        return;

    constexpr std::string_view k_Prefix = "@im=";
    const char* const modifiers = getenv("XMODIFIERS");
    gchar* chosen = nullptr;
    g_object_get(settings, "gtk-im-module", &chosen, nullptr);
    if ((!chosen || !*chosen) && modifiers && std::string_view(modifiers).starts_with(k_Prefix)) {
        // GTK takes the first that is installed. The second one is always there.
        const std::string name = modifiers + k_Prefix.size();
        g_object_set(settings, "gtk-im-module", (name + ":gtk-im-context-simple").c_str(), nullptr);
    }
    g_free(chosen);
}

}

void ChooseGTKBackend()
{
    // A native Wayland window has no position and sends no event when it is minimized.
    gdk_set_allowed_backends("x11,*");
}

void AdjustGTKSettings()
{
    GtkSettings* const settings = gtk_settings_get_default();
    // Thin overlay scroll bars report a click beside the slider as a dozen drag events.
    g_object_set(settings, "gtk-overlay-scrolling", FALSE, "gtk-primary-button-warps-slider", FALSE,
                 "gtk-enable-animations", FALSE, nullptr);
    ChooseInputMethod(settings);
    gtk_widget_set_default_direction(GTK_TEXT_DIR_LTR); // our texts are English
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
