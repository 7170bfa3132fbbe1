#include <chrono>
#include <cstdio>
#include <fstream>
#include <thread>

#include <gmock/gmock.h>

#include <plonix/appevents.h>
#include <plonix/filemessages.h>
#include <plonixlib/testjobs.h>
#include <support/application.h>
#include <support/bytes.h>
#include <support/print.h>
#include <zelk/exception.h>
#include <zelk/guarded.h>
#include <zelk/socket.h>

#include "output/outputreader.h"
#include "output/textsources.h"

using namespace plonix;
using namespace testing;

namespace {

/// Returns what a window shows after at least `count` lines. The last one may be unfinished.
vector<String> TakeAtLeast(OutputReader& reader, size_t count)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    vector<String> lines;
    String unfinished;
    while (lines.size() + !unfinished.Empty() < count
           && std::chrono::steady_clock::now() < deadline) {
        OutputReader::News news = reader.Take();
        if (!news.lines.empty() || !news.unfinished.Empty())
            unfinished = news.unfinished;
        std::ranges::move(news.lines, std::back_inserter(lines));
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    if (!unfinished.Empty())
        lines.push_back(unfinished);
    return lines;
}

struct Parts : TextSource {
    explicit Parts(vector<String> parts) : parts(std::move(parts)) {}

    bool Read(String& text) override
    {
        if (next == parts.size())
            return false;
        if (parts[next] == "fail")
            throw Exception("Test", "Read", Err::ReadFailed, "cable cut");
        text += parts[next++];
        return true;
    }

    const vector<String> parts;
    size_t next = 0;
};

TEST(OutputReaderTest, JoinsLinesThatArriveInParts)
{
    OutputReader reader(
        std::make_unique<Parts>(vector<String>{"fir", "st\nsec", "ond\r", "\n\n1%\r2%\r", "3%"}));
    EXPECT_THAT(TakeAtLeast(reader, 6), ElementsAre("first", "second", "", "1%", "2%", "3%"));
}

TEST(OutputReaderTest, TellsWhyTheTextEnds)
{
    OutputReader reader(std::make_unique<Parts>(vector<String>{"one\n", "fail"}));
    const vector<String> lines = TakeAtLeast(reader, 2);
    ASSERT_FALSE(lines.empty());
    EXPECT_EQ(lines[0], "one");
    EXPECT_THAT(lines, Contains(HasSubstr("cable cut")));
}

TEST(OutputReaderTest, FollowsAFileThatGrows)
{
    const std::string name = TempDir() + "growing.log";
    std::ofstream file(name, std::ios::trunc);
    file << "one\n" << std::flush;
    OutputReader reader(ReadFile(Path(name.c_str())));
    EXPECT_THAT(TakeAtLeast(reader, 1), ElementsAre("one"));
    file << "tw" << std::flush;
    EXPECT_THAT(TakeAtLeast(reader, 1), ElementsAre("tw"));
    file << "o\n" << std::flush;
    EXPECT_THAT(TakeAtLeast(reader, 1), ElementsAre("two"));
    std::rename(name.c_str(), (name + "_old").c_str());
    std::ofstream(name) << "three\n";
    EXPECT_THAT(TakeAtLeast(reader, 1), ElementsAre("three"));
}

/// The test serves the files that readers request.
class SharedFileTest : public Test, private Receiver {
protected:
    SharedFileTest()
    {
        MessageReceivedEvt::AddHandler(this, [this](const MessageReceivedEvt& event) {
            if (const auto request = std::dynamic_pointer_cast<FileRequestMsg>(event.message))
                m_Requests.Lock()->push_back(request->m_Peer);
        });
    }
    ~SharedFileTest() override { DisconnectAll(); }

    void AwaitRequests(size_t count)
    {
        while (m_Requests.Lock()->size() < count)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }

    void Answer(size_t request, const std::string& text, size_t size) const
    {
        TCPSocket owner(IPPeer("127.0.0.1", m_Requests.Copy()[request].Port()));
        owner.BeginUsing();
        const std::string bytes = test::Fields(0, Path("log"), static_cast<int64>(size)) + text;
        owner.Write(test::Bytes(bytes.data()), static_cast<int>(bytes.size()));
    }

    const UID m_Share{/*generate=*/true};

private:
    const test::FakeProgram m_Master{test::FakeProgram::k_Master}; // receives what it sends
    Guarded<vector<IPPeer>> m_Requests;
};

TEST_F(SharedFileTest, ArrivesInTheWindowThatRequestedIt)
{
    OutputReader first(ReadSharedFile(UID::Null, m_Share, /*follow=*/false));
    AwaitRequests(1);
    OutputReader second(ReadSharedFile(UID::Null, m_Share, /*follow=*/false));
    AwaitRequests(2);
    Answer(0, "one", 3);
    EXPECT_THAT(TakeAtLeast(first, 1), ElementsAre("one"));
    Answer(1, "two", 3);
    EXPECT_THAT(TakeAtLeast(second, 1), ElementsAre("two"));
}

TEST_F(SharedFileTest, TellsThatItBrokeOff)
{
    OutputReader reader(ReadSharedFile(UID::Null, m_Share, /*follow=*/false));
    AwaitRequests(1);
    Answer(0, "one\ntw", 100);
    EXPECT_THAT(TakeAtLeast(reader, 4),
                ElementsAre("one", "tw", "Could not download requested log file",
                            "Did not receive correct file size: got 6, expected 100"));
}

TEST_F(SharedFileTest, TellsThatItIsNoLongerFollowed)
{
    OutputReader reader(ReadSharedFile(UID::Null, m_Share, /*follow=*/true));
    AwaitRequests(1);
    Answer(0, "one\n", 4);
    EXPECT_THAT(TakeAtLeast(reader, 2), ElementsAre("one", HasSubstr("has ended")));
}

}
