#pragma once

#include <plonix/message.h>
#include <zelk/ipaddress.h>
#include <zelk/path.h>

namespace plonix {

/// Asks the owner of a shared file to connect to `m_Peer` and send the file. The master routes it.
class FileRequestMsg : public MessageType<FileRequestMsg, "f9a46663-e8ae-4f7c-a859-79c18f129a12"> {
public:
    /// Serves the request from this program's shares, on a thread of its own.
    static void HandleRequest(const std::shared_ptr<FileRequestMsg>& request);

    String DisplayAsString() const override;

    UID m_Owner; ///< A client ID; null for the master.
    UID m_ShareID; ///< Null if the file is requested by its path.
    Path m_Path;
    IPPeer m_Peer;
    bool m_Follow = false; ///< Keep sending what is appended to the file.

protected:
    void Fields(Wire& wire) override;
};

}
