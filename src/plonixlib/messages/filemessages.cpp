#include <plonix/filemessages.h>

#include <plonix/wire.h>

namespace plonix {

String FileRequestMsg::DisplayAsString() const
{
    const String file = m_ShareID ? "ID {" + m_ShareID.ToString() + "}" : "Path '" + m_Path + "'";
    return "FileRequest: Client {" + m_Owner.ToString() + "} " + file + " Peer ("
        + m_Peer.PeerAsString() + ")" + (m_Follow ? " Follow Mode" : "");
}

void FileRequestMsg::Fields(Wire& wire)
{
    Wire::Block block(wire, /*revision=*/1);
    block(m_Owner, m_ShareID, m_Path, m_Peer);
    if (block.HasMore())
        block(m_Follow);
}

}
