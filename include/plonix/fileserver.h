#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class FileRequest; // see filerequest.h

/// Offers local files to the other programs of the farm, and fetches theirs. A request goes through
/// the master; the file comes directly from its owner, unencrypted.
///
/// Shares survive a restart. They are saved in "FileServer.ini" in the background, at most once a
/// second. Once the main loop has ended, nothing is shared, unshared or served.
///
/// Thread-safe.
class FileServer {
public:
    class SharedFiles;

    FileServer() = delete;

    /// Returns the same ID for as long as the path stays shared, or a null ID if the file does not
    /// exist. Throws an Exception before the application has started.
    static UID Share(const Path& path);
    /// Saves the shares now, for one that must survive a crash. A failure is logged and retried.
    static void SaveShares();
    static void Unshare(const UID& id);
    static void Unshare(const Path& path);
    /// Returns an empty path if the ID is not shared.
    static Path GetPath(const UID& id);

    /// Asks the client `owner` (null for the master) for a file. With `follow`, the owner keeps
    /// sending what is appended to the file until the request is stopped.
    ///
    /// Does not wait: FileReceivedEvt reports the result, possibly before this function returns.
    /// The request continues if the pointer is dropped, but its local file is then deleted as soon as
    /// the handlers of that event have returned. Throws if no port can be opened.
    static std::shared_ptr<FileRequest> Request(const UID& owner, const UID& shareID, bool follow);
    /// `path` is a path that the owner has shared, or a share ID in string form.
    static std::shared_ptr<FileRequest> Request(const UID& owner, const Path& path, bool follow);
};

/// Files that stay shared until the last copy of this object is destroyed. Thread-safe.
class FileServer::SharedFiles {
public:
    SharedFiles();
    SharedFiles(const SharedFiles&) = default; // also used for moves, so m_Shares is never null
    SharedFiles& operator=(const SharedFiles&) = default;

    /// See FileServer::Share.
    UID Share(const Path& path);

private:
    struct Shares;
    std::shared_ptr<Shares> m_Shares;
};

}
