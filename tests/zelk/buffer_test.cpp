#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>
#include <zelk/bufferedfile.h>
#include <zelk/instream.h>
#include <zelk/lzf.h>

#include <fstream>

#include "support/application.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace zelk;

namespace {

std::string Content(const RAMBlock& block)
{
    return {block.Address(), block.Address() + block.Position()};
}

std::string Noise(int length)
{
    std::string text(length, 0);
    for (unsigned int i = 0; i < text.size(); ++i)
        text[i] = static_cast<char>(i * 2654435761u >> 24);
    return text;
}

TEST(RAMBlock, StaysWithinItsMemory)
{
    char memory[21] = "abcdefghijklmnopqrst";
    RAMBlock block(memory, 20);
    EXPECT_EQ(block.Seek(5, Stream::FromEnd), 15);
    EXPECT_EQ(block.Seek(2, Stream::FromCurrent), 17);
    EXPECT_EQ(block.Seek(-99, Stream::FromCurrent), 0);
    EXPECT_EQ(block.Seek(1LL << 32, Stream::FromBegin), 20);

    unsigned char bytes[10];
    block.Seek(4, Stream::FromEnd);
    EXPECT_EQ(block.Read(bytes, 10), 4);
    EXPECT_EQ(block.Read(bytes, 10), 0);
    block.Seek(2, Stream::FromEnd);
    EXPECT_EQ(block.Write(bytes, 10), 2);
    EXPECT_STREQ(memory, "abcdefghijklmnopqrqr");
}

TEST(RAMBlock, OwnsOnlyWhatItAllocated)
{
    char memory[4] = {};
    RAMBlock block(8);
    EXPECT_FALSE(block.IsUsable());
    block.BeginUsing();
    EXPECT_TRUE(block.IsUsable());
    block.Set(memory, sizeof memory);
    EXPECT_EQ(block.Address(), reinterpret_cast<unsigned char*>(memory));
    block.CeaseUsing(); // would free it
    EXPECT_FALSE(block.IsUsable());
    EXPECT_EQ(block.Size(), 0);
    block.Set(nullptr, 8);
    block.BeginUsing();
    EXPECT_TRUE(block.IsUsable());
}

TEST(DynamicBuffer, GrowsByTheConfiguredStep)
{
    struct Case {
        int initial;
        int step;
        int written;
        int size;
    };
    constexpr Case cases[] = {
        {0, 0, 8192, 8192},
        {0, 0, 8193, 16384},
        {0, 0, 28192, 32768},
        {0, 1000, 8193, 9192},
        {1, 0, 100, 100},
        {100'000, 0, 100'001, 165'536},
        {100'000, 0, 400'000, 427'680},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(Message() << c.initial << '+' << c.step << " for " << c.written);
        const std::string text = Noise(c.written);
        DynamicBuffer buffer(c.initial, c.step);
        EXPECT_THROW(buffer.Write(nullptr, 1), TransportException);
        buffer.BeginUsing();
        EXPECT_EQ(buffer.Write(reinterpret_cast<const unsigned char*>(text.data()), c.written),
                  c.written);
        EXPECT_EQ(buffer.Size(), c.size);
        EXPECT_TRUE(Content(buffer) == text);
    }
}

TEST(DynamicBuffer, ThrowsWhenTheSizeWouldOverflow)
{
    DynamicBuffer buffer;
    buffer.BeginUsing();
    buffer.Seek(0, Stream::FromEnd);
    EXPECT_THROW(buffer.Grow(INT_MAX), TransportException);
    EXPECT_EQ(buffer.Size(), 8192);
}

TEST(DynamicBuffer, CopiesBorrowedMemoryWhenItGrows)
{
    char memory[] = "abc";
    DynamicBuffer buffer;
    buffer.Set(memory, 3);
    buffer.Seek(0, Stream::FromEnd);
    buffer.Write(reinterpret_cast<const unsigned char*>("def"), 3);
    EXPECT_EQ(Content(buffer), "abcdef");
    EXPECT_STREQ(memory, "abc");
}

TEST(DynamicBufferStream, WritesIntoTheBuffersMemory)
{
    const std::string text = Noise(300'000);
    DynamicBuffer buffer;
    {
        DynamicBufferStream out(&buffer);
        out.Put('a');
        EXPECT_EQ(*buffer.Address(), 'a');
        out.Flush();
        EXPECT_EQ(buffer.Size(), 16384) << "there is more room now";
        out.Write(text.data(), static_cast<int>(text.size()));
        out.Close();
        EXPECT_TRUE(Content(buffer) == 'a' + text);
    }
    {
        DynamicBufferStream out(&buffer);
        out.Put('b');
    }
    EXPECT_EQ(buffer.Position(), 0) << "it wasn't closed";
}

TEST(BufferedFile, HoldsTheWholeFile)
{
    const std::string text = Noise(100'000);
    const std::string name = test::Folder() + "/data";
    std::ofstream(name) << text;

    const BufferedFile file{Path(name)};
    EXPECT_TRUE(file);
    EXPECT_EQ(file.GetName(), String(name));
    EXPECT_TRUE(Content(file) == text);

    const BufferedFile missing{Path(name + "-not")};
    EXPECT_FALSE(missing);
    EXPECT_EQ(missing.GetName(), "Not loaded");
}

TEST(LZF, ReadsNoFurtherThanItsInput)
{
    const size_t page = getpagesize();
    auto* const memory = static_cast<char*>(
        mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    char* const end = memory + page;
    mprotect(end, page, PROT_NONE);
    char packed[8];
    char unpacked = 0;
    end[-1] = 'x';
    const unsigned int size = LZF::Compress(end - 1, 1, packed, sizeof packed);
    EXPECT_EQ(LZF::Decompress(packed, size, &unpacked, 1), 1u);
    EXPECT_EQ(unpacked, 'x');
    munmap(memory, 2 * page);
}

TEST(LZF, RoundTripsData)
{
    const std::string text = std::string(1000, 'x') + Noise(500) + std::string(1000, 'y');
    std::string packed(text.size(), 0);
    const unsigned int size = LZF::Compress(text.data(), text.size(), packed.data(), packed.size());
    ASSERT_GT(size, 0u);
    ASSERT_LT(size, 1000u);

    std::string unpacked(text.size(), 0);
    EXPECT_EQ(LZF::Decompress(packed.data(), size, unpacked.data(), unpacked.size()), text.size());
    EXPECT_TRUE(unpacked == text);

    EXPECT_EQ(LZF::Decompress(packed.data(), size, unpacked.data(), unpacked.size() - 1), 0u);
    EXPECT_EQ(LZF::Decompress(packed.data(), 0, unpacked.data(), unpacked.size()), 0u);
    EXPECT_EQ(LZF::Compress(text.data(), text.size(), packed.data(), 20), 0u);
    EXPECT_EQ(LZF::Compress(text.data(), 0, packed.data(), packed.size()), 0u);
}

}
