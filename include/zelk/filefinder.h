#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/time.h>

namespace zelk {

/// Lists the directory entries that match a pattern with '*' and '?' wildcards, in no particular
/// order and including "." and "..". A path without wildcards finds that file or directory itself.
///
/// Not thread-safe.
class FileFinder {
public:
    /// How a name with wildcards is compared. The rest of a path is always case-sensitive.
    enum class Case { Exact, Ignore };

    explicit FileFinder(Case comparison = Case::Exact);
    ~FileFinder();

    /// Moves to the first match. Returns false if there is none.
    [[nodiscard]] bool Find(const Path& pattern);
    bool Next();
    void Close();

    /// Returns the entry's name, prefixed with the directory part of the pattern.
    Path Name() const;
    bool IsDirectory(bool includeDots = false) const;
    uint64 Size() const;
    // UTC, in whole seconds
    Time Created() const;
    Time Accessed() const;
    Time Modified() const;

private:
    struct Search;

    Case m_Case;
    std::unique_ptr<Search> m_Search;
};

}
