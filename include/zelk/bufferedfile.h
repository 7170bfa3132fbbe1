#pragma once

#include <zelk/buffer.h>
#include <zelk/path.h>

namespace zelk {

/// The contents of a file, which the constructor reads into memory. Converts to false if that
/// failed.
///
/// Not thread-safe.
class BufferedFile : public DynamicBuffer {
public:
    explicit BufferedFile(const Path& file);

    explicit operator bool() const { return m_Loaded; }
    String GetName() const override;

private:
    Path m_File;
    bool m_Loaded;
};

}
