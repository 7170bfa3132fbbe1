#include <gmock/gmock.h>
#include <zelk/buffer.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>

#include <string>
#include <vector>

#include "support/fails.h"
#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

/// A transport that records each write and can be made to fail.
class Recorder : public Stream::Transport {
public:
    std::vector<std::string> pieces;
    bool open = false;
    bool broken = false;
    int most = INT_MAX; // bytes accepted per write

    String GetName() const override { return "Recorder"; }
    void BeginUsing() override { open = true; }
    void CeaseUsing() override { open = false; }
    int64 Seek(int64, Stream::SeekMode) override { return -1; }
    int Read(unsigned char*, int) override
    {
        FailIfBroken();
        return 0;
    }
    int Write(const unsigned char* buffer, int count) override
    {
        FailIfBroken();
        count = std::min(count, most);
        pieces.emplace_back(buffer, buffer + count);
        return count;
    }
    bool Poll(Timeout) const override { return true; }
    bool Accept(Stream::Transport*) override { return false; }
    bool IsUsable() const override { return open; }
    int64 Size() const override { return -1; }

private:
    void FailIfBroken() const
    {
        if (broken)
            RaiseException("Test", Err::WriteFailed, "broken", 0);
    }
};

/// Exposes a stream's transport and status changes.
template <class Base>
class ObservableStream : public Base {
public:
    explicit ObservableStream(Stream::Transport* transport, int bufferSize = -1, bool flag = false)
        : Base(bufferSize, flag)
    {
        this->_Transport(transport);
    }

    std::vector<int> states;

private:
    void Status(int code) override
    {
        states.push_back(code);
        Base::Status(code);
    }
};

class Text : public RAMBlock {
public:
    explicit Text(const char* text) : RAMBlock(const_cast<char*>(text), strlen(text)) {}
};

TEST(Stream, OpensAndClosesItsTransport)
{
    Recorder recorder;
    ObservableStream<OutStream> out(&recorder);
    out.Close();
    EXPECT_THAT(out.states, IsEmpty()) << "an inactive stream has nothing to close";

    out.Open();
    out.Write("abc", 3);
    out.Close();
    EXPECT_FALSE(recorder.open);
    EXPECT_THAT(recorder.pieces, ElementsAre("abc"));
    EXPECT_THAT(out.states, ElementsAre(1, 8, 15, 12, 16));
    EXPECT_THAT([&] { out.Put('x'); },
                test::Fails<Exception>(Err::WrongState, "Put requires an the Stream be active"));
}

TEST(Stream, LeavesAnAttachedTransportOpen)
{
    Recorder recorder;
    ObservableStream<OutStream> out(nullptr);
    EXPECT_THAT([&] { out.Open(); },
                test::Fails<Exception>(Err::WrongState, "Open requires a Transport"));
    EXPECT_THAT([&] { out.Attach(&recorder); },
                test::Fails<Exception>(Err::WrongState, "Attach requires an open Transport"));
    EXPECT_FALSE(out.Active());

    recorder.BeginUsing();
    out.states.clear();
    out.Attach(&recorder);
    out.Put('a');
    EXPECT_EQ(out.Detach(), &recorder);
    EXPECT_EQ(out.Detach(), nullptr);
    out.Attach(&recorder);
    out.Put('b');
    out.Close();
    EXPECT_TRUE(recorder.open);
    EXPECT_THAT(recorder.pieces, ElementsAre("a", "b"));
    EXPECT_THAT(out.states, ElementsAre(9, 10, 17, 12, 18, 9, 10, 17, 12, 18));
}

TEST(Stream, AFailedFlushThrowsFromDetachButNotFromClose)
{
    Recorder recorder;
    ObservableStream<OutStream> out(&recorder);
    out.Open();
    out.Put('a');
    recorder.broken = true;
    EXPECT_NO_THROW(out.Close());
    EXPECT_FALSE(out.Active());

    recorder.BeginUsing();
    out.Attach(&recorder);
    out.Put('b');
    EXPECT_THAT([&] { out.Detach(); }, test::Fails<Exception>(Err::WriteFailed, "broken"));
    EXPECT_TRUE(out.Active());
    recorder.broken = false;
    out.Detach();
    EXPECT_THAT(recorder.pieces, ElementsAre("b")) << "the bytes were still there";
}

