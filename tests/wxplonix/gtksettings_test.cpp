#include "app/gtksettings.h"

#include <gtk/gtk.h>

#include "support/gui.h"

using namespace plonix;

namespace {

using GTKSettings = test::Gui;

TEST_F(GTKSettings, UseTheInputMethodOfTheDesktopUnlessTheUserHasChosenOne)
{
    struct Case {
        const char* chosen;
        const char* modifiers;
        const char* expected;
    };
    GtkSettings* const settings = gtk_settings_get_default();
    for (const auto& [chosen, modifiers, expected] :
         {Case{"", "@im=ibus", "ibus:gtk-im-context-simple"}, Case{"xim", "@im=ibus", "xim"},
          Case{"", "", ""}}) {
        g_object_set(settings, "gtk-im-module", chosen, nullptr);
        setenv("XMODIFIERS", modifiers, /*overwrite=*/1);
        AdjustGTKSettings();
        gchar* module = nullptr;
        g_object_get(settings, "gtk-im-module", &module, nullptr);
        EXPECT_STREQ(module, expected) << chosen << ' ' << modifiers;
        g_free(module);
    }
}

TEST_F(GTKSettings, LayOutEnglishTextsFromLeftToRight)
{
    gtk_widget_set_default_direction(GTK_TEXT_DIR_RTL); // as GTK does on a Hebrew desktop
    AdjustGTKSettings();
    EXPECT_EQ(gtk_widget_get_default_direction(), GTK_TEXT_DIR_LTR);
}

}
