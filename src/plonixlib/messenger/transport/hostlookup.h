#pragma once

#include <future>
#include <optional>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Returns the dotted-decimal address; nothing if the host is unknown.
using HostLookup = std::future<std::optional<String>>;

/// Resolves a host name on a thread of its own. A lookup can take many seconds and cannot be
/// interrupted, but the result may be destroyed at any time.
HostLookup LookUpHost(const String& host);

}
