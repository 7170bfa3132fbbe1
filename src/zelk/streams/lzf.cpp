#include <zelk/lzf.h>

#include <liblzf/lzf.h>

namespace zelk {

unsigned int LZF::Compress(const void* input, unsigned int length, void* output,
                           unsigned int capacity)
{
    return length > 0 && capacity > 0 ? lzf_compress(input, length, output, capacity) : 0;
}

unsigned int LZF::Decompress(const void* input, unsigned int length, void* output,
                             unsigned int capacity)
{
    return length > 0 && capacity > 0 ? lzf_decompress(input, length, output, capacity) : 0;
}

}
