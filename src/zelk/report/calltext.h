#pragma once

#include <zelk/calltrace.h>

namespace zelk {

/// One call as it stands in traces: "src/zelk/net/socket.cpp (85): Socket::Write".
String CallText(const _CallItem& call);

}
