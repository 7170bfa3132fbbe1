#include <gmock/gmock.h>

#include <numeric>

#include <plonix/filemessages.h>
#include <plonix/filerequest.h>
#include <plonix/fileserver.h>

#include "app/sharetable.h"
#include "support/application.h"
#include "support/bytes.h"
#include "support/files.h"
#include "support/print.h"
#include "support/sandbox.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using testing::HasSubstr;

/// This process is both the owner and the requester of the files.
class FileTransfer : public testing::Test {
protected:
    FileTransfer()
    {
        static CommandLine commandLine("program");
        static const bool started = Application::GetApplication()->Startup(commandLine);
        EXPECT_TRUE(started);

        FileReceivingEvt::AddHandler(&m_Receiver, [this](FileReceivingEvt& event) {
            ++m_Announced;
            m_Incoming.Exchange(event.localFile);
        });
        FileReceivedEvt::AddHandler(&m_Receiver,
                                    [this](FileReceivedEvt& event) { m_Result = event; });
    }

    Path NewFile(const std::string& name, const std::string& contents = "data") const
    {
        const Path file = m_Directory / name;
        test::Fill(file.c_str(), contents);
        return file;
    }

    /// Returns the request as the master would forward it.
    std::shared_ptr<FileRequestMsg> Listen(const UID& share, const Path& path = {})
    {
        const auto message = FileRequestMsg::Create();
        message->m_ShareID = share;
        message->m_Path = path;
        m_Request = FileRequest::Listen(*message);
        message->m_Peer = IPPeer("127.0.0.1", message->m_Peer.Port());
        return message;
    }

    const FileReceivedEvt& Result()
    {
        m_Request->WaitFor();
        EXPECT_EQ(m_Result.request, m_Request.get());
        return m_Result;
    }

    static Path Shared(const Path& file)
    {
        EXPECT_TRUE(FileServer::Share(file));
        return file;
    }

    const FileReceivedEvt& Fetch(const UID& share, const Path& path = {})
    {
        Listen(share, path)->CallHandlers();
        return Result();
    }

    /// Plays an owner that sends these bytes.
    const FileReceivedEvt& Receive(const std::string& bytes)
    {
        TCPSocket owner(Listen(UID::Full)->m_Peer);
        owner.BeginUsing();
        owner.Write(reinterpret_cast<const unsigned char*>(bytes.data()), std::ssize(bytes));
        owner.CeaseUsing();
        return Result();
    }

    const Path m_Directory = Path(test::Folder()) / UID(true).ToString();
    std::shared_ptr<FileRequest> m_Request;
    FileReceivedEvt m_Result;
    int m_Announced = 0;
    Guarded<Path> m_Incoming; // the local file of the latest transfer
    Receiver m_Receiver;
};

TEST_F(FileTransfer, DeliversFilesOfAnySize)
{
    for (const size_t size : {0, 1, 3'500'000}) {
        std::string contents(size, '\0');
        std::iota(contents.begin(), contents.end(), '\0');
        const UID share = FileServer::Share(NewFile("nested/image.exr", contents));

        const FileReceivedEvt& result = Fetch(share);
        EXPECT_EQ(result.status, 0);
        EXPECT_EQ(result.received, size);
        EXPECT_EQ(result.localFile.Branch(), File::GetTempDir() / "incoming");
        EXPECT_TRUE(result.localFile.EndsWith("_image.exr"));
        EXPECT_TRUE(test::Content(result.localFile.c_str()) == contents) << size;
    }
    EXPECT_EQ(m_Announced, 3);
}

TEST_F(FileTransfer, DeliversAFileWithTheLongestName)
{
    const Path file = NewFile(std::string(255, 'x'));
    const FileReceivedEvt& result = Fetch(FileServer::Share(file));
    EXPECT_EQ(result.status, 0) << result.statusText.c_str();
    EXPECT_EQ(result.remotePath, file);
    EXPECT_EQ(test::Content(result.localFile.c_str()), "data");
}

TEST_F(FileTransfer, HasALocalFileOfItsOwnUntilTheRequestIsReleased)
{
    const Path first = Fetch(UID::Null, Shared(NewFile("a/image.exr", "first"))).localFile;
    const std::shared_ptr<FileRequest> held = m_Request;
    const Path second = Fetch(UID::Null, Shared(NewFile("b/image.exr", "second"))).localFile;
    EXPECT_EQ(test::Content(first.c_str()), "first");
    EXPECT_EQ(test::Content(second.c_str()), "second");

    m_Request.reset();
    EXPECT_TRUE(File::Exists(first));
    EXPECT_FALSE(File::Exists(second));
}

TEST_F(FileTransfer, ServesAPathOnlyWhileItIsShared)
{
    const Path file = NewFile("private.txt");
    FileServer::Share(file);
    EXPECT_EQ(Fetch(UID::Null, file).received, 4u);

    FileServer::Unshare(file);
    const FileReceivedEvt& refused = Fetch(UID::Null, file);
    EXPECT_EQ(refused.status, Err::NotOpened);
    EXPECT_EQ(refused.statusText, "This machine does not share the file: " + file);
    EXPECT_EQ(refused.localFile, "");
}

TEST_F(FileTransfer, AReadErrorAfterTheHeaderIsNotStoredAsData)
{
    // A directory can be opened and has a size, but cannot be read.
    const FileReceivedEvt& result = Fetch(FileServer::Share(NewFile("directory/file").Branch()));
    EXPECT_NE(result.status, 0);
    EXPECT_EQ(result.received, 0u);
}

