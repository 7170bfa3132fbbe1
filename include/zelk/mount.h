#pragma once

#include <zelk/path.h>

namespace zelk {

/// The account with which a network share is mounted.
struct ShareCredentials {
    String user; // empty for the current user
    String password;
};

/// Returns true if a file system is mounted at the directory and answers.
[[nodiscard]] bool IsMountPoint(const Path& directory);

struct MountedShare {
    String share; ///< "//server/share"
    Path directory;
};

/// Returns the SMB shares that are mounted now.
vector<MountedShare> GetMountedShares();

/// Mounts an SMB share, such as "//server/share", by running `mount -t cifs`. Creates the directory
/// if necessary, and first detaches a mount there that no longer answers. The credentials are passed
/// in the environment, never as arguments.
///
/// Blocks for up to a minute. Throws an Exception whose message gives the reason.
void MountShare(const String& share, const Path& directory, const ShareCredentials& credentials);

}
