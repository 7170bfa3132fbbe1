#include <future>

#include <gmock/gmock.h>
#include <zelk/format.h>

#include "plonixlib/testprocess.h"
#include "process/capturedoutput.h"
#include "process/outputserver.h"
#include "process/outputtext.h"
#include "process/sharedlogs.h"
#include "support/application.h"
#include "support/files.h"

namespace {

using namespace plonix;
using namespace std::literals;
using test::ScriptedUnit;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr auto k_TitleBlock = "title\r\n=====\r\n\r\n"sv;

/// A client of an output server.
struct OutputViewer {
    OutputViewer() { socket.SetReadLimit(1min); }
    OutputViewer(const OutputServer& server, OutputRequest request) : OutputViewer()
    {
        ConnectToOutput(socket, IPPeer(server.Peer()), request);
    }

    /// Returns fewer bytes only if the server has closed the connection.
    std::string Read(size_t count = std::string::npos)
    {
        std::string text;
        for (unsigned char buffer[65536]; text.size() < count;) {
            const int read = socket.Read(buffer, std::min(sizeof buffer, count - text.size()));
            if (read == 0)
                break;
            text.append(reinterpret_cast<const char*>(buffer), read);
        }
        return text;
    }

    void Expect(std::string_view text) { EXPECT_EQ(Read(text.size()), text); }

    TCPSocket socket;
};

TEST(OutputServer, SendsOldOutputOnRequestAndNewOutputToEveryone)
{
    std::optional<OutputServer> server("title");
    server->Send("one\ntwo\n");
    OutputViewer all(*server, OutputRequest::All);
    OutputViewer onlyNew(*server, OutputRequest::New);
    OutputViewer(*server, OutputRequest::All).Expect(k_TitleBlock); // and leaves

    all.Expect(std::string(k_TitleBlock) + "one\r\ntwo\r\n");
    onlyNew.Expect(std::string(k_TitleBlock) + "Skipping 2 lines of output\r\n\r\n");
    server->Send("three\n");
    all.Expect("three\n");
    server->Send("four\n");
    server.reset();
    EXPECT_EQ(all.Read(), "four\n");
    EXPECT_EQ(onlyNew.Read(), "three\nfour\n");
}

TEST(OutputServer, AViewerThatJoinsMidwayMissesNothingAndAStalledOneBlocksNobody)
{
    std::optional<OutputServer> server("title");
    OutputViewer stalled(*server, OutputRequest::All);
    stalled.Expect(k_TitleBlock);

    // Far more than the socket buffers and the history's memory hold.
    std::string sent;
    const auto send = [&](int first, int last) {
        for (int i = first; i < last; ++i) {
            const std::string line = std::to_string(i) + std::string(10000, 'x') + '\n';
            server->Send(line);
            sent += line;
        }
    };
    send(0, 500);
    auto sending = std::async(std::launch::async, send, 500, 2000);
    OutputViewer late(*server, OutputRequest::All);
    late.Expect(k_TitleBlock);
    // It reads at once, or the server would disconnect it if the sending were slow.
    auto receiving = std::async(std::launch::async, [&] { return late.Read(); });
    sending.get();
    server.reset();

    std::string received = receiving.get();
    EXPECT_THAT(received.substr(10000, 4), "x\r\n1");
    std::erase(received, '\r');
    EXPECT_TRUE(received == sent);
}

TEST(OutputServer, RejectsABadHeaderAndIsNotHeldUpByASilentClient)
{
    const OutputServer server("title");
    TCPSocket silent{IPPeer(server.Peer())};
    silent.BeginUsing();

    const std::pair<std::string_view, std::string_view> cases[] = {
        {"\xFF\xFF\xFF\x2F\1\0\0\0"sv, ""},
        {"\0\0\0\x30\2\0\0\0"sv, ""},
        {"\0\0\0\x30\1\0\0\0"sv, "t"},
    };
    for (const auto& [header, answer] : cases) {
        OutputViewer viewer;
        viewer.socket.Peer() = server.Peer();
        viewer.socket.BeginUsing();
        WriteText(viewer.socket, header.substr(0, 3));
        WriteText(viewer.socket, header.substr(3));
        EXPECT_EQ(viewer.Read(1), answer);
    }
}

TEST(OutputCommand, ShowsARunningUnitsOutputUntilItEnds)
{
    ScriptedUnit unit("out ready; wait go; err finished", {{p_StartupMessage, "ready"}});
    auto status = std::async(std::launch::async, [&] { return unit->Execute(); });
    EXPECT_TRUE(unit.reports.WaitFor(p_Note, "Detected startup"));

    OutputViewer viewer;
    EXPECT_TRUE(unit->ProcessCommand(c_Output, &viewer.socket));
    viewer.Expect(std::string(OutputHeader(unit->CreateRealCommandLine())));
    test::Fill(unit.directory + "/go", "");
    EXPECT_EQ(viewer.Read(),
              "--- switching to standard output stream ---\r\nready\r\n"
              "--- switching to standard error stream ---\nfinished\n");
    EXPECT_EQ(status.get(), JobStatus::Complete);
}

TEST(OutputCommand, FailsWithoutASocketOrAServer)
{
    ScriptedUnit unit;
    TCPSocket socket;
    const auto failsWith = [](int error) {
        return testing::Throws<Exception>(testing::Property(&Exception::Error, error));
    };
    EXPECT_FALSE(unit->ProcessCommand("view process output", &socket));
    EXPECT_THAT([&] { unit->ProcessCommand(c_Output, nullptr); }, failsWith(Err::BadArgument));
    EXPECT_THAT([&] { unit->ProcessCommand(c_Output, &socket); }, failsWith(Err::WrongState));

    unit->Set(p_OutputPeer, SFormat("127.0.0.1:%d", test::FreePort()));
    EXPECT_THROW(unit->ProcessCommand(c_OutputTrunc, &socket), SocketException);
    EXPECT_FALSE(socket.Peer().IsValidAddress());
}

TEST(CapturedOutput, NamesTheFileSafelyAndNeverOverwritesOne)
{
    ScriptedUnit unit("", {{p_Name, "Take 1/2"}});
    unit->Set(p_OutputPath, unit.directory + "/a:b");
    CapturedOutput(*unit.unit, "title");

    test::FakeProgram program;
    unit.job->SetName("../Shot A");
    program.Add(unit.job);
    for (int run = 0; run < 3; ++run)
        CapturedOutput(*unit.unit, "title");

    const std::string in = unit.directory + "/a_b/";
    EXPECT_THAT(unit.reports.Of(p_OutputLogFile),
                ElementsAre(in + "Take_1_2.log", in + ".._Shot_A-Take_1_2.log",
                            in + ".._Shot_A-Take_1_2-1.log", in + ".._Shot_A-Take_1_2-2.log"));
}

TEST(CapturedOutput, ShortensNamesThatAreTooLongForTheFileSystem)
{
    std::string longName;
    while (longName.size() < 249)
        longName += "\u5834";
    ScriptedUnit unit("", {{p_Name, "0001"}});
    test::FakeProgram program;
    unit.job->SetName(longName);
    program.Add(unit.job);

    CapturedOutput(*unit.unit, "title");
    unit->SetName("Node: " + longName); // as for a job that is not split
    CapturedOutput(*unit.unit, "title");

    const std::vector<std::string> files = unit.reports.Of(p_OutputLogFile);
    ASSERT_EQ(files.size(), 2u);
    EXPECT_TRUE(files[0].ends_with("\u5834-0001.log")) << files[0];
    EXPECT_TRUE(files[1].ends_with("\u5834.log")) << files[1];
}

TEST(CapturedOutput, ClosesAnIdleFileAndAppendsLater)
{
    ScriptedUnit unit;
    CapturedOutput file(*unit.unit, "title");
    const std::string path = unit.reports.Last(p_OutputLogFile);
    const auto isOpen = [&] {
        std::error_code ignored;
        for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd")) {
            if (std::filesystem::equivalent(descriptor, path, ignored))
                return true;
        }
        return false;
    };

