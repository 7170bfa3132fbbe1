#pragma once

#include <zelk/calltrace.h>

namespace zelk {

/// Formats one frame of a trace: "src/zelk/net/socket.cpp (85): Socket::Write".
String CallText(const _CallItem& call);

}
