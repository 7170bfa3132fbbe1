#include <gtest/gtest.h>
#include <zelk/buffer.h>
#include <zelk/instream.h>
#include <zelk/ipaddress.h>
#include <zelk/lzf.h>
#include <zelk/path.h>
#include <zelk/uid.h>

#include <memory>

#include "support/mutate.h"

using namespace zelk;

namespace {

/// A record with every kind of value, in blocks of two versions.
std::string SampleRecord()
{
    const std::string bytes(300, 'm');
    DynamicBuffer memory;
    memory.BeginUsing();
    memory.Write(reinterpret_cast<const unsigned char*>(bytes.data()), 300);

    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    {
        OutStream::Marker outer(out, 2, 1);
        out.Put(true);
        out.Put(12345);
        out.Put(1.5);
        {
            OutStream::Marker inner(out, 1);
            out.Put("a text");
            out.Put(Path("/mnt/projects/a.ma"));
        }
        out.Put(UID("00112233-4455-6677-8899-aabbccddeeff"));
        out.Put(Time(1000));
    }
    out.Put(IPPeer("alpha", 5000));
    out.Put(memory);
    out.Put("end");
    out.Put(Path("/mnt/projects/b.ma"));
    out.Close();
    return {buffer.Address(), buffer.Address() + buffer.Position()};
}

void ReadSample(InStream& in)
{
    bool flag = false;
    int number = 0;
    double fraction = 0;
    String text;
    Path path;
    UID id;
    Time time;
    IPPeer peer;
    RAMBlock memory;
    {
        InStream::Block outer(in);
        outer.Get(flag);
        outer.Get(number);
        outer.Get(fraction);
        {
            InStream::Block inner(in);
            inner.Get(text);
        }
        outer.Get(id);
        outer.Get(time);
    }
    in.Get(peer);
    in.Get(memory);
    in.Get(text);
    in.Get(path);
}

/// Copies the record to the end of an allocation, so that a sanitizer detects overreads.
template <class Read>
void ReadFrom(const std::string& record, int bufferSize, bool binary, Read read)
{
    const auto copy = std::make_unique<char[]>(record.size());
    record.copy(copy.get(), record.size());
    RAMBlock block(copy.get(), static_cast<int>(record.size()));
    InStream in(bufferSize, binary);
    in.Attach(&block);
    read(in);
}

TEST(Damaged, BinaryRecordsAreReadSafely)
{
    const std::string record = SampleRecord();
    for (int bufferSize : {5, -1}) {
        for (bool binary : {false, true}) {
            test::Mutate(record, [&](const std::string& damaged) {
                ReadFrom(damaged, bufferSize, binary, ReadSample);
            });
        }
    }
}

TEST(Damaged, TextIsReadSafely)
{
    test::Mutate("one\r\ntwo\n\rthree=3\r\n\r\n[four]\n", [](const std::string& damaged) {
        ReadFrom(damaged, 4, false, [&](InStream& in) {
            size_t length = 0;
            while (!in.EndOfFile())
                length += in.Line().Length();
            EXPECT_LE(length, damaged.size());
            while (in.BackLine() < 0) {}
            EXPECT_EQ(in.Position(), 0);
        });
    });
}

TEST(Damaged, CompressedDataIsReadSafely)
{
    std::string text;
    for (int i = 0; i < 200; ++i)
        text += "job " + std::to_string(i % 7);
    std::string packed(text.size(), 0);
    packed.resize(LZF::Compress(text.data(), text.size(), packed.data(), packed.size()));

    test::Mutate(packed, [&](const std::string& damaged) {
        const auto input = std::make_unique<char[]>(damaged.size());
        damaged.copy(input.get(), damaged.size());
        const auto output = std::make_unique<char[]>(text.size());
        EXPECT_LE(LZF::Decompress(input.get(), damaged.size(), output.get(), text.size()),
                  text.size());
    });
}

/// These records declare more data than they contain.
TEST(Damaged, UntrustedLengthsCauseNoLargeAllocation)
{
    using namespace std::string_literals;
    const test::MemoryLimit limit(16 << 20);

    for (const std::string& count :
         {"\xFF\xFF\xFF\x7F\0\0\0\0"s, "\0\0\0\x80\0\0\0\0"s, "\5\0\0\0\1\0\0\0"s,
          "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"s, "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x7F"s}) {
        SCOPED_TRACE(testing::PrintToString(count));
        for (bool binary : {false, true}) {
            ReadFrom(count + "12345", -1, binary, [](InStream& in) {
                RAMBlock block;
                EXPECT_THROW(in.Get(block), StreamException);
            });
        }
    }
    ReadFrom("\0\0\x10\0some text"s, -1, true, [](InStream& in) {
        String text;
        EXPECT_THROW(in.Get(text), InStream::EndOfStream);
    });
}

}
