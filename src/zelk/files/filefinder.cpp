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
    // After a mismatch the last '*' takes one more character.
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

/// Of a link, what it points to; of one that leads nowhere, the link itself.
struct statx ReadFacts(const Path& path)
{
    const String name = path.SystemName();
    struct statx facts {};
    for (int flags : {0, AT_SYMLINK_NOFOLLOW}) {
        if (statx(AT_FDCWD, name.c_str(), flags, STATX_BASIC_STATS | STATX_BTIME, &facts) == 0)
            break;
    }
    return facts;
}

Time FromFileTime(const statx_timestamp& time)
{
    return Time().FromTimeT(time.tv_sec);
}

}

struct FileFinder::Search {
    /// Null when the pattern names one entry.
    std::unique_ptr<DIR, int (*)(DIR*)> entries{nullptr, closedir};
    Path folder; // with its separator; empty for the current one
    String pattern;
    String entry;
    /// Asked for when they are wanted first: over a network that takes its time.
    std::optional<struct statx> facts;

    Path Name() const { return folder + entry; }
    /// False for a name that stands for something else in a path: a backslash separates there.
    bool IsNameable() const { return Name().SystemName().EndsWith(entry); }
    const struct statx& Facts()
    {
        if (!facts)
            facts = ReadFacts(Name());
        return *facts;
    }
};

FileFinder::FileFinder() = default;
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
        if (search->Facts().stx_mask == 0)
            return false;
        m_Search = std::move(search);
        return true;
    }

    search->folder = path.Branch(true, true);
    search->pattern = name == "*.*" ? String("*") : name;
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
        if (!MatchesPattern(entry->d_name, m_Search->pattern))
            continue;
        m_Search->entry = entry->d_name;
        m_Search->facts.reset();
        if (m_Search->IsNameable())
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
    return m_Search && S_ISDIR(m_Search->Facts().stx_mode)
        && (includeDots || !File::IsDotOrDotDot(m_Search->entry));
}

uint64 FileFinder::Size() const
{
    return m_Search ? m_Search->Facts().stx_size : 0;
}

Time FileFinder::Created() const
{
    if (!m_Search)
        return Time();
    const struct statx& facts = m_Search->Facts();
    // Not every file system remembers it.
    return FromFileTime(facts.stx_mask & STATX_BTIME ? facts.stx_btime : facts.stx_mtime);
}

Time FileFinder::Accessed() const
{
    return m_Search ? FromFileTime(m_Search->Facts().stx_atime) : Time();
}

Time FileFinder::Modified() const
{
    return m_Search ? FromFileTime(m_Search->Facts().stx_mtime) : Time();
}

}
