#pragma once

#include <memory>

#include <plonix/clock.h>
#include <plonix/fileevents.h>
#include <zelk/socket.h>
#include <zelk/thread.h>

namespace plonix {

class FileRequestMsg;

/// The thread that receives one requested file. It waits for the owner to connect, stores the file
/// in "incoming" in the temporary directory, triggers FileReceivedEvt and ends.
///
/// Each request has a local file of its own, which is deleted with the last pointer to the request.
/// To keep the file, move it elsewhere.
///
/// `Signal(0)` cancels the request; no event is triggered if the owner has not connected by then.
/// The object stays alive while its thread runs. Thread-safe.
class FileRequest final : public Thread {
public:
    /// The status if the owner is not connected to the master, or does not connect to the request.
    static constexpr int k_OwnerNotAvailable = -1;

    /// Starts listening for the file that `request` names, and stores the address in its `m_Peer`.
    /// The request fails if the owner does not connect within `patience`.
    static std::shared_ptr<FileRequest> Listen(FileRequestMsg& request,
                                               Timeout patience = std::chrono::minutes(1));

    ~FileRequest() override;

private:
    FileRequest(const FileRequestMsg& request, Timeout patience);

    bool Execute() override;
    void Cleanup() override;

    void Receive();
    void ReceiveFile(InStream& in);
    void ReceiveError(InStream& in);
    void ReportUnavailableOwner();
    /// Returns false if the thread is asked to stop first.
    bool WaitForData();

    const TimePoint m_ConnectDeadline;
    TCPSocketServer m_Server;
    TCPSocket m_Connection;
    FileReceivedEvt m_Result;
    std::shared_ptr<FileRequest> m_Self;
};

}
