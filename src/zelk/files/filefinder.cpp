#include <zelk/filefinder.h>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <optional>

#include <zelk/calltrace.h>
#include <zelk/file.h>

namespace zelk {
namespace {

constexpr const char* k_Wildcards = "*?";

bool MatchesPattern(std::string_view name, std::string_view pattern)
{
    // On a mismatch, backtrack so that the last '*' matches one more character.
    size_t at = 0, in = 0, star = pattern.npos, starAt = 0;
    while (at < name.size()) {
        if (in < pattern.size() && pattern[in] == '*') {
            star = in++;
            starAt = at;
        } else if (in < pattern.size() && (pattern[in] == '?' || pattern[in] == name[at])) {
            ++in;
            ++at;
        } else if (star != pattern.npos) {
            in = star + 1;
            at = ++starAt;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', in) == pattern.npos;
}

/// Follows a symbolic link unless it is dangling.
struct statx ReadStatus(const Path& path)
{
    const String name = path.SystemName();
    struct statx status{};
    for (int flags : {0, AT_SYMLINK_NOFOLLOW}) {
        if (statx(AT_FDCWD, name.c_str(), flags, STATX_BASIC_STATS | STATX_BTIME, &status) == 0)
            break;
    }
    return status;
}

Time FromFileTime(const statx_timestamp& time)
{
    return Time().FromTimeT(time.tv_sec);
}

}

struct FileFinder::Search {
    /// Null if the pattern has no wildcards.
    std::unique_ptr<DIR, int (*)(DIR*)> entries{nullptr, closedir};
    Path folder; // with a trailing separator; empty for the current directory
    String pattern;
    String entry;
    bool isRegularFile = false; // false also if the directory does not say
    /// Read on first use, because statx is slow on network file systems.
    std::optional<struct statx> status;

    Path Name() const { return folder + entry; }
    /// Returns false for a name that Path cannot represent, such as one with a backslash.
    bool IsRepresentable() const { return Name().SystemName().EndsWith(entry); }
    const struct statx& Status()
    {
        if (!status)
            status = ReadStatus(Name());
        return *status;
    }
};

FileFinder::FileFinder(Case comparison) : m_Case(comparison) {}
FileFinder::~FileFinder() = default;

bool FileFinder::Find(const Path& pattern)
{
    _CallEntry here;

    Close();
    Path path = pattern.Dequote();
    if (path.Length() > 1)
        path.TrimRight(k_AnySlash);

    auto search = std::make_unique<Search>();
    const String name = path.Leaf();
    if (!name.ContainsOneOf(k_Wildcards)) {
        search->entry = path;
        if (search->Status().stx_mask == 0)
            return false;
        m_Search = std::move(search);
        return true;
    }

    search->folder = path.Branch(true, true);
    search->pattern = name == "*.*" ? String("*") : name;
    if (m_Case == Case::Ignore)
        search->pattern.MakeLower();
    const String folder = search->folder.Empty() ? String(".") : search->folder.SystemName();
    search->entries.reset(opendir(folder.c_str()));
    if (!search->entries)
        return false;
    m_Search = std::move(search);
    return Next();
}

bool FileFinder::Next()
{
    while (m_Search && m_Search->entries) {
        const dirent* entry = readdir(m_Search->entries.get());
        if (!entry)
            break;
        const String name = entry->d_name;
        if (!MatchesPattern(m_Case == Case::Ignore ? name.to_lower() : name, m_Search->pattern))
            continue;
        m_Search->entry = name;
        m_Search->isRegularFile = entry->d_type == DT_REG;
        m_Search->status.reset();
        if (m_Search->IsRepresentable())
            return true;
    }
    Close();
    return false;
}

void FileFinder::Close()
{
    m_Search.reset();
}

Path FileFinder::Name() const
{
    return m_Search ? m_Search->Name() : Path();
}

bool FileFinder::IsDirectory(bool includeDots) const
{
    return m_Search && !m_Search->isRegularFile && S_ISDIR(m_Search->Status().stx_mode)
        && (includeDots || !File::IsDotOrDotDot(m_Search->entry));
}

uint64 FileFinder::Size() const
{
    return m_Search ? m_Search->Status().stx_size : 0;
}

Time FileFinder::Created() const
{
    if (!m_Search)
        return Time();
    const struct statx& status = m_Search->Status();
    // Not every file system records the creation time.
    return FromFileTime(status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime);
}

Time FileFinder::Accessed() const
{
    return m_Search ? FromFileTime(m_Search->Status().stx_atime) : Time();
}

Time FileFinder::Modified() const
{
    return m_Search ? FromFileTime(m_Search->Status().stx_mtime) : Time();
}

}
