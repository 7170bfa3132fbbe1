#pragma once

namespace zelk {

/// Fast compression of memory blocks. Thread-safe.
///
/// Both functions return the number of bytes written, or 0 if the output does not fit or the input
/// is empty or corrupt.
class LZF {
public:
    [[nodiscard]] static unsigned int Compress(const void* input, unsigned int length, void* output,
                                               unsigned int capacity);
    [[nodiscard]] static unsigned int Decompress(const void* input, unsigned int length,
                                                 void* output, unsigned int capacity);
};

}