TEST(Stream, PropagatesTheExceptionLevelToItsTransport)
{
    Recorder recorder;
    recorder.BeginUsing();
    recorder.ExceptionLevel(LogLevel::Debug);
    OutStream out;
    out.Attach(&recorder);
    EXPECT_EQ(out.ExceptionLevel(), LogLevel::Debug);
    {
        SetExceptionLevel quiet(&out, LogLevel::Excessive);
        EXPECT_EQ(quiet.OldLevel(), LogLevel::Debug);
        EXPECT_EQ(recorder.ExceptionLevel(), LogLevel::Excessive);
    }
    EXPECT_EQ(recorder.ExceptionLevel(), LogLevel::Debug);
}

TEST(OutStream, WritesWhenItsBufferIsFull)
{
    Recorder recorder;
    recorder.BeginUsing();
    {
        OutStream out(8);
        out.Attach(&recorder);
        EXPECT_EQ(out.Write("12345678abcdefgh1234", 20), 20);
        EXPECT_THAT(recorder.pieces, ElementsAre("12345678", "abcdefgh"));
        EXPECT_EQ(out.Position(), 20);
        out.Flush();
        EXPECT_THAT(recorder.pieces, ElementsAre("12345678", "abcdefgh", "1234"));
        out.Put('x');
    }
    EXPECT_EQ(recorder.pieces.size(), 3u) << "the destructor must not flush";
}

TEST(OutStream, FlushesAtEachLineFeed)
{
    Recorder recorder;
    recorder.BeginUsing();
    OutStream out(-1, false, true);
    out.Attach(&recorder);
    for (char c : {'a', '\n', 'b'})
        out.Put(c);
    EXPECT_THAT(recorder.pieces, ElementsAre("a\n"));
}

TEST(OutStream, RetriesPartialWrites)
{
    Recorder recorder;
    recorder.BeginUsing();
    recorder.most = 2;
    OutStream out;
    out.Attach(&recorder);
    out.Write("12345", 5);
    out.Close();
    EXPECT_THAT(recorder.pieces, ElementsAre("12", "34", "5"));
}

TEST(OutStream, ReportsAFullTransport)
{
    char memory[4];
    RAMBlock block(memory, sizeof memory);
    OutStream out;
    out.Attach(&block);
    out.Write("12345", 5);
    EXPECT_THAT(
        [&] { out.Flush(); },
        test::Fails<Exception>(Err::WriteFailed, "The Transport has no room for all bytes"));
}

TEST(OutStream, FlushesBeforeChangingItsBuffer)
{
    Recorder recorder;
    recorder.BeginUsing();
    OutStream out;
    out.Attach(&recorder);
    out.Write("abc", 3);
    out.SetBuffer(nullptr, 2);
    out.Write("de", 2);
    out.Close();
    EXPECT_THAT(recorder.pieces, ElementsAre("abc", "de"));
}

/// Covers binary, text and unbuffered streams.
TEST(InStream, ReportsEndOfInputAccordingToItsMode)
{
    char data[5];
    Text text("abc");

    InStream plain;
    plain.Attach(&text);
    EXPECT_EQ(plain.Read(data, 4), 3);
    EXPECT_EQ(plain.Read(data, 4), 0);
    EXPECT_EQ(plain.Read(), 0);
    EXPECT_TRUE(plain.EndOfFile());
    plain.SeekToBegin();
    EXPECT_EQ(plain.Read(), 'a') << "there is data again";

    text.Seek(0, Stream::FromBegin);
    InStream binary(-1, true);
    binary.Attach(&text);
    EXPECT_EQ(binary.Read(data, 4), 3);
    EXPECT_THROW(binary.Read(data, 4), InStream::EndOfStream);
    EXPECT_THROW(binary.Read(), InStream::EndOfStream);

    text.Seek(0, Stream::FromBegin);
    InStream direct(0);
    direct.Attach(&text);
    EXPECT_EQ(direct.Read(), 'a');
    EXPECT_EQ(direct.Read(data, 4), 2);
    EXPECT_EQ(direct.Read(), 0);
    EXPECT_TRUE(direct.EndOfFile());
    EXPECT_THAT([&] { direct.Peek(); },
                test::Fails<Exception>(Err::WrongState, "Cannot call Peek without a buffer"));
}

