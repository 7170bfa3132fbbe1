#include "process/download.h"

#include <zelk/calltrace.h>
#include <zelk/guarded.h>

namespace plonix {

std::optional<FileReceivedEvt>
AwaitDownload(Trigger ended, const std::function<std::shared_ptr<FileRequest>()>& start)
{
    _CallEntry here;

    struct Download {
        std::shared_ptr<FileRequest> request;
        std::optional<FileReceivedEvt> result;
    };
    Guarded<Download> download;

    Receiver receiver;
    FileReceivedEvt::AddHandler(&receiver, [&](const FileReceivedEvt& event) {
        if (const auto own = download.Lock(); event.request == own->request.get()) {
            own->result = event;
            ended.Signal();
        }
    });

    // Under the lock, because the download can end before `start` returns.
    download.With([&](Download& own) { own.request = start(); });
    ended.Wait();
    receiver.DisconnectAll();

    const Download last = download.Copy();
    last.request->Signal(0);
    return last.result;
}

}
