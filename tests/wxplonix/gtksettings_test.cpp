#include "app/gtksettings.h"

#include <gtk/gtk.h>

#include <clocale>
#include <filesystem>

#include "support/gui.h"
#include "support/sandbox.h"

using namespace plonix;

namespace {

using GTKSettings = test::Gui;

/// Switches to a locale of this name, which the machine may not have installed.
void UseLanguage(const std::string& name)
{
    const std::filesystem::path folder = test::Folder();
    std::filesystem::remove(folder / name);
    std::filesystem::create_directory_symlink("/usr/lib/locale/C.utf8", folder / name);
    setenv("LOCPATH", folder.c_str(), /*overwrite=*/1);
    ASSERT_STREQ(setlocale(LC_CTYPE, name.c_str()), name.c_str());
}

TEST_F(GTKSettings, UseTheInputMethodOfTheDesktopWhereGTKWouldUseXIM)
{
    struct Case {
        const char* language;
        const char* chosen;
        const char* modifiers;
        const char* expected;
    };
    GtkSettings* const settings = gtk_settings_get_default();
    for (const auto& [language, chosen, modifiers, expected] :
         {Case{"ja_JP.UTF-8", "", "@im=ibus", "ibus:gtk-im-context-simple"},
          Case{"zh_TW.UTF-8", "", "@im=fcitx", "fcitx:gtk-im-context-simple"},
          Case{"ja_JP.UTF-8", "xim", "@im=ibus", "xim"}, Case{"ja_JP.UTF-8", "", "", ""},
          Case{"fr_FR.UTF-8", "", "@im=ibus", ""}}) {
        UseLanguage(language);
        g_object_set(settings, "gtk-im-module", chosen, nullptr);
        setenv("XMODIFIERS", modifiers, /*overwrite=*/1);
        AdjustGTKSettings();
        gchar* module = nullptr;
        g_object_get(settings, "gtk-im-module", &module, nullptr);
        EXPECT_STREQ(module, expected) << language << ' ' << chosen << ' ' << modifiers;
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