TEST(InStream, ResumesWhenTheInputGrows)
{
    Text text("ab");
    InStream in;
    in.Attach(&text);
    EXPECT_EQ(in.Line(), "ab");
    EXPECT_TRUE(in.EndOfFile());
    EXPECT_FALSE(in.FillBuffer());
    text.Set(const_cast<char*>("abcde"), 5);
    EXPECT_TRUE(in.FillBuffer());
    EXPECT_EQ(in.DataAvailable(), 3u);
    EXPECT_EQ(in.Line(), "cde");
}

TEST(InStream, ReportsTheEndAfterAFailure)
{
    Recorder recorder;
    recorder.BeginUsing();
    recorder.broken = true;
    InStream in;
    in.Attach(&recorder);
    EXPECT_THAT([&] { in.Read(); }, test::Fails<Exception>(Err::WriteFailed, "broken"));
    EXPECT_TRUE(in.EndOfFile());
}

TEST(InStream, SkipsAndPutsBackWithinItsBuffer)
{
    Text text("0123456789");
    InStream in(4);
    in.Attach(&text);
    EXPECT_EQ(in.Skip(100), 4);
    EXPECT_EQ(in.Read(), '4');
    EXPECT_EQ(in.Read(), '5');
    EXPECT_THAT([&] { in.PutBack(3); },
                test::Fails<Exception>(Err::BadPosition, "Cannot put back any further"));
    in.PutBack(2);
    EXPECT_EQ(in.Position(), 4);
    EXPECT_EQ(in.DataAvailable(), 4u);
    EXPECT_EQ(in.Read(), '4');
}

TEST(InStream, SeeksFromEachOrigin)
{
    struct Case {
        int64 offset;
        Stream::SeekMode mode;
        int64 position;
    };
    // With a buffer of four the first byte read leaves the stream at 1 and the transport at 4.
    constexpr Case cases[] = {
        {3, Stream::FromBegin, 3},    {4, Stream::FromBegin, 4},   {9, Stream::FromBegin, 9},
        {-7, Stream::FromBegin, 0},   {1, Stream::FromCurrent, 2}, {6, Stream::FromCurrent, 7},
        {-9, Stream::FromCurrent, 0}, {2, Stream::FromEnd, 8},     {99, Stream::FromEnd, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(Message() << c.offset << " in mode " << c.mode);
        Text text("0123456789");
        InStream in(4);
        in.Attach(&text);
        in.Read();
        EXPECT_EQ(in.Seek(c.offset, c.mode), c.position);
        EXPECT_EQ(in.Position(), c.position);
        EXPECT_EQ(in.Read(), '0' + c.position);
    }

    Recorder recorder;
    recorder.BeginUsing();
    InStream in;
    in.Attach(&recorder);
    EXPECT_THAT([&] { in.SeekToBegin(); },
                test::Fails<Exception>(Err::WrongState, "Cannot seek in Transport"));
}

TEST(InStream, KeepsUnreadBytesInANewBuffer)
{
    Text text("0123456789");
    InStream in(8);
    in.Attach(&text);
    in.Skip(2);
    in.SetBuffer(nullptr, 6);
    EXPECT_EQ(in.Position(), 2);
    EXPECT_EQ(in.Read(), '2');
    EXPECT_THAT(
        [&] { in.SetBuffer(nullptr, 3); },
        test::Fails<Exception>(Err::TooLarge, "Buffer size change resulted in loss of data"));
    EXPECT_EQ(in.Read(), '3');
    EXPECT_EQ(in.SetBufPos(-5), 1);
    EXPECT_EQ(in.SetBufPos(99), 0);
    EXPECT_EQ(in.GetBufPos(), 3);
}

TEST(Stream, DisplaysTheBytesAroundItsPosition)
{
    Text text("ab\nd");
    InStream in(4);
    in.Attach(&text);
    in.Read();
    in.Read();
    EXPECT_EQ(in.DisplayBuffer("test", 2, 0), "ab <:> .d");
    EXPECT_EQ(in.DisplayBuffer("test", 4, 2), "XX ab <:> .d XX ");
    EXPECT_THAT([] { InStream(0).DisplayBuffer("test", 1, 0); },
                test::Fails<Exception>(Err::WrongState,
                                       "Cannot call DumpBuffer called by test without a buffer"));
}

}
