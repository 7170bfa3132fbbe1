#pragma once

#include <zelk/file.h>

namespace zelk {

/// A file that is read while it grows. If another file gets its name, as when a log is rotated, reading
/// continues there.
class FollowedFile : public File {
public:
    using File::File;

    /// Returns 0 if there is nothing new.
    int Read(unsigned char* buffer, int count) override;
};

}
