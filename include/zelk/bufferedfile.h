#pragma once

#include <zelk/buffer.h>
#include <zelk/path.h>

namespace zelk {

/// A whole file in memory, read when it is made.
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
