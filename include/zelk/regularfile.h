#pragma once

#include <optional>

#include <zelk/path.h>
#include <zelk/time.h>

namespace zelk {

/// What one request to a file server tells about a regular file.
struct RegularFile {
    uint64 size = 0;
    Time modified;

    /// Follows symbolic links. Returns nothing if the path is missing or leads to something else.
    static std::optional<RegularFile> Find(const Path& path);
    /// Deletes a file or a symbolic link, but never a directory. Returns false on failure.
    static bool Delete(const Path& path);

    bool operator==(const RegularFile&) const = default;
};

}
