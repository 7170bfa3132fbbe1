#pragma once

#include <zelk/string.h>

namespace zelk {

class OptionsFile;

/// The path of a file or directory on any platform in the farm.
///
/// Both '/' and '\' are separators, and drives ("C:"), shares ("\\server\share"), "/" and "~" are
/// roots. Joining uses '/'. A path may be enclosed in double quotes, as on a command line.
/// Operations then apply to the string inside, and quote the result if it contains a space or '$'.
///
/// A Path object is not thread-safe. The translation table is.
class Path : public String {
public:
    enum RootType { NoRoot, UNCRoot, DriveRoot, UnixRoot };

    using String::String;
    Path() = default;
    Path(const String& text) : String(text) {}
    Path(String&& text) noexcept : String(std::move(text)) {}

    /// Appends `part` with exactly one separator. `part` may have several components.
    Path& operator/=(const String& part);
    friend Path operator/(Path left, const String& right) { return std::move(left /= right); }

    bool IsQuoted() const;
    [[nodiscard]] Path Dequote() const;
    /// Returns the path in quotes if it contains a space or '$'.
    [[nodiscard]] Path Enquote() const;

    // Components. The examples are for "C:/a/b/c.txt".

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
    /// `extension` must include the dot.
    [[nodiscard]] Path SwapExtension(const String& extension) const;
    /// Appends "C:", "a", "b" and "c.txt" to `out` and returns their number.
    int Nodes(vector<Path>& out, bool withRoot = true, bool withLeaf = true) const;
    int Nodes(bool withRoot = true, bool withLeaf = true) const;
    /// Returns true if the path ends with a separator.
    bool DenotesFolder() const;

    // Conversions

    [[nodiscard]] Path MakeSlashesLocal() const;
    /// Replaces a leading "~" with the home directory.
    [[nodiscard]] Path ExpandSpecial() const;
    /// Resolves the path against the current directory and removes "." and "..".
    [[nodiscard]] Path MakeAbsolute() const;
    /// Returns the path for use in system calls: unquoted, with '/' separators and with "~"
    /// expanded. Returns an empty string if the path cannot exist on Linux, such as one with a
    /// drive.
    String SystemName() const;

    /// Returns true if the name is valid on every platform.
    bool IsSafe(bool allowSeparators = false) const;
    bool IsLocalSafe(bool allowSeparators = false) const;
    /// Replaces each character that is invalid on some platform. Unless `keepRoot` is true, also
    /// replaces separators, so that the result is a single name.
    [[nodiscard]] Path MakeSafe(bool keepRoot, const char* replacement) const;

    /// Creates the directory and any missing parents, and returns the number created. Mode 0 means
    /// the default permissions. Throws a FileException on failure.
    int MakeDir(int mode = 0) const;
    /// Also appends a separator to this path if it has none.
    int MakeDir(int mode = 0);

    // Translation. Each platform mounts the same storage under a different root. A translation maps
    // platform numbers (0 Windows, 1 Linux, 2 Mac) to those roots. The first matching translation
    // in the table is used.

    using Translation = map<int, Path>;

    static void AddTranslation(const Translation& roots);
    static void RemoveAllTranslations();
    static vector<Translation> GetAllTranslations();
    static void SetAllTranslations(const vector<Translation>& all);
    /// Appends the file's translations, one per section, to the table. Ignores empty roots.
    static void LoadTranslations(OptionsFile& file);
    /// Replaces the file's translations with the table, overriding those of its lower layers.
    static void SaveTranslations(OptionsFile& file);

    /// Returns the local equivalent of the path, or the path itself if no translation matches.
    [[nodiscard]] Path TranslateToLocal() const;
    /// Copies the text file `source` to `target`, replacing other platforms' roots with the local
    /// ones. Returns the file to use, which is `source` if there are no translations to apply.
    static Path TranslateContents(const Path& source, const Path& target);

    /// Returns the local root of a translation, or an empty path if there is none.
    static Path _GetLocalRoot(int index);
    /// Returns the index of the translation that lists the path's root for another platform, or -1.
    static int _FindTranslation(const Path& path);
};

}
