#include <zelk/path.h>

#include <sys/stat.h>

#include <cerrno>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/platform.h>
#include <zelk/tokenizer.h>

#include "system/useraccount.h"

namespace zelk {
namespace {

/// Characters other than separators that are invalid in a name on at least one platform.
constexpr std::string_view k_UnsafeCharacters = ":*?\"<>|";

bool HasQuotes(std::string_view text)
{
    return text.starts_with('"') && text.ends_with('"');
}

/// Returns the path without its enclosing quotes.
std::string_view PlainText(std::string_view path)
{
    if (!HasQuotes(path))
        return path;
    return path.size() < 2 ? std::string_view() : path.substr(1, path.size() - 2);
}

/// Quotes `result` if it needs quotes and the original `path` was quoted.
Path QuotedAs(const Path& path, Path result)
{
    if (!path.IsQuoted())
        return result;
    return result.Enquote();
}

Path::RootType FindRootType(std::string_view text)
{
    if (text.starts_with("\\\\"))
        return Path::UNCRoot;
    if (text.size() >= 3 && text[1] == ':')
        return Path::DriveRoot;
    if (text.starts_with('/') || text.starts_with('~'))
        return Path::UnixRoot;
    return Path::NoRoot;
}

/// The length of a path's root, without and with the following separator.
struct RootEnd {
    size_t name;
    size_t slash;
};

RootEnd FindRootEnd(std::string_view text)
{
    switch (FindRootType(text)) {
    case Path::DriveRoot: return {2, 3};
    case Path::UNCRoot: {
        const size_t share = text.find_first_of(k_AnySlash, 2);
        const size_t end =
            share == text.npos ? text.npos : text.find_first_of(k_AnySlash, share + 1);
        return end == text.npos ? RootEnd{text.size(), text.size()} : RootEnd{end, end + 1};
    }
    case Path::UnixRoot: {
        const size_t end = text.find_first_of(k_AnySlash);
        // Without a separator, "~name" is an ordinary file name.
        return end == text.npos ? RootEnd{text.size(), 0}
                                : RootEnd{std::max<size_t>(end, 1), end + 1};
    }
    default: return {0, 0};
    }
}

/// Returns the offset of the last component, which includes a trailing separator.
size_t FindLeaf(std::string_view text)
{
    size_t slash = text.find_last_of(k_AnySlash);
    if (slash != text.npos && slash > 0 && slash == text.size() - 1)
        slash = text.find_last_of(k_AnySlash, slash - 1);
    return slash == text.npos ? 0 : slash + 1;
}

/// Returns the offset of the extension's dot, or the length of the path if there is no extension.
size_t FindExtension(std::string_view text)
{
    const size_t leaf = FindLeaf(text);
    const size_t dot = text.find_last_of('.');
    return dot == text.npos || dot <= leaf ? text.size() : dot;
}

String FindHomeFolder()
{
    String home = Platform::GetEnv("HOME");
    if (home.Empty())
        home = FindUserAccount().homeFolder;
    return home.Empty() ? "/" : home;
}

/// Returns false if another thread or process created the directory first.
bool CreateFolder(const Path& folder, int mode)
{
    if (mkdir(folder.SystemName().c_str(), mode != 0 ? mode : 0777) == 0) {
        // Restores the bits that the umask removed. On a Samba mount, even a new directory can belong
        // to another user, who alone may change its mode.
        if (mode != 0 && chmod(folder.SystemName().c_str(), mode) != 0 && errno != EPERM)
            Platform::Permissions(folder, mode); // throws if it fails again
        return true;
    }
    if (errno != EEXIST)
        FileException::Throw(folder, "Path", "MakeDir", Err::NotCreated,
                             "Failed to generate: " + folder, LogLevel::Error, k_LastOSError);
    return false;
}

}

Path& Path::operator/=(const String& part)
{
    if (part.Empty())
        return *this;

    String joined = PlainText(*this);
    std::string_view added = PlainText(part);
    if (!joined.Empty()) {
        if (!IsSlash(joined.end()[-1]))
            joined += '/';
        added.remove_prefix(std::min(added.find_first_not_of(k_AnySlash), added.size()));
    }
    joined += added;
    return *this = QuotedAs(*this, std::move(joined));
}

bool Path::IsQuoted() const
{
    return HasQuotes(*this);
}

Path Path::Dequote() const
{
    return String(PlainText(*this));
}

Path Path::Enquote() const
{
    if (IsQuoted() || !ContainsOneOf(" $"))
        return *this;
    return '"' + *this + '"';
}

Path::RootType Path::IsAbsolute() const
{
    return FindRootType(PlainText(*this));
}

Path Path::Root(bool withSlash) const
{
    const std::string_view text = PlainText(*this);
    const RootEnd end = FindRootEnd(text);
    return QuotedAs(*this, String(text.substr(0, withSlash ? end.slash : end.name)));
}

Path Path::CutRoot() const
{
    const std::string_view text = PlainText(*this);
    return QuotedAs(*this, String(text.substr(FindRootEnd(text).slash)));
}

Path Path::Branch(bool withRoot, bool withSlash) const
{
    const std::string_view text = PlainText(*this);
    const size_t leaf = FindLeaf(text);
    const size_t begin = withRoot ? 0 : FindRootEnd(text).slash;
    const size_t end = leaf == 0 || withSlash ? leaf : leaf - 1;
    return QuotedAs(*this, begin < end ? String(text.substr(begin, end - begin)) : String());
}

Path Path::Leaf(bool withExtension) const
{
    const std::string_view text = PlainText(*this);
    const size_t leaf = FindLeaf(text);
    const size_t end = withExtension ? text.size() : FindExtension(text);
    return QuotedAs(*this, String(text.substr(leaf, end - leaf)));
}

String Path::Extension(bool withDot) const
{
    const std::string_view extension = PlainText(*this).substr(FindExtension(PlainText(*this)));
    return withDot || extension.empty() ? extension : extension.substr(1);
}

Path Path::CutExtension() const
{
    const std::string_view text = PlainText(*this);
    return QuotedAs(*this, String(text.substr(0, FindExtension(text))));
}

Path Path::SwapExtension(const String& extension) const
{
    return QuotedAs(*this, Dequote().CutExtension() + extension);
}

int Path::Nodes(vector<Path>& out, bool withRoot, bool withLeaf) const
{
    const size_t before = out.size();
    const Path plain = Dequote();
    if (withRoot && !plain.Root(true).Empty())
        out.push_back(plain.Root(false));

    const Path rest = withLeaf ? plain.CutRoot() : plain.Branch(false, false);
    StringTokenizer nodes(rest, StringTokenizer::AnyOf{k_AnySlash}, false, 0, 0);
    while (nodes.HasMore())
        out.push_back(nodes.GetNext());
    return static_cast<int>(out.size() - before);
}

int Path::Nodes(bool withRoot, bool withLeaf) const
{
    vector<Path> nodes;
    return Nodes(nodes, withRoot, withLeaf);
}

bool Path::DenotesFolder() const
{
    const std::string_view text = PlainText(*this);
    return !text.empty() && IsSlash(text.back());
}

Path Path::MakeSlashesLocal() const
{
    Path local = *this;
    local.ReplaceAny("\\", "/");
    return local;
}

Path Path::ExpandSpecial() const
{
    const std::string_view text = PlainText(*this);
    if (!text.starts_with('~') || (text.size() > 1 && !IsSlash(text[1])))
        return *this;
    return QuotedAs(*this, FindHomeFolder() + text.substr(1));
}

Path Path::MakeAbsolute() const
{
    Path path = ExpandSpecial().Dequote();
    if (path.IsAbsolute() == NoRoot || path.StartsWith("~")) {
        const Path current = Platform::GetCurrentDir();
        if (current.Empty())
            return path; // the current directory was deleted
        path = current / path;
    }

    vector<Path> nodes;
    path.Nodes(nodes);
    size_t kept = 1; // ".." never removes the root
    for (size_t i = 1; i < nodes.size(); i++) {
        if (nodes[i] == "..")
            kept -= kept > 1;
        else if (nodes[i] != "." && !nodes[i].Empty())
            std::swap(nodes[kept++], nodes[i]);
    }

    Path result;
    for (size_t i = 0; i < kept; i++)
        result /= nodes[i];
    if (path.DenotesFolder() && !result.DenotesFolder())
        result += '/';
    return result;
}

String Path::SystemName() const
{
    const RootType root = IsAbsolute();
    if (root == UNCRoot || root == DriveRoot || Find('\0') >= 0)
        return Null;
    return ExpandSpecial().Dequote().MakeSlashesLocal();
}

bool Path::IsSafe(bool allowSeparators) const
{
    const Path rest = Dequote().CutRoot();
    return !rest.ContainsOneOf(k_UnsafeCharacters)
        && (allowSeparators || !rest.ContainsOneOf(k_AnySlash));
}

bool Path::IsLocalSafe(bool allowSeparators) const
{
    if (allowSeparators)
        return IsSafe(true);
    const Path text = Dequote();
    return !text.ContainsOneOf(k_UnsafeCharacters) && !text.Contains("/");
}

Path Path::MakeSafe(bool keepRoot, const char* replacement) const
{
    const std::string_view with = replacement ? replacement : "";
    const Path text = Dequote();
    Path result = keepRoot ? text.Root() : Path();
    Path rest = keepRoot ? text.CutRoot() : text;
    rest.ReplaceAny(k_UnsafeCharacters, with);
    result /= rest;
    if (!keepRoot)
        result.ReplaceAny(k_AnySlash, with);
    return QuotedAs(*this, result);
}

int Path::MakeDir(int mode) const
{
    _CallEntry here;

    if (Empty() || File::Exists(*this))
        return 0;

    // A leading backslash becomes '/' in system calls, so such a path must be treated as absolute.
    const Path path = (IsAbsolute() == NoRoot ? MakeSlashesLocal() : *this).MakeAbsolute();
    vector<Path> nodes;
    path.Nodes(nodes, false);
    int created = 0;
    Path folder = path.Root(true);
    for (const Path& node : nodes) {
        folder /= node;
        if (!File::Exists(folder))
            created += CreateFolder(folder, mode);
    }
    return created;
}

int Path::MakeDir(int mode)
{
    if (!Dequote().Empty() && !DenotesFolder())
        *this = QuotedAs(*this, Dequote() + '/');
    return std::as_const(*this).MakeDir(mode);
}

}
