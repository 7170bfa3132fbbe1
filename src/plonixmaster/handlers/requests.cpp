// Requests that the master passes on to other programs.

#include <plonix/clientmessages.h>
#include <plonix/filemessages.h>
#include <plonix/filerequest.h>
#include <plonix/machinemessages.h>
#include <zelk/log.h>
#include <zelk/outstream.h>
#include <zelk/process.h>
#include <zelk/socket.h>

#include "farm/farm.h"
#include "handlers/handlers.h"

namespace plonix {
namespace {

void OnLogDumpMsg(Farm& farm, const std::shared_ptr<LogDumpMsg>& message, const Client&)
{
    farm.host.SendToAll(message, Host::Audience::Everyone);
}

/// Ends the requester's wait for a file that will not come.
void ReportOwnerNotAvailable(const IPPeer& requester)
{
    TCPSocket socket(requester);
    socket.BeginUsing();
    OutStream out;
    out.Attach(&socket);
    out.Put(FileRequest::k_OwnerNotAvailable);
    out.Flush();
}

void OnFileRequestMsg(Farm& farm, const std::shared_ptr<FileRequestMsg>& request,
                      const Client& client)
{
    _CallEntry here;

    // The requester may not know the address under which others reach it.
    if (client)
        request->m_Peer.SetAddress(client->Address(), /*hostToNetwork=*/false);

    if (!request->m_Owner) {
        FileRequestMsg::HandleRequest(request);
    } else if (const Client owner = farm.host.FindClient(request->m_Owner)) {
        LogInfo("Forwarding FileRequest from " + NameOf(client) + " ("
                + request->m_Peer.PeerAsString() + ") to " + owner->Name());
        farm.host.SendTo(owner, request);
    } else {
        LogInfo("FileRequest from " + NameOf(client) + " could not find a client ID "
                + request->m_Owner.ToString());
        ReportOwnerNotAvailable(request->m_Peer);
    }
}

void ExecuteOnMaster(const String& command)
{
    LogDebug("Executing the following command on the master:  " + command);
    try {
        const Process unwatched(command, Process::k_ShowWindow);
    } catch (const Exception&) {
        // Already logged. The other nodes still get the command.
    }
}

void ExecuteOnClient(Farm& farm, const UID& node, const String& command, const String& requester)
{
    const Client target = farm.host.FindClient(node);
    if (!target) {
        return LogDebug(requester + " asked to execute command on client " + node.ToString()
                        + " machine, but we have no record of that client");
    }

    LogDebug(requester + " has asked to execute command on client " + target->Name());
    const auto order = ExecuteCommandMsg::Create();
    order->m_IDs = {node};
    order->m_Command = command;
    farm.host.SendTo(target, order);
}

void OnExecuteCommandMsg(Farm& farm, const std::shared_ptr<ExecuteCommandMsg>& message,
                         const Client& client)
{
    _CallEntry here;

    LogSystem(NameOf(client) + " requesting to execute provided command on specific node(s)");
    for (const UID& node : message->m_IDs) {
        if (node)
            ExecuteOnClient(farm, node, message->m_Command, NameOf(client));
        else
            ExecuteOnMaster(message->m_Command);
    }
}

}

void InstallRequestHandlers(Farm& farm)
{
    farm.handlers.Add(Route::Primary, OnLogDumpMsg);
    farm.handlers.Add(Route::Primary, OnFileRequestMsg);
    farm.handlers.Add(Route::Primary, OnExecuteCommandMsg);
}

}