    const auto start = CapturedOutput::Clock::now();
    file.Append("one\n", start);
    file.CloseIfIdle(start + 15s);
    EXPECT_TRUE(isOpen());
    file.CloseIfIdle(start + 16s);
    EXPECT_FALSE(isOpen());
    file.Append("two\n\n", start + 17s);
    EXPECT_EQ(test::Content(path), std::string(k_TitleBlock) + "one\r\ntwo\r\n\r\n");
}

TEST(CapturedOutput, AnUnusableDirectoryDoesNotFailTheUnit)
{
    ScriptedUnit unit("out done", {{p_OutputPath, "/dev/null/logs"}, {p_SuccessMessage, "done"}});
    EXPECT_EQ(unit->Execute(), JobStatus::Complete);
    EXPECT_THAT(unit.reports.Of(p_OutputLogFile), IsEmpty());
}

TEST(SharedLogs, RemembersSharesAcrossRestartsAndSkipsBadEntries)
{
    const auto newID = [] { return UID(/*generate=*/true); };
    const UID kept = newID(), deleted = newID(), stale = newID();
    const UID first = newID(), second = newID(), missing = newID();
    const auto exists = [&](const UID& share) { return share != missing; };
    test::Fill((File::GetAltPaths().front() / "JobLogs.ini").c_str(),
               "[Jobs]\n!bad=1\n" + kept.ToString() + "=junk, " + first.ToString() + ", "
                   + missing.ToString() + '\n' + stale.ToString() + '=' + missing.ToString()
                   + '\n');
    {
        SharedLogs logs(exists);
        logs.Add(kept, second);
        logs.Add(deleted, newID());
    }
    EXPECT_EQ(SharedLogs(exists).Remove(deleted).size(), 1U);

    SharedLogs logs([](const UID&) { return true; });
    EXPECT_THAT(logs.Remove(deleted), IsEmpty());
    EXPECT_THAT(logs.Remove(stale), IsEmpty());
    EXPECT_THAT(logs.Remove(kept), ElementsAre(first, second));
}

}
