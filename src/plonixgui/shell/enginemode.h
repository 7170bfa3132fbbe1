#pragma once

namespace plonix {

// See also Reconnect and EnterEngineMode in farm/windows.h.

/// In engine mode, the worker of this machine can ask the client to quit. This ends that.
void StopEngineModePipe();

}
