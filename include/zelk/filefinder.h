#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/time.h>

namespace zelk {

/// Lists the entries of a folder that match a name with '*' and '?', "." and ".." among them, in no
/// order. A folder's own path finds the folder itself.
class FileFinder {
public:
    FileFinder();
    ~FileFinder();

    /// True when there is a first entry.
    [[nodiscard]] bool Find(const Path& pattern);
    bool Next();
    void Close();

    /// The entry with the pattern's folder.
    Path Name() const;
    bool IsDirectory(bool includeDots = false) const;
    uint64 Size() const;
    // UTC, in whole seconds
    Time Created() const;
    Time Accessed() const;
    Time Modified() const;

private:
    struct Search;
    std::unique_ptr<Search> m_Search;
};

}
