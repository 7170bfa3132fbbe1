#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/process.h>

namespace zelk {
namespace {

Path GetFontsFolder()
{
    const Path data = Platform::GetEnv("XDG_DATA_HOME");
    return (data.Empty() ? Path("~/.local/share").ExpandSpecial() : data) / "fonts";
}

/// Runs fc-cache, so that programs see the change.
bool UpdateFontCache()
{
    Process update(0U);
    update.Start(vector<String>{"fc-cache", GetFontsFolder()});
    update.WaitFor();
    return update.Result() == 0;
}

}

bool Platform::InstallFont(const Path& font)
{
    _CallEntry here;

    const Path folder = GetFontsFolder();
    const Path installed = folder / font.Leaf();
    if (File::Exists(installed)) {
        LogDebug("Font file already exists: " + installed);
        return false;
    }

    LogInfo("Installing Font: " + font.Leaf());
    try {
        folder.MakeDir();
        File::Copy(font, installed);
        return UpdateFontCache();
    } catch (const Exception&) {
        return false;
    }
}

bool Platform::UninstallFont(const Path& font)
{
    _CallEntry here;

    LogInfo("Removing font: " + font.Leaf());
    try {
        File::Delete(GetFontsFolder() / font.Leaf(), true);
        UpdateFontCache();
        return true;
    } catch (const Exception&) {
        return false;
    }
}

}
