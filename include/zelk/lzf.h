#pragma once

namespace zelk {

/// Fast compression of blocks of memory.
///
/// Both return the number of bytes written: 0 when the result doesn't fit or the input is empty or
/// not what it should be.
class LZF {
public:
    [[nodiscard]] static unsigned int Compress(const void* input, unsigned int length, void* output,
                                               unsigned int capacity);
    [[nodiscard]] static unsigned int Decompress(const void* input, unsigned int length,
                                                 void* output, unsigned int capacity);
};

}
