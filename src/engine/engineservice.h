#pragma once

#include <zelk/namedpipe.h>

#include "servicetables.h"

namespace plonix {

/// The engine control service: follows the farm's engines, and carries out the requests that the
/// console program hands to it.
///
/// Messages are handled on the main thread and requests on the pipe thread.
class EngineService : public Receiver {
public:
    /// Starts listening.
    explicit EngineService(ToolApp& app);
    ~EngineService() override;

    void OnConnected();

private:
    void OnPipeClient(NamedPipe& connection);
    void ProcessCommand(const String& line);
    /// Returns false if there is no master, or if its engines do not arrive soon.
    bool WaitForEngines();

    Guarded<ServiceTables> m_Tables;
    std::condition_variable m_TablesChanged;
    NamedPipeServerThread m_Pipe; // last, because its handler uses the other members
};

}
