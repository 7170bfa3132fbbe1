#include <zelk/lzf.h>

#include <liblzf/lzf.h>

namespace zelk {

unsigned int LZF::Compress(const void* input, unsigned int length, void* output,
                           unsigned int capacity)
{
    if (length == 0 || capacity == 0)
        return 0;
    // liblzf reads two bytes even if the input has only one.
    const unsigned char single[2] = {*static_cast<const unsigned char*>(input)};
    return lzf_compress(length == 1 ? single : input, length, output, capacity);
}

unsigned int LZF::Decompress(const void* input, unsigned int length, void* output,
                             unsigned int capacity)
{
    return length > 0 && capacity > 0 ? lzf_decompress(input, length, output, capacity) : 0;
}

}
