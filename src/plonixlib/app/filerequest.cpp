#include <plonix/filerequest.h>

#include <plonix/filemessages.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/log.h>

namespace plonix {
namespace {

constexpr int k_ReceiveBlockSize = 1 << 20;
constexpr std::chrono::milliseconds k_RequestStopCheck(250);

/// Returns a new name each time, because files of the same name can arrive at once.
Path NewIncomingFile(const Path& remotePath)
{
    constexpr int k_Longest = 200; // with the ID, at most 255 bytes

    const Path directory = File::GetTempDir() / "incoming";
    directory.MakeDir();
    return directory
        / (UID(/*generate=*/true).ToString() + "_" + remotePath.Dequote().Leaf().Left(k_Longest));
}

}

std::shared_ptr<FileRequest> FileRequest::Listen(FileRequestMsg& request, Timeout patience)
{
    _CallEntry here;

    const std::shared_ptr<FileRequest> thread(new FileRequest(request, patience), Retire);
    request.m_Peer = thread->m_Server.LocalPeer();
    LogInfo("FileRequest listening for download client on " + request.m_Peer.PeerAsString());

    thread->m_Self = thread;
    try {
        thread->Start();
    } catch (const Exception&) {
        thread->m_Self.reset();
        throw;
    }
    return thread;
}

FileRequest::FileRequest(const FileRequestMsg& request, Timeout patience)
    : Thread("FileRequest"),
      m_ConnectDeadline(SteadyClock::now() + patience.Duration())
{
    m_Result.clientID = request.m_Owner;
    m_Result.shareID = request.m_ShareID;
    m_Result.requested = request.m_Path;
    m_Result.request = this;
    m_Server.BeginUsing();
}

FileRequest::~FileRequest()
{
    if (!m_Result.localFile.Empty() && File::Exists(m_Result.localFile))
        File::Delete(m_Result.localFile);
}

bool FileRequest::Execute()
{
    _CallEntry here;

    if (!m_Server.Serve(&m_Connection, k_RequestStopCheck)) {
        if (SteadyClock::now() < m_ConnectDeadline)
            return true;
        ReportUnavailableOwner();
        m_Result.Trigger();
        return false;
    }

    LogStatus("Handling FileRequest from " + m_Connection.GetName());
    try {
        Receive();
    } catch (const Exception& e) {
        m_Result.status = e.Error();
        m_Result.statusText = e.Message();
        m_Result.osError = e.OSError();
        m_Result.detail = e.DebugMessage();
        LogError("Unable to receive file: " + e.Message());
    }
    m_Connection.CeaseUsing();
    m_Result.Trigger();
    return false;
}

void FileRequest::Receive()
{
    if (!WaitForData())
        Exception::Throw("FileRequest", "Receive", Err::EndOfStream, "The request was cancelled");

    // Only the header is read without polling first.
    m_Connection.SetReadLimit(std::chrono::seconds(5));
    InStream in(k_ReceiveBlockSize, /*binaryString=*/true);
    in.Attach(&m_Connection);
    in.Get(m_Result.status);
    if (m_Result.status == 0)
        ReceiveFile(in);
    else
        ReceiveError(in);
}

void FileRequest::ReceiveFile(InStream& in)
{
    in.Get(m_Result.remotePath);
    in.Get(m_Result.expectedSize);
    m_Result.localFile = NewIncomingFile(m_Result.remotePath);
    File file(m_Result.localFile, File::k_Rewrite);
    file.BeginUsing();

    FileReceivingEvt receiving;
    static_cast<FileReceivedEvt&>(receiving) = m_Result;
    receiving.Trigger();

    // The file is unbuffered, so that a follower sees each block at once.
    vector<unsigned char> block(k_ReceiveBlockSize);
    int count = in.Read(block.data(), static_cast<int>(in.DataAvailable()));
    do {
        file.Write(block.data(), count);
        m_Result.received += count;
    } while (WaitForData() && (count = m_Connection.Read(block.data(), k_ReceiveBlockSize)) > 0);

    if (m_Result.received < m_Result.expectedSize) {
        m_Result.status = Err::EndOfStream;
        m_Result.statusText = SFormat("Did not receive correct file size: got %llu, expected %llu",
                                      m_Result.received, m_Result.expectedSize);
        LogError(m_Result.statusText);
    }
}

void FileRequest::ReceiveError(InStream& in)
{
    if (m_Result.status == k_OwnerNotAvailable)
        return ReportUnavailableOwner();

    in.Get(m_Result.statusText);
    in.Get(m_Result.osError);
    in.Get(m_Result.detail);
    LogError(SFormat("Unable to receive file: Requested client reports:\n\tError %08x %s\n"
                     "\tOS error %d %s",
                     m_Result.status, m_Result.statusText.c_str(), m_Result.osError,
                     m_Result.detail.c_str()));
}

void FileRequest::ReportUnavailableOwner()
{
    m_Result.status = k_OwnerNotAvailable;
    m_Result.statusText = "Requested client is not available";
    LogError("Unable to receive file: " + m_Result.statusText);
}

bool FileRequest::WaitForData()
{
    while (IsRunning()) {
        if (m_Connection.Poll(k_RequestStopCheck))
            return true;
    }
    return false;
}

void FileRequest::Cleanup()
{
    LogInfo("FileRequest closing local socket " + m_Server.LocalPeer().PeerAsString());
    m_Server.CeaseUsing();
    m_Self.reset();
}

}
