#include <algorithm>
#include <optional>
#include <tuple>

#include <plonix/clock.h>
#include <plonix/processjob.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/filefinder.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

namespace {

constexpr const char* k_GlobCharacters = "*?";
constexpr const char* k_VersionCharacters = ".0123456789";
constexpr std::chrono::hours k_ExecutableCacheLifetime(1);

/// The version in the name of an installation directory.
struct InstalledVersion {
    InstalledVersion() = default;
    explicit InstalledVersion(String text)
        : number(0),
          hasLetters(text.Trim().ContainsOneNotOf(k_VersionCharacters))
    {
        if (const int start = text.FindOneOf(k_VersionCharacters); start >= 0)
            number = text.Mid(start).Float32();
    }

    bool Beats(const InstalledVersion& other) const
    {
        return number > other.number || (hasLetters && !other.hasLetters);
    }

    String ToString() const { return SFormat("(%.4f %c)", number, hasLetters ? 'A' : '1'); }

    float number = -1;
    bool hasLetters = false;
};

/// Sorted, so that every machine resolves a tie in the same way.
vector<Path> SortedMatches(const Path& pattern)
{
    vector<Path> matches;
    FileFinder finder(FileFinder::Case::Ignore);
    for (bool more = finder.Find(pattern); more; more = finder.Next()) {
        if (!File::IsDotOrDotDot(finder.Name().Leaf()))
            matches.push_back(finder.Name());
    }
    std::ranges::sort(matches);
    return matches;
}

/// Keeps the best program found under the roots that it is given.
class ExecutableSearch {
public:
    ExecutableSearch(const vector<String>& bases, const Path& program)
        : m_Bases(bases),
          m_Programs(SplitAndTrim(program, ","))
    {
    }

    void SearchRoot(const Path& root)
    {
        if (root.ContainsOneOf(k_GlobCharacters))
            return LogError("Glob characters are not allowed in the path search roots: " + root);
        for (const String& base : m_Bases)
            SearchBase(root, base.ContainsOneOf(k_GlobCharacters) ? base : base + '*');
    }

    const Path& Best() const { return m_Best; }

private:
    /// Only the component of `base` with the first wildcard carries the version.
    void SearchBase(const Path& root, const String& base)
    {
        const int wildcard = base.FindOneOf(k_GlobCharacters);
        const int slash = base.FindOneOf(k_AnySlash, wildcard);
        const Path pattern = root / (slash < 0 ? base : base.Left(slash));

        LogInfo(".../... Checking: " + pattern);
        for (const Path& match : SortedMatches(pattern)) {
            LogInfo(".../... Found: " + match);
            const InstalledVersion version(match.Mid(root.Length() + wildcard));
            const Path directory = slash < 0 ? match : match / base.Mid(slash + 1);
            for (const Path program : m_Programs)
                TestCandidate(directory / program.Dequote(), version);
        }
    }

    void TestCandidate(const Path& candidate, const InstalledVersion& version)
    {
        LogInfo(".../... Looking For: " + candidate);
        for (const Path& match : SortedMatches(candidate)) {
            if (File::IsDirectory(match) || !version.Beats(m_BestVersion))
                continue;
            LogInfo(".../... Better than " + m_BestVersion.ToString() + ": " + m_Best);
            m_Best = match.MakeSlashesLocal();
            m_BestVersion = version;
            LogInfo(".../... New Best " + version.ToString() + ": " + m_Best);
        }
    }

    const vector<String>& m_Bases;
    const vector<String> m_Programs;
    Path m_Best;
    InstalledVersion m_BestVersion;
};

struct CachedExecutable {
    Path path;
    TimePoint expiry;
};

/// The roots, the bases and the program.
using ExecutableQuery = std::tuple<vector<String>, vector<String>, Path>;

Guarded<map<ExecutableQuery, CachedExecutable>>& ExecutableCache()
{
    static auto& cache = *new Guarded<map<ExecutableQuery, CachedExecutable>>;
    return cache;
}

}

Path ProcessJob::FindLatestExecutable(const vector<String>& roots, const vector<String>& bases,
                                      const Path& program)
{
    _CallEntry here;

    const ExecutableQuery query(roots, bases, program);
    const CachedExecutable cached = ExecutableCache().With([&](auto& all) { return all[query]; });
    if (!cached.path.Empty() && cached.expiry >= SteadyClock::now()) {
        LogInfo("Cached latest executable '" + program + "' until " + FormatTimePoint(cached.expiry)
                + ": " + cached.path);
        return cached.path;
    }

    LogInfo("Looking for latest executable for: " + program);
    ExecutableSearch search(bases, program);
    for (const Path root : roots)
        search.SearchRoot(root.Dequote());

    const CachedExecutable found{search.Best(), SteadyClock::now() + k_ExecutableCacheLifetime};
    LogStatus("Saving latest executable for '" + program + "' (expires "
              + FormatTimePoint(found.expiry) + "): " + found.path);
    ExecutableCache().Lock()->insert_or_assign(query, found);
    return found.path;
}

}
