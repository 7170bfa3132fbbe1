#pragma once

#include <string>
#include <string_view>

#include <zelk/buffer.h>
#include <zelk/instream.h>

// The binary form of values, in memory.
namespace plonix {

using namespace zelk;

/// Returns what `write(OutStream&)` produces.
std::string PackBytes(auto&& write)
{
    constexpr int k_InitialSize = 256;

    DynamicBuffer buffer(k_InitialSize);
    DynamicBufferStream out(&buffer);
    write(out);
    out.Close();
    return {reinterpret_cast<const char*>(buffer.Address()),
            static_cast<size_t>(buffer.Position())};
}

/// Returns a file's contents. Throws if it cannot be read.
std::string ReadBytes(const Path& file);
/// Replaces a file atomically; see ReplaceFile.
void ReplaceBytes(const Path& file, std::string_view bytes, int permissions = 0);

/// Reads values from bytes that must outlive the stream. Not thread-safe.
class BytesReader : public InStream {
public:
    explicit BytesReader(std::string_view bytes);
    ~BytesReader() override { Close(); }

private:
    RAMBlock m_Block;
};

}
