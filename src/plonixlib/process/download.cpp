#include "process/download.h"

#include <zelk/calltrace.h>
#include <zelk/guarded.h>

namespace plonix {

std::optional<Download> AwaitDownload(Trigger ended,
                                      const std::function<std::shared_ptr<FileRequest>()>& start)
{
    _CallEntry here;

    struct Transfer {
        std::shared_ptr<FileRequest> request;
        std::optional<FileReceivedEvt> result;
    };
    Guarded<Transfer> transfer;

    Receiver receiver;
    FileReceivedEvt::AddHandler(&receiver, [&](const FileReceivedEvt& event) {
        if (const auto own = transfer.Lock(); event.request == own->request.get()) {
            own->result = event;
            ended.Signal();
        }
    });

    // Under the lock, because the download can end before `start` returns.
    transfer.With([&](Transfer& own) { own.request = start(); });
    ended.Wait();
    receiver.DisconnectAll();

    const Transfer last = transfer.Copy();
    last.request->Signal(0);
    return last.result ? std::optional(Download{*last.result, last.request}) : std::nullopt;
}

}
