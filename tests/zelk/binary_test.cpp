#include <gmock/gmock.h>
#include <unistd.h>
#include <zelk/buffer.h>
#include <zelk/filestream.h>
#include <zelk/instream.h>
#include <zelk/ipaddress.h>
#include <zelk/path.h>
#include <zelk/uid.h>

#include <functional>
#include <limits>

#include "support/fails.h"
#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

constexpr UID k_SomeID("00112233-4455-6677-8899-aabbccddeeff");

/// Returns the bytes that `write` produces, and stores its result in `count`.
template <class Write>
std::string Record(Write write)
{
    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    write(out);
    out.Close();
    return {buffer.Address(), buffer.Address() + buffer.Position()};
}

/// Reads a record, optionally through a small buffer.
class Reader {
public:
    explicit Reader(const std::string& record, bool binary = true, int bufferSize = 3)
        : m_Record(record),
          m_Block(m_Record.data(), static_cast<int>(m_Record.size())),
          m_In(bufferSize, binary)
    {
        m_Block.Seek(0, Stream::FromBegin);
        m_In.Attach(&m_Block);
    }
    InStream* operator->() { return &m_In; }
    InStream& operator*() { return m_In; }

private:
    std::string m_Record;
    RAMBlock m_Block;
    InStream m_In;
};

/// Other platforms and versions depend on this format.
TEST(Binary, MatchesTheWireFormat)
{
    using namespace std::string_literals;
    struct Case {
        const char* what;
        std::function<int(OutStream&)> write;
        std::string bytes;
    };
    Time corrected(1000);
    corrected.SetOffset(300);
    RAMBlock block;
    block.Set(const_cast<char*>("xyz"), 3);
    block.Seek(2, Stream::FromBegin);

    const Case cases[] = {
        {"bool", [](OutStream& o) { return o.Put(true); }, "\1"},
        {"char", [](OutStream& o) { return o.Put('a'); }, "a"},
        {"short", [](OutStream& o) { return o.Put<short>(-2); }, "\xFE\xFF"},
        {"int", [](OutStream& o) { return o.Put(5); }, "\5\0\0\0"s},
        {"int64", [](OutStream& o) { return o.Put(int64(0x0102030405060708)); },
         "\x08\x07\x06\x05\x04\x03\x02\x01"},
        {"float", [](OutStream& o) { return o.Put(1.0f); }, "\0\0\x80\x3F"s},
        {"double", [](OutStream& o) { return o.Put(-2.0); }, "\0\0\0\0\0\0\0\xC0"s},
        {"text", [](OutStream& o) { return o.Put("abc"); }, "\3\0\0\0abc"s},
        {"text with zero", [](OutStream& o) { return o.Put(String("a\0b", 3)); }, "\3\0\0\0a\0b"s},
        {"no text", [](OutStream& o) { return o.Put(""); }, "\0\0\0\0"s},
        {"path", [](OutStream& o) { return o.Put(Path("/a")); }, "\xFF\xFF\xFF\xFF\2\0\0\0/a"s},
        {"time", [&](OutStream& o) { return o.Put(corrected); }, "\xBC\2\0\0\0\0\0\0"s},
        {"uid", [](OutStream& o) { return o.Put(k_SomeID); },
         "\x00\x11\x22\x33\x44\x55\x66\x77\x88\x99\xAA\xBB\xCC\xDD\xEE\xFF"s},
        {"no peer", [](OutStream& o) { return o.Put(IPPeer()); }, "\0"s},
        {"peer", [](OutStream& o) { return o.Put(IPPeer(0x0A000001, 80, true)); },
         "\1\0\0\0\0\x0A\0\0\1\1\x50\0"s},
        {"block of memory", [&](OutStream& o) { return o.Put(block); }, "\2\0\0\0\0\0\0\0xy"s},
    };
    for (const Case& c : cases) {
        int count = 0;
        EXPECT_EQ(Record([&](OutStream& out) { count = c.write(out); }), c.bytes) << c.what;
        EXPECT_EQ(count, c.bytes.size()) << c.what;
    }
}

