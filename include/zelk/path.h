#pragma once

#include <zelk/string.h>

namespace zelk {

class OptionsFile;

/// A text that names a file or folder on any of the farm's machines.
///
/// '/' and '\' both separate, and drives ("C:"), shares ("\\server\share"), "/" and "~" are roots,
/// whatever machine the path comes from. A separator that is added is '/'. A path may stand between
/// double quotes, as on a command line: every operation looks at the text between them and puts
/// them back when its result holds a blank or a '$'.
class Path : public String {
public:
    enum RootType { NoRoot, UNCRoot, DriveRoot, UnixRoot };

    using String::String;
    Path() = default;
    Path(const String& text) : String(text) {}
    Path(String&& text) noexcept : String(std::move(text)) {}

    /// Joins with exactly one separator. `part` may be a path of its own.
    Path& operator/=(const String& part);
    friend Path operator/(Path left, const String& right) { return std::move(left /= right); }

    bool IsQuoted() const;
    [[nodiscard]] Path Dequote() const;
    /// With quotes when the path needs them.
    [[nodiscard]] Path Enquote() const;

    // Parts. With the path "C:/a/b/c.txt":

    RootType IsAbsolute() const;
    /// "C:", or "C:/"
    [[nodiscard]] Path Root(bool withSlash = false) const;
    /// "a/b/c.txt"
    [[nodiscard]] Path CutRoot() const;
    /// "C:/a/b"
    [[nodiscard]] Path Branch(bool withRoot = true, bool withSlash = false) const;
    /// "c.txt", or "c"
    [[nodiscard]] Path Leaf(bool withExtension = true) const;
    /// "txt", or ".txt"
    String Extension(bool withDot = false) const;
    /// "C:/a/b/c"
    [[nodiscard]] Path CutExtension() const;
    /// The new extension brings its own dot.
    [[nodiscard]] Path SwapExtension(const String& extension) const;
    /// Appends "C:", "a", "b", "c.txt" to `out`; returns how many.
    int Nodes(vector<Path>& out, bool withRoot = true, bool withLeaf = true) const;
    int Nodes(bool withRoot = true, bool withLeaf = true) const;
    /// Ends with a separator.
    bool DenotesFolder() const;

    // Forms

    [[nodiscard]] Path MakeSlashesLocal() const;
    /// Opens a leading "~" into the home folder.
    [[nodiscard]] Path ExpandSpecial() const;
    /// Against the current folder, without "." and "..".
    [[nodiscard]] Path MakeAbsolute() const;
    /// What the system's calls take: unquoted, local separators, "~" opened. Empty for what names
    /// nothing on this machine, such as a drive.
    String SystemName() const;

    /// Whether every machine can have a file of this name.
    bool IsSafe(bool allowSeparators = false) const;
    bool IsLocalSafe(bool allowSeparators = false) const;
    /// Each character that not every machine allows becomes `replacement`. Without `keepRoot` the
    /// result is one name: separators are replaced too.
    [[nodiscard]] Path MakeSafe(bool keepRoot, const char* replacement) const;

    /// Creates the folder with those above it and returns how many it made. `mode` 0 leaves their
    /// rights as the system sets them. Throws a FileException.
    int MakeDir(int mode = 0) const;
    /// The same, and lets the path end with a separator.
    int MakeDir(int mode = 0);

    // Translation. The machines of a farm reach the same storage under different roots. Each
    // translation names one such place by platform (0 Windows, 1 Linux, 2 Mac); the first in the
    // table that fits a path counts.

    using Translation = map<int, Path>;

    static void AddTranslation(const Translation& roots);
    static void RemoveAllTranslations();
    static vector<Translation> GetAllTranslations();
    static void SetAllTranslations(const vector<Translation>& all);
    /// Adds to the table what the file holds, a section each.
    static void LoadTranslations(OptionsFile& file);
    static void SaveTranslations(OptionsFile& file);

    /// The path as this machine reaches it; unchanged when no translation fits.
    [[nodiscard]] Path TranslateToLocal() const;
    /// Writes `target` as a copy of a text file in which every foreign root is this machine's.
    /// Returns the file to use: `source` when there is nothing to translate.
    static Path TranslateContents(const Path& source, const Path& target);

    /// This machine's root of a translation; empty when there is none.
    static Path _GetLocalRoot(int index);
    /// The translation that has exactly the path's root on another platform; -1 when none does.
    static int _FindTranslation(const Path& path);
};

}
