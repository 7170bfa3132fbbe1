#include "process/outputserver.h"

#include <optional>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "process/functionthread.h"
#include "process/outputhistory.h"
#include "process/outputtext.h"

namespace plonix {

namespace {

constexpr unsigned int k_OldestViewerVersion = 0x30000000;
constexpr std::chrono::milliseconds k_ViewerAcceptWait(150);
constexpr std::chrono::seconds k_ViewerHeaderTimeout(5);
constexpr std::chrono::seconds k_ViewerWriteTimeout(10);

/// The first bytes from a viewer. Every platform of the farm is little-endian.
struct ViewerHeader {
    unsigned int version;
    OutputRequest request;
};
static_assert(sizeof(ViewerHeader) == 8);

std::optional<ViewerHeader> ReadViewerHeader(TCPSocket& viewer)
{
    if (!viewer.Poll(k_ViewerHeaderTimeout)) {
        LogWarning("Timed out connecting to: " + viewer.GetName());
        return std::nullopt;
    }

    ViewerHeader header;
    auto* const bytes = reinterpret_cast<unsigned char*>(&header);
    unsigned int total = 0;
    while (total < sizeof header && viewer.Poll(k_ViewerHeaderTimeout)) {
        const int count = viewer.Read(bytes + total, static_cast<int>(sizeof header - total));
        if (count == 0)
            break;
        total += count;
    }

    if (total == sizeof header)
        return header;
    if (total > 0)
        LogWarning("Timed out reading header from" + viewer.GetName()
                   + SFormat("(read %u bytes)", total));
    return std::nullopt;
}

std::optional<OutputRequest> ReadViewerRequest(TCPSocket& viewer)
{
    const std::optional<ViewerHeader> header = ReadViewerHeader(viewer);
    if (!header)
        return std::nullopt;
    if (header->version < k_OldestViewerVersion) {
        LogWarning(viewer.GetName() + SFormat(" sent invalid version ID: 0x%08X", header->version));
        return std::nullopt;
    }
    if (header->request != OutputRequest::New && header->request != OutputRequest::All) {
        LogWarning(viewer.GetName()
                   + SFormat(" sent invalid type request: %d", static_cast<int>(header->request)));
        return std::nullopt;
    }
    return header->request;
}

const char* RequestName(OutputRequest request)
{
    return request == OutputRequest::All ? "all" : "new";
}

void SendOldOutput(TCPSocket& viewer, OutputHistory& history, uint64 end)
{
    LogDebug("... Trying to send all old output");
    for (uint64 position = 0; position < end;) {
        const std::string part = history.Read(position).substr(0, end - position);
        WriteText(viewer, WithCRLF(part));
        position += part.size();
    }
    LogDebug("... Finished sending all old output");
}

void SendLiveOutput(TCPSocket& viewer, OutputHistory& history, uint64 position)
{
    for (std::string part; !(part = history.Read(position)).empty(); position += part.size())
        WriteText(viewer, part);
}

void ServeViewer(TCPSocket& viewer, OutputHistory& history, const String& title)
try {
    _CallEntry here;

    viewer.ExceptionLevel(LogLevel::Debug); // viewers come and go
    viewer.SetWriteLimit(k_ViewerWriteTimeout);
    const std::optional<OutputRequest> request = ReadViewerRequest(viewer);
    if (!request)
        return;
    LogInfo(SFormat("Accepted connection to watch %s output from ", RequestName(*request))
            + viewer.GetName());

    const OutputHistory::Size old = history.GetSize();
    WriteText(viewer, OutputHeader(title));
    if (request == OutputRequest::All)
        SendOldOutput(viewer, history, old.bytes);
    else
        WriteText(viewer, SFormat("Skipping %llu lines of output\r\n\r\n", old.lines));
    SendLiveOutput(viewer, history, old.bytes);
} catch (const Exception& e) {
    LogInfo("Stopped sending output to " + viewer.GetName() + ": " + e.Message());
}

void AcceptViewers(TCPSocketServer& server, const std::shared_ptr<OutputHistory>& history,
                   const String& title)
{
    _CallEntry here;

    while (!history->IsClosed()) {
        try {
            const auto viewer = std::make_shared<TCPSocket>();
            if (server.Serve(viewer.get(), k_ViewerAcceptWait))
                StartFunctionThread("OutputViewer", [=] { ServeViewer(*viewer, *history, title); });
        } catch (const Exception&) {
            Platform::Sleep(k_ViewerAcceptWait); // out of descriptors or threads
        }
    }
    LogDebug("OutputServer cleaning up");
}

}

OutputServer::OutputServer(const String& title) : m_History(std::make_shared<OutputHistory>())
{
    const auto server = std::make_shared<TCPSocketServer>();
    server->BeginUsing();
    m_Peer = server->LocalPeer().PeerAsString();
    m_Listener = StartFunctionThread("OutputServer", [server, history = m_History, title] {
        AcceptViewers(*server, history, title);
    });
}

OutputServer::~OutputServer()
{
    m_History->Close();
}

void OutputServer::Send(std::string_view lines)
{
    m_History->Append(lines);
}

void ConnectToOutput(TCPSocket& socket, const IPPeer& server, OutputRequest request)
{
    _CallEntry here;

    LogStatus(SFormat("Trying to connect to %s for %s output", server.PeerAsString().c_str(),
                      RequestName(request)));
    try {
        socket.Peer() = server;
        socket.BeginUsing();
        const ViewerHeader header{k_PlonixVersion, request};
        socket.Write(reinterpret_cast<const unsigned char*>(&header), sizeof header);
        LogDebug(SFormat("... Sent header 0x%08X", static_cast<unsigned int>(request)));
    } catch (const Exception&) {
        socket.Abort();
        socket.Peer().Reset();
        LogError("Unable to establish connection to output server " + server.PeerAsString());
        throw;
    }
}

}