template <class T>
void ExpectRoundTrip(const T& value)
{
    const std::string record = Record([&](OutStream& out) { out.Put(value); });
    T back{};
    Reader(record)->Get(back);
    EXPECT_EQ(back, value);

    T cut{};
    const std::string most = record.substr(0, record.size() - 1);
    EXPECT_THROW(Reader(most)->Get(cut), InStream::EndOfStream);
    EXPECT_NO_THROW(Reader(most, false)->Get(cut));
}

template <class... T>
void ExpectLimitsRoundTrip()
{
    (ExpectRoundTrip(std::numeric_limits<T>::min()), ...);
    (ExpectRoundTrip(std::numeric_limits<T>::max()), ...);
}

TEST(Binary, RoundTripsValuesAndDetectsTruncation)
{
    ExpectLimitsRoundTrip<bool, signed char, unsigned char, short, unsigned short, int,
                          unsigned int, int64, uint64, float, double>();
    ExpectRoundTrip(String("some text"));
    ExpectRoundTrip(Path("/some/path"));
    ExpectRoundTrip(Time(2027, 1, 2, 3, 4, 5, 6));
    ExpectRoundTrip(k_SomeID);
    ExpectRoundTrip(IPPeer("alpha", 5000));
}

TEST(Binary, AdjustsTimesToTheLocalClock)
{
    Time sent(1000);
    sent.SetOffset(300);
    const std::string record = Record([&](OutStream& out) {
        out.Put(sent);
        out.Put(Time());
    });

    Reader in(record);
    Time ahead(300);
    EXPECT_EQ(in->AdjustTime(&ahead), nullptr);
    Time time, never(5);
    in->Get(time);
    in->Get(never);
    EXPECT_EQ(time.TotalMilliseconds(), 1000);
    EXPECT_EQ(time.Offset(), 300);
    EXPECT_EQ(never, Time()) << "a zero time is not adjusted";
    EXPECT_EQ(never.Offset(), 0);
}

TEST(Binary, TranslatesPathsWhenReading)
{
    using namespace std::string_literals;
    Path::AddTranslation({{0, "P:/projects"}, {1, "/mnt/projects"}});
    const std::string text = "\4\0\0\0a\\b."s;
    Path path;
    Reader("\0\0\0\0"s + text)->Get(path);
    EXPECT_EQ(path, Path("/mnt/projects/a/b."));
    Reader("\7\0\0\0"s + text)->Get(path);
    EXPECT_EQ(path, Path("a/b.")) << "there is no such translation";
    Reader(Record([](OutStream& out) { out.Put(Path("P:/projects/c")); }))->Get(path);
    EXPECT_EQ(path, Path("/mnt/projects/c"));
    Path::RemoveAllTranslations();
}

TEST(Binary, LimitsStringLength)
{
    const String longest('x', 0x100000);
    const std::string record = Record([&](OutStream& out) {
        out.Put(longest);
        EXPECT_THAT(
            [&] { out.Put(longest + "x"); },
            test::Fails<StreamException>(Err::TooLarge,
                                         "Asked to encode String (1048577 bytes) larger than "
                                         "maximum allowed (1048576 bytes). "));
    });
    EXPECT_EQ(record.size(), 4 + 0x100000u);
    String text;
    Reader(record)->Get(text);
    EXPECT_TRUE(text == longest);

    EXPECT_THAT([&] { Reader("\xFF\xFF\xFF\xFF")->Get(text); },
                test::Fails<StreamException>(Err::BadPosition,
                                             "Asked to extract String with negative length: -1. "));
    EXPECT_THAT([&] { Reader("\x01\x01\x10\x7F")->Get(text); }, Throws<StreamException>());
}

