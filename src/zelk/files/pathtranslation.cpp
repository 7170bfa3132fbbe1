#include <zelk/path.h>

#include <algorithm>
#include <mutex>
#include <shared_mutex>

#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>
#include <zelk/regularfile.h>

namespace zelk {
namespace {

using Translations = vector<Path::Translation>;

/// A root on another platform and its local equivalent, or a local root, which stays as it is.
struct ForeignRoot {
    int platform;
    Path foreign;
    Path local;
};

struct TranslationTable {
    std::shared_mutex lock;
    Translations translations;
    vector<ForeignRoot> roots; // derived from `translations`, in the same order
};

TranslationTable& GetTable()
{
    static TranslationTable& table = *new TranslationTable;
    return table;
}

bool IsLocal(const ForeignRoot& root)
{
    return root.platform == Platform::k_LocalPlatform;
}

/// Matches whole components, so "/mnt/projects" is not under "/mnt/proj". Both separators are
/// accepted, but only Windows roots are case-insensitive or can start with '\'.
bool IsUnderRoot(std::string_view path, const ForeignRoot& root)
{
    const bool windows = root.platform == 0;
    const auto same = [&](char a, char b) {
        return a == b || (IsSlash(a) && IsSlash(b)) || (windows && LowerCase(a) == LowerCase(b));
    };
    const size_t length = root.foreign.Length();
    return (windows || !path.starts_with('\\'))
        && std::ranges::equal(path.substr(0, length), root.foreign, same)
        && (root.foreign.DenotesFolder() || path.size() == length || IsSlash(path[length]));
}

vector<ForeignRoot> ListForeignRoots(const Translations& translations)
{
    vector<ForeignRoot> list;
    vector<Path> localRoots;
    for (const Path::Translation& translation : translations) {
        const auto local = translation.find(Platform::k_LocalPlatform);
        if (local == translation.end() || local->second.Empty())
            continue;
        localRoots.push_back(local->second);
        for (const auto& [platform, root] : translation) {
            if (platform != Platform::k_LocalPlatform && !root.Empty())
                list.push_back({platform, root, local->second});
        }
    }

    // With the local root "/mnt/nas" and the foreign root "/mnt", a path below the first must not be
    // translated again.
    for (const Path& local : localRoots) {
        const auto containing = std::ranges::find_if(
            list, [&](const ForeignRoot& each) { return IsUnderRoot(local, each); });
        list.insert(containing, {Platform::k_LocalPlatform, local, local});
    }
    return list;
}

void SetTable(Translations translations, bool keepOld)
{
    TranslationTable& table = GetTable();
    std::lock_guard hold(table.lock);
    if (keepOld)
        translations.insert(translations.begin(), table.translations.begin(),
                            table.translations.end());
    table.translations = std::move(translations);
    table.roots = ListForeignRoots(table.translations);
}

Path::Translation WithoutTrailingSlashes(Path::Translation translation)
{
    for (auto& [platform, root] : translation) {
        root = root.Dequote();
        if (root.Length() > 1)
            root.TrimRight(k_AnySlash);
    }
    return translation;
}

void LogTranslation(const Path::Translation& translation)
{
    String text;
    for (const auto& [platform, root] : translation) {
        if (!text.Empty())
            text += " = ";
        text += platform == 0 ? Path("( " + root + " )") : root;
    }
    LogInfo("<=> Translation set: " + text);
}

/// True for a tab and for ASCII punctuation that is not common inside file names.
bool EndsRoot(char c)
{
    constexpr std::string_view k_Terminators = "\t!\"#$%&'()*+,/:;<=>?@[\\]^`{|}~";
    return k_Terminators.find(c) != k_Terminators.npos;
}

/// Returns where the path that continues at `from` ends, or the first character that could end it.
size_t FindPathEnd(std::string_view text, size_t from)
{
    const auto ends = [](char c) { return c != '/' && (EndsRoot(c) || (c >= 0 && c <= ' ')); };
    return std::find_if(text.begin() + from, text.end(), ends) - text.begin();
}

/// Ignores the case of shares only, because "y:" in a scene file is rarely a drive.
bool StartsWithRoot(const ForeignRoot& root, std::string_view text)
{
    const size_t length = root.foreign.Length();
    const bool isShare = root.foreign.StartsWith("//");
    const bool matches =
        isShare ? (root.foreign %= text.substr(0, length)) : text.starts_with(root.foreign);
    return matches && (text.size() == length || EndsRoot(text[length]));
}

bool HasZeroByte(const Path& file)
{
    InFile in(file);
    in.SkipTo('\0');
    return !in.EndOfFile();
}

/// Returns the first character of each root, so that the scan can skip all other characters.
String FirstCharacters(const vector<ForeignRoot>& roots)
{
    String characters;
    for (const ForeignRoot& root : roots) {
        if (characters.Find(root.foreign[0]) < 0)
            characters += root.foreign[0];
    }
    return characters;
}

String TranslateLine(const vector<ForeignRoot>& roots, std::string_view firstCharacters,
                     std::string_view text)
{
    String result;
    size_t copied = 0;
    for (size_t i = 0; (i = text.find_first_of(firstCharacters, i)) != text.npos; i++) {
        const auto root = std::ranges::find_if(
            roots, [&](const ForeignRoot& each) { return StartsWithRoot(each, text.substr(i)); });
        if (root == roots.end())
            continue;
        result += text.substr(copied, i - copied);
        result += root->local;
        copied = i + root->foreign.Length();
        // The path can continue with a directory that has the name of another root.
        i = FindPathEnd(text, copied) - 1;
    }
    return result += text.substr(copied);
}

}

void Path::AddTranslation(const Translation& roots)
{
    const Translation translation = WithoutTrailingSlashes(roots);
    SetTable({translation}, true);
    LogTranslation(translation);
}

void Path::RemoveAllTranslations()
{
    SetTable({}, false);
}

vector<Path::Translation> Path::GetAllTranslations()
{
    TranslationTable& table = GetTable();
    std::shared_lock hold(table.lock);
    return table.translations;
}

void Path::SetAllTranslations(const vector<Translation>& all)
{
    Translations translations = all;
    std::ranges::transform(translations, translations.begin(), WithoutTrailingSlashes);
    SetTable(translations, false);
    std::ranges::for_each(translations, LogTranslation);
}

void Path::LoadTranslations(OptionsFile& file)
{
    _CallEntry here;

    // Sections are sorted as strings ("10" before "2"), so sort them by number.
    std::multimap<int, Translation> sections;
    {
        IniFile::ReadLock hold(file);
        file.ResetCurrentSection();
        while (file.SetNextSection()) {
            Translation translation;
            String platform, root;
            file.ResetCurrentKey();
            while (file.GetNextValue(platform, root)) {
                if (!root.Empty())
                    translation[platform.Int()] = root;
            }
            if (!translation.empty())
                sections.emplace(file.GetCurrentSection().Int(),
                                 WithoutTrailingSlashes(translation));
        }
    }

    Translations translations;
    for (const auto& [number, translation] : sections)
        translations.push_back(translation);
    SetTable(translations, true);
}

void Path::SaveTranslations(OptionsFile& file)
{
    _CallEntry here;

    const Translations translations = GetAllTranslations();
    OptionsFile::PauseAutoWrite pause(file);
    IniFile::WriteLock hold(file);
    file.ClearAll();
    // Without an empty override, a lower layer would restore a deleted root at the next load.
    for (const auto& [section, keys] : file.LowerLayers()) {
        for (const auto& [platform, root] : keys)
            file.SetValue(section, platform, String());
    }
    for (size_t i = 0; i < translations.size(); i++) {
        for (const auto& [platform, root] : translations[i])
            file.SetValue(String().AppendUnsigned(i), String().AppendSigned(platform), root);
    }
}

Path Path::TranslateToLocal() const
{
    const Path plain = Dequote();
    Path local;
    {
        TranslationTable& table = GetTable();
        std::shared_lock hold(table.lock);
        const auto root = std::ranges::find_if(
            table.roots, [&](const ForeignRoot& each) { return IsUnderRoot(plain, each); });
        if (root == table.roots.end() || IsLocal(*root))
            return IsQuoted() ? plain.Enquote() : plain;
        Path rest = plain.Mid(root->foreign.Length());
        rest.TrimLeft(k_AnySlash);
        local = root->local / rest.MakeSlashesLocal();
    }
    LogDebug("Translated path to local: " + local);
    return IsQuoted() ? local.Enquote() : local;
}

Path Path::TranslateContents(const Path& source, const Path& target)
{
    _CallEntry here;

    vector<ForeignRoot> roots = ListForeignRoots(GetAllTranslations());
    // A root of "/" would match every slash in the file.
    std::erase_if(roots, [](const ForeignRoot& root) { return root.foreign.Length() == 1; });
    for (ForeignRoot& root : roots) {
        if (root.platform == 0)
            root.foreign = root.foreign.MakeSlashesLocal(); // scene files use forward slashes
    }
    if (std::ranges::all_of(roots, IsLocal)) {
        LogDebug("No translations available to translate file: " + source);
        return source;
    }

    // Only regular files: a device can be endless, and opening a FIFO blocks.
    const auto original = RegularFile::FindCurrent(source);
    if (!original) {
        LogDebug("File does not exist to translate: " + source);
        return source;
    }
    const auto translated = RegularFile::Find(target);
    if (translated && translated->IsUpToDate(*original)) {
        LogDebug("Translated file already exists: " + target);
        return target;
    }

    LogStatus("Path translating file: " + source + "  ==>  " + target);
    target.Branch(true, true).MakeDir();
    const String firstCharacters = FirstCharacters(roots);
    const bool isBinary = HasZeroByte(source);
    InFile in(source);
    ReplaceFile(target, [&](OutFile& out) {
        while (!in.EndOfFile()) {
            const String line =
                TranslateLine(roots, firstCharacters, isBinary ? in.UntilOneOf("\r\n") : in.Line());
            out.Write(line.c_str(), line.Length()); // unlike PutLine, keeps zero bytes
            if (!isBinary)
                out.PutEOL();
            else if (!in.EndOfFile())
                out.Put(in.Read());
        }
    });
    // The file server's clock can be behind. The source may have been saved again since it was read.
    File::SetModified(target, original->modified);
    return target;
}

Path Path::_GetLocalRoot(int index)
{
    const Translations translations = GetAllTranslations();
    if (index < 0 || index >= static_cast<int>(translations.size()))
        return Path();
    const auto local = translations[index].find(Platform::k_LocalPlatform);
    return local == translations[index].end() ? Path() : local->second;
}

int Path::_FindTranslation(const Path& path)
{
    const Path root = path.Dequote().Root();
    if (root.Empty())
        return -1;

    const Translations translations = GetAllTranslations();
    for (size_t i = 0; i < translations.size(); i++) {
        for (const auto& [platform, foreign] : translations[i]) {
            if (platform != Platform::k_LocalPlatform && foreign == root)
                return static_cast<int>(i);
        }
    }
    return -1;
}

}
