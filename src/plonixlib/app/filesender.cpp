#include "app/filesender.h"

#include <plonix/filemessages.h>
#include <zelk/calltrace.h>
#include <zelk/followedfile.h>
#include <zelk/log.h>
#include <zelk/outstream.h>

namespace plonix {
namespace {

constexpr int k_SendBlockSize = 1 << 20;
constexpr std::chrono::milliseconds k_FollowInterval(500);

template <class... Field>
void SendFields(TCPSocket& socket, const Field&... fields)
{
    OutStream out;
    out.Attach(&socket);
    (out.Put(fields), ...);
    out.Detach();
}

}

void FileSender::Send(const Path& file, const FileRequestMsg& request)
{
    std::unique_ptr<FileSender> sender(new FileSender(file, request));
    sender->Start();
    static_cast<void>(sender.release());
}

FileSender::FileSender(const Path& file, const FileRequestMsg& request)
    : Thread("FileServer::SendThread"),
      m_Path(file),
      m_Requested(request.m_Path.Empty() ? Path(request.m_ShareID.ToString()) : request.m_Path),
      m_Follow(request.m_Follow),
      m_Socket(request.m_Peer),
      m_Buffer(k_SendBlockSize)
{
    DeleteAtEnd();
}

bool FileSender::Execute()
{
    try {
        Transfer();
    } catch (const SocketException&) {
        LogWarning("File transfer send attempt was aborted because of the socket exception.");
    } catch (const Exception&) {
        // An error report would be stored as file data. The receiver notices the missing bytes.
        LogWarning("File was only partially written when the exception occurred.");
    }
    return false;
}

void FileSender::Transfer()
{
    _CallEntry here;

    LogStatus("Serving '" + m_Path + "' to '" + m_Socket.GetName()
              + (m_Follow ? "' Follow Mode" : "'"));
    m_Socket.BeginUsing();
    if (!SendHeader())
        return;
    while (IsRunning() && SendNextBlock()) {}
}

bool FileSender::SendHeader()
{
    int64 size = 0;
    try {
        if (m_Path.Empty())
            Exception::Throw("FileServer", "Send", Err::NotOpened,
                             "This machine does not share the file: " + m_Requested);
        m_File = m_Follow ? std::make_unique<FollowedFile>(m_Path) : std::make_unique<File>(m_Path);
        m_File->BeginUsing();
        size = m_File->Size();
    } catch (const Exception& e) {
        SendFields(m_Socket, e.Error(), e.Message(), e.OSError(), e.DebugMessage());
        return false;
    }
    SendFields(m_Socket, 0, m_Path, size);
    return true;
}

bool FileSender::SendNextBlock()
{
    const int count = m_File->Read(m_Buffer.data(), k_SendBlockSize);
    // The receiver never writes, so the socket becomes readable only when it closes.
    if (count <= 0)
        return m_Follow && !m_Socket.Poll(k_FollowInterval);
    m_Socket.Write(m_Buffer.data(), count);
    return true;
}

}
