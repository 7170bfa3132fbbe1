#include "download.h"

#include <plonix/fileevents.h>
#include <plonix/fileserver.h>
#include <plonix/messenger.h>
#include <zelk/calltrace.h>
#include <zelk/console.h>
#include <zelk/log.h>

#include "tools/output.h"

namespace plonix {
namespace {

enum class Extent { Current, Follow };

/// Copies the local file that the file server fills to standard output.
class Download final : public FollowUp, public Receiver {
public:
    /// `file` is a share ID or a path on the engine.
    Download(ToolApp& app, const KnownEngine& engine, const String& file, Extent extent)
        : m_App(app),
          m_Engine(engine.record.ID()),
          m_File(file),
          m_Follow(extent == Extent::Follow)
    {
        FileReceivingEvt::AddHandler(this, &Download::OnReceiving);
        FileReceivedEvt::AddHandler(this, &Download::OnReceived);
    }

    ~Download() override { DisconnectAll(); }

    void Ask() override;
    void Poll() override;

private:
    struct Transfer {
        const FileRequest* request = nullptr; // the first that the engine has answered
        std::shared_ptr<File> file; // read only by the main thread
        uint64 size = 0;
        String error;
    };

    // These run on the receiving thread.
    void OnReceiving(FileReceivingEvt& event);
    void OnReceived(FileReceivedEvt& event);

    void CopyNewData(File& file);

    ToolApp& m_App;
    const UID m_Engine;
    const String m_File;
    const bool m_Follow;
    Guarded<Transfer> m_Transfer;
    uint64 m_Written = 0;
};

void Download::Ask()
{
    // Once it has begun, the transfer does not depend on the master.
    if (m_Transfer.Lock()->request)
        return;

    if (UID share; share.FromString(m_File))
        FileServer::Request(m_Engine, share, m_Follow);
    else
        FileServer::Request(m_Engine, Path(m_File), m_Follow);
}

void Download::OnReceiving(FileReceivingEvt& event)
{
    LogStatus("Beginning to receive file {" + event.shareID.ToString() + "}: " + event.localFile);
    const auto file = std::make_shared<File>(event.localFile);
    file->BeginUsing();
    // Otherwise it would stay behind if the program is killed.
    File::Delete(event.localFile);

    m_Transfer.With([&](Transfer& transfer) {
        if (!transfer.request)
            transfer = {event.request, file, event.expectedSize, transfer.error};
    });
    Messenger::InterruptWait();
}

void Download::OnReceived(FileReceivedEvt& event)
{
    if (event.status != 0) {
        const Path& path = event.remotePath.Empty() ? event.requested : event.remotePath;
        String error =
            "Error: Attempt to download file failed\n\t" + path + "\n\t" + event.statusText;
        if (!event.detail.Empty())
            error += "\n\t(" + event.detail + ")";

        const auto transfer = m_Transfer.Lock();
        if (!transfer->request || transfer->request == event.request)
            transfer->error = error;
    }
    Messenger::InterruptWait();
}

void Download::Poll()
{
    const Transfer transfer = m_Transfer.Copy();
    if (!transfer.error.Empty()) {
        LogError(transfer.error);
        PrintLine(transfer.error);
        return m_App.Finish(k_ExitFailure);
    }
    if (!transfer.file)
        return;

    CopyNewData(*transfer.file);
    if (!m_Follow && m_Written >= transfer.size)
        m_App.Finish();
    else if (IsOutputPipeClosed()) // a quiet file would never cause a write error
        m_App.Finish(k_ExitFailure);
}

void Download::CopyNewData(File& file)
{
    _CallEntry here;

    unsigned char block[1 << 16];
    for (int count; m_App.Running() && (count = file.Read(block, sizeof block)) > 0;) {
        stdOut.Write(block, count);
        m_Written += count;
    }
}

/// Returns null, and ends the run, if a pattern or a name has matched several engines.
std::unique_ptr<FollowUp> StartDownload(ToolApp& app, const SelectedEngines& engines,
                                        const String& file, Extent extent)
{
    if (engines.size() > 1) {
        Print(RefuseSeveralDownloads().output);
        app.Finish(k_ExitFailure);
        return nullptr;
    }
    if (extent == Extent::Follow)
        app.RunUntilStopped();
    return std::make_unique<Download>(app, engines.front(), file, extent);
}

String HistoryLogOf(const SelectedEngines& engines)
{
    return engines.front().record.SharedHistoryLog().ToString();
}

}

std::unique_ptr<FollowUp> StartDownloadFile(ToolApp& app, const EngineRequest& request,
                                            const SelectedEngines& engines)
{
    return StartDownload(app, engines, request.parameter, Extent::Current);
}

std::unique_ptr<FollowUp> StartFollowFile(ToolApp& app, const EngineRequest& request,
                                          const SelectedEngines& engines)
{
    return StartDownload(app, engines, request.parameter, Extent::Follow);
}

std::unique_ptr<FollowUp> StartDownloadLog(ToolApp& app, const EngineRequest&,
                                           const SelectedEngines& engines)
{
    return StartDownload(app, engines, HistoryLogOf(engines), Extent::Current);
}

std::unique_ptr<FollowUp> StartFollowLog(ToolApp& app, const EngineRequest&,
                                         const SelectedEngines& engines)
{
    return StartDownload(app, engines, HistoryLogOf(engines), Extent::Follow);
}

Refusal RefuseSeveralDownloads()
{
    LogError("Engine can only download files from one machine at a time.");
    return {"Error: You can only download or follow a file from one Engine at a time\n\n"};
}

}
