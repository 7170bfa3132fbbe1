#pragma once

#include <functional>
#include <optional>

#include <plonix/filerequest.h>
#include <zelk/trigger.h>

namespace plonix {

/// Calls `start` and blocks until the request that it returns has ended. Another thread can cancel
/// the download by signalling `ended`; the result is then empty.
std::optional<FileReceivedEvt>
AwaitDownload(Trigger ended, const std::function<std::shared_ptr<FileRequest>()>& start);

}
