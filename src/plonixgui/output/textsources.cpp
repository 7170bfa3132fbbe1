#include "output/textsources.h"

#include <plonix/fileevents.h>
#include <plonix/filerequest.h>
#include <plonix/fileserver.h>
#include <plonix/handlerlist.h>
#include <plonix/job.h>
#include <zelk/followedfile.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/socket.h>

namespace plonix {
namespace {

constexpr int k_BlockSize = 1 << 16;
constexpr Timeout k_Wait = std::chrono::milliseconds(250);

/// Returns false if there is nothing to read now.
bool Append(String& text, Stream::Transport& from)
{
    char block[k_BlockSize];
    const int count = from.Read(reinterpret_cast<unsigned char*>(block), k_BlockSize);
    text += std::string_view(block, std::max(count, 0));
    return count > 0;
}

class FileSource : public TextSource {
public:
    explicit FileSource(const Path& path) : m_File(path) {}

    bool Read(String& text) override
    {
        if (!m_File.IsUsable())
            m_File.BeginUsing();
        if (!Append(text, m_File))
            Platform::Sleep(k_Wait);
        return true;
    }

private:
    FollowedFile m_File;
};

class WorkOutput : public TextSource {
public:
    WorkOutput(std::shared_ptr<Job> work, const String& command)
        : m_Work(std::move(work)),
          m_Command(command)
    {
    }

    bool Read(String& text) override
    {
        if (!m_Socket.IsUsable()) {
            m_Work->ProcessCommand(m_Command, &m_Socket);
            if (!m_Socket.IsUsable()) {
                text += "This product does not show its output";
                return false;
            }
        }
        if (!m_Socket.Poll(k_Wait) || Append(text, m_Socket))
            return true;
        LogInfo("Output server closed the connection we were watching");
        return false;
    }

private:
    const std::shared_ptr<Job> m_Work;
    const String m_Command;
    TCPSocket m_Socket;
};

class SharedFile : public TextSource, private Receiver {
public:
    SharedFile(const UID& owner, const UID& share, bool follow)
        : m_Owner(owner),
          m_Share(share),
          m_Follow(follow)
    {
    }

    ~SharedFile() override
    {
        DisconnectAll();
        if (const auto request = m_Transfer.Lock()->request)
            request->Signal(0);
    }

    bool Read(String& text) override
    {
        if (!m_Transfer.Lock()->request)
            Request();
        const Transfer transfer = m_Transfer.Copy();
        if (transfer.file && Append(text, *transfer.file))
            return true;
        if (!transfer.ended) {
            Platform::Sleep(k_Wait);
            return true;
        }
        // The owner never ends a file that it follows, except when it stops itself.
        const String reason = transfer.error.Empty() && m_Follow
            ? String("The connection to the owner of this file has ended")
            : transfer.error;
        if (!text.Empty() && !reason.Empty())
            text += k_NL; // the file broke off in the middle of a line
        text += reason;
        return false;
    }

private:
    struct Transfer {
        std::shared_ptr<FileRequest> request;
        std::shared_ptr<File> file; // null until the owner has answered
        bool ended = false;
        String error;
    };

    void Request()
    {
        FileReceivingEvt::AddHandler(this, [this](FileReceivingEvt& event) {
            const auto transfer = m_Transfer.Lock();
            if (event.request != transfer->request.get())
                return;
            const auto file = std::make_shared<File>(event.localFile);
            file->BeginUsing();
            File::Delete(event.localFile); // it stays readable
            transfer->file = file;
        });
        FileReceivedEvt::AddHandler(this, [this](FileReceivedEvt& event) {
            const auto transfer = m_Transfer.Lock();
            if (event.request != transfer->request.get())
                return;
            transfer->ended = true;
            if (event.status == 0)
                return;
            LogWarning("Attempt to download log file failed:\n\t" + event.requested + "\n\t"
                       + event.statusText + " (" + event.detail + ")");
            transfer->error =
                "Could not download requested log file\n" + event.statusText + "\n" + event.detail;
        });
        // Under the lock, because the file can arrive before the function returns.
        m_Transfer.With([this](Transfer& transfer) {
            transfer.request = FileServer::Request(m_Owner, m_Share, m_Follow);
        });
    }

    const UID m_Owner;
    const UID m_Share;
    const bool m_Follow;
    Guarded<Transfer> m_Transfer;
};

}

std::unique_ptr<TextSource> ReadFile(const Path& file)
{
    return std::make_unique<FileSource>(file);
}

std::unique_ptr<TextSource> ReadWorkOutput(std::shared_ptr<Job> work, const String& command)
{
    return std::make_unique<WorkOutput>(std::move(work), command);
}

std::unique_ptr<TextSource> ReadSharedFile(const UID& owner, const UID& share, bool follow)
{
    return std::make_unique<SharedFile>(owner, share, follow);
}

}
