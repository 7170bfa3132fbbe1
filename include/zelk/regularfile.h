#pragma once

#include <optional>

#include <zelk/path.h>
#include <zelk/time.h>

namespace zelk {

/// The size and the modification time of a regular file.
struct RegularFile {
    uint64 size = 0;
    Time modified;

    /// Follows symbolic links. Returns nothing if the path is missing or leads to something else.
    static std::optional<RegularFile> Find(const Path& path);
    /// Like Find, but always asks the file server. An NFS client remembers for up to a minute how large
    /// a file was, although another machine writes to it. Find distrusts only empty files.
    static std::optional<RegularFile> FindCurrent(const Path& path);
    /// Waits until all that any program has written to the file is stored. A full file server can refuse
    /// data as late as when the file is closed, which many programs ignore.
    ///
    /// Returns ENOSPC, EDQUOT or EIO if some of it was lost since somebody has last asked, and otherwise 0.
    /// Only the machine that has written the file knows that.
    [[nodiscard]] static int FindLostData(const Path& path);
    /// Deletes a file or a symbolic link, but never a directory. Returns false on failure.
    static bool Delete(const Path& path);

    /// Returns whether the file is not older than `source`. Some file systems store only the seconds of a
    /// copy's time, so without a fraction, the same second is enough.
    bool IsUpToDate(const RegularFile& source) const;

    bool operator==(const RegularFile&) const = default;
};

}
