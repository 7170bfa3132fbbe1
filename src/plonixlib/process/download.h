#pragma once

#include <functional>
#include <optional>

#include <plonix/filerequest.h>
#include <zelk/trigger.h>

namespace plonix {

/// A download that has ended. Its local file exists as long as this object.
struct Download {
    FileReceivedEvt result;
    std::shared_ptr<FileRequest> request;
};

/// Calls `start` and blocks until the request that it returns has ended. Another thread can cancel
/// the download by signalling `ended`; the result is then empty.
std::optional<Download> AwaitDownload(Trigger ended,
                                      const std::function<std::shared_ptr<FileRequest>()>& start);

}