TEST(Binary, ReadsABlockOfMemory)
{
    const std::string bytes(200'000, 'b');
    DynamicBuffer sent;
    sent.BeginUsing();
    sent.Write(reinterpret_cast<const unsigned char*>(bytes.data()), 200'000);

    RAMBlock block;
    Reader in(Record([&](OutStream& out) { out.Put(sent); }));
    EXPECT_EQ(in->Get(block), 200'008);
    EXPECT_EQ(block.Size(), 200'000);
    EXPECT_EQ(block.Position(), 0) << "it reads back from its first byte";
    EXPECT_EQ(memcmp(block.Address(), bytes.data(), bytes.size()), 0);
}

TEST(Block, UnreadDataIsSkipped)
{
    const std::string record = Record([](OutStream& out) {
        OutStream::Marker outer(out, 3, 7);
        out.Put(1);
        {
            OutStream::Marker inner(out, 1);
            out.Put("new in this version");
            out.Put("and this");
        }
        out.Put(2);
        outer.Reset();
        out.Put(3);
    });
    EXPECT_EQ(record.substr(0, 4), std::string("\3\7\x2F\0", 4));

    // An older reader, a current one, and one that knows only the inner block's first string.
    for (int known : {0, 1, 2}) {
        SCOPED_TRACE(known);
        Reader in(record);
        InStream::Block outer(*in);
        EXPECT_EQ(outer.Revision(), 3);
        EXPECT_EQ(outer.Flags(), 7);
        EXPECT_EQ(outer.Size(), 47);
        int value = 0;
        outer.Get(value);
        EXPECT_EQ(value, 1);
        if (known > 0) {
            InStream::Block inner(*in);
            String text;
            while (known-- > 0)
                inner.Get(text);
            inner.Detach();
            outer.Get(value);
            EXPECT_EQ(value, 2);
        }
        outer.Detach();
        EXPECT_EQ(outer.Size(), 0);
        in->Get(value);
        EXPECT_EQ(value, 3);
    }
}

TEST(Block, IsSkippedInAPipeWithoutABuffer)
{
    const std::string record = Record([](OutStream& out) {
        OutStream::Marker block(out, 2);
        out.Put("new in this version");
        block.Reset();
        out.Put(3);
    });
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(write(ends[1], record.data(), record.size()), static_cast<ssize_t>(record.size()));
    close(ends[1]);

    InFile in(Path(), false, 0, true);
    in.SetToFile(ends[0]);
    InStream::Block(in).Detach();
    int value = 0;
    in.Get(value);
    EXPECT_EQ(value, 3);
}

TEST(Block, ThrowsOnReadPastItsEnd)
{
    Reader in(Record([](OutStream& out) {
        OutStream::Marker marker(out, 1);
        out.Put<short>(7);
        marker.Reset();
        out.Put(8);
        out.Put(9);
    }));
    InStream::Block block(*in);
    int value = 0;
    EXPECT_THAT([&] { block.Get(value); },
                test::Fails<StreamException>(
                    Err::TooLarge, "Attempted to read past the end of a Block of stream data"));
    block.Detach();
    EXPECT_THAT([&] { block.Get(value); },
                test::Fails<StreamException>(Err::WrongState,
                                             "Cannot Get from a Detached InStream::Block"));
    EXPECT_EQ(in->Position(), 8) << "detaching must not seek backwards";
}

TEST(Block, EndsWithItsStream)
{
    const std::string record = Record([](OutStream& out) {
        OutStream::Marker marker(out, 1);
        out.Put(5);
        out.Close();
    });
    EXPECT_EQ(record, std::string("\1\0\4\0\5\0\0\0", 8));

    InStream::Block block;
    {
        Reader in(record);
        block.Attach(*in);
        EXPECT_EQ(block.Size(), 4);
    }
    EXPECT_NO_THROW(block.Detach()) << "its stream was destroyed";
}

TEST(Block, StaysInTheBufferUntilItsSizeIsKnown)
{
    DynamicBuffer target;
    target.BeginUsing();
    OutStream out(8, true, true);
    out.Attach(&target);
    out.Write("123456", 6);
    {
        OutStream::Marker marker(out, 1);
        out.Put('\n');
        out.Put("longer than the buffer");
        EXPECT_THROW(out.Flush(), StreamException);
    }
    out.Close();
    EXPECT_EQ(std::string(target.Address() + 6, target.Address() + 15),
              std::string("\1\0\x1B\0\n\x16\0\0\0", 9));
    EXPECT_EQ(target.Position(), 6 + 4 + 1 + 4 + 22);

    EXPECT_THROW(OutStream::Marker closed(out, 1), StreamException) << "the stream is closed";
    out.SetBuffer(nullptr, 0);
    out.Attach(&target);
    EXPECT_THAT([&] { OutStream::Marker block(out, 1); },
                test::Fails<StreamException>(
                    Err::WrongState, "Cannot call OutStream::Marker::Mark() without a buffer"));
}

}