TEST_F(FileTransfer, ReportsWhatTheOwnerSent)
{
    const std::string header = test::Fields(0, Path("C:\\..\\..\\half.exr"), 8LL);
    const struct {
        std::string bytes;
        int status;
        const char* text;
        const char* contents = "";
    } cases[] = {
        {header + "12345678", 0, "", "12345678"},
        {header + "1234567890", 0, "", "1234567890"},
        {header + "1234", Err::EndOfStream, "Did not receive correct file size: got 4, expected 8",
         "1234"},
        {test::Fields(-1), -1, "Requested client is not available"},
        {test::Fields(77, String("100%s"), 2, String("%n")), 77, "100%s"},
    };
    for (const auto& each : cases) {
        const FileReceivedEvt& result = Receive(each.bytes);
        EXPECT_EQ(result.status, each.status);
        EXPECT_EQ(result.statusText, each.text);
        EXPECT_EQ(test::Content(result.localFile.c_str()), each.contents);
    }
    EXPECT_EQ(m_Announced, 3);
    EXPECT_NE(Receive(header.substr(0, 10)).status, 0) << "the header was cut off";
}

TEST_F(FileTransfer, FollowsAFileUntilTheRequestIsStopped)
{
    const Path file = NewFile("growing.log", "first");
    const UID share = FileServer::Share(file);
    const auto arrives = [&](const std::string& contents) {
        const auto deadline = std::chrono::steady_clock::now() + 2min;
        while (test::Content(m_Incoming.Copy().c_str()) != contents) {
            if (std::chrono::steady_clock::now() > deadline)
                return false;
            std::this_thread::sleep_for(5ms);
        }
        return true;
    };

    const auto message = Listen(share);
    message->m_Follow = true;
    FileRequestMsg::HandleRequest(message);
    EXPECT_TRUE(arrives("first"));
    std::ofstream(file.c_str(), std::ios::app) << " second";
    EXPECT_TRUE(arrives("first second"));
    std::ofstream(file.c_str(), std::ios::trunc) << " new";
    EXPECT_TRUE(arrives("first second new"));
    std::filesystem::rename(file.c_str(), (file + "_old").c_str());
    std::ofstream(file.c_str()) << " next";
    EXPECT_TRUE(arrives("first second new next"));

    m_Request->Signal(0);
    EXPECT_EQ(Result().status, 0);
}

TEST_F(FileTransfer, AnUnansweredRequestCanBeCanceledAndIsThenFreed)
{
    std::weak_ptr<FileRequest> request = FileServer::Request(UID(true), UID(true), false);
    m_Request = request.lock();
    ASSERT_TRUE(m_Request) << "the thread keeps the object alive";

    m_Request->Signal(0);
    m_Request->WaitFor();
    m_Request.reset();
    EXPECT_TRUE(request.expired());
    EXPECT_EQ(m_Result.request, nullptr);
}

TEST_F(FileTransfer, EndsIfTheOwnerDoesNotConnect)
{
    const auto message = FileRequestMsg::Create();
    m_Request = FileRequest::Listen(*message, /*patience=*/0s);
    EXPECT_EQ(Result().status, FileRequest::k_OwnerNotAvailable);
    EXPECT_EQ(m_Result.statusText, "Requested client is not available");
}

using FileShares = FileTransfer;

TEST_F(FileShares, LastAsLongAsAnyCopyOfTheirHandle)
{
    const Path file = NewFile("partial.exr");
    std::optional<FileServer::SharedFiles> first(std::in_place);
    const UID share = first->Share(file);
    EXPECT_EQ(FileServer::Share(file), share);
    EXPECT_FALSE(first->Share(m_Directory / "missing"));

    std::optional<FileServer::SharedFiles> second = first;
    first.reset();
    EXPECT_EQ(FileServer::GetPath(share), file);
    second.reset();
    EXPECT_EQ(FileServer::GetPath(share), "");
}

TEST_F(FileShares, SurviveARestart)
{
    const Path kept = NewFile("kept");
    UID share;
    {
        ShareTable table;
        table.Load("Restart.ini");
        share = table.Add(kept);
        table.Remove(table.Add(NewFile("removed")));

        table.Release();
        table.Remove(share);
        EXPECT_FALSE(table.Add(NewFile("late")));
    }

    ShareTable table;
    table.Load("Restart.ini");
    EXPECT_EQ(table.PathOf(share), kept);
    EXPECT_FALSE(table.IDOf(m_Directory / "removed"));
}

TEST_F(FileShares, MissingAndDuplicateOnesAreDroppedFromTheFile)
{
    const Path file = NewFile("shared");
    const auto id = [](char digit) {
        return digit + std::string("0000000-0000-0000-0000-000000000000");
    };
    const std::string ini = (File::GetAltPaths().front() / "Stale.ini").c_str();
    test::Fill(ini,
               "[File Server]\nnonsense=x\n" + id('1') + "=" + file.c_str() + "\n" + id('2') + "="
                   + file.c_str() + "\n" + id('3') + "=/missing\n");

    ShareTable table;
    table.Load("Stale.ini");
    EXPECT_EQ(table.IDOf(file), UID(id('1').c_str()));
    EXPECT_EQ(table.PathOf(UID(id('2').c_str())), "");
    table.Release();
    EXPECT_THAT(test::Content(ini),
                testing::AllOf(HasSubstr("nonsense"), HasSubstr(id('1')),
                               testing::Not(HasSubstr(id('2'))), testing::Not(HasSubstr(id('3')))));
}

}
