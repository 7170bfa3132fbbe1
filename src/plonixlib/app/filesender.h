#pragma once

#include <zelk/file.h>
#include <zelk/socket.h>
#include <zelk/thread.h>

namespace plonix {
using namespace zelk;

class FileRequestMsg;

/// The thread that connects to a FileRequest and sends it one file.
///
/// It sends a status of 0, the path, the size and then the bytes until it closes the connection. If
/// the file cannot be opened, it sends the error number, the message, the OS error and a detail.
class FileSender final : public Thread {
public:
    /// Returns at once; the thread deletes itself.
    static void Send(const Path& file, const FileRequestMsg& request);

private:
    FileSender(const Path& file, const FileRequestMsg& request);

    bool Execute() override;
    void Transfer();
    /// Returns false if it sent an error instead.
    bool SendHeader();
    /// Returns false when the transfer is over.
    bool SendNextBlock();

    const Path m_Path; // empty if the requested file is not shared
    const String m_Requested;
    const bool m_Follow;
    std::unique_ptr<File> m_File;
    TCPSocket m_Socket;
    vector<unsigned char> m_Buffer;
};

}
