#pragma once

#include <zelk/buffer.h>
#include <zelk/instream.h>

#include <string>

namespace test {

/// Returns the bytes that `write(OutStream&)` produces in binary mode.
std::string Written(auto&& write)
{
    zelk::DynamicBuffer buffer;
    zelk::DynamicBufferStream out(&buffer);
    write(out);
    out.Close();
    return {reinterpret_cast<const char*>(buffer.Address()),
            static_cast<size_t>(buffer.Position())};
}

/// Reads a string's bytes in binary mode.
class BytesIn : public zelk::InStream {
public:
    explicit BytesIn(std::string bytes)
        : InStream(/*bufferSize=*/-1, /*binaryString=*/true),
          m_Bytes(std::move(bytes))
    {
        Attach(&m_Block);
    }
    ~BytesIn() override { Close(); }

private:
    std::string m_Bytes;
    zelk::RAMBlock m_Block{m_Bytes.data(), static_cast<int>(m_Bytes.size())};
};

/// Returns the binary form of the fields, one after the other.
template <class... Field>
std::string Fields(const Field&... fields)
{
    return Written([&](zelk::OutStream& out) { (out.Put(fields), ...); });
}

inline const unsigned char* Bytes(const char* text)
{
    return reinterpret_cast<const unsigned char*>(text);
}

}
