#include <plonix/clientmessages.h>

#include <plonix/errors.h>
#include <plonix/wire.h>
#include <zelk/format.h>
#include <zelk/platform.h>

#include "versions.h"

namespace plonix {

String ClientConnectMsg::LogName() const
{
    return "{" + m_ID.ToString() + "} '" + m_Name + "'";
}

String ClientConnectMsg::DisplayAsString() const
{
    return SFormat("%s: {%s} Type %d  |  %s\r\n\tStarted %s  |  listening on %s", TypeName(),
                   m_ID.ToString().c_str(), m_ClientType, m_Name.c_str(),
                   m_Started.Format().c_str(), m_ListenAddress.c_str());
}

void ClientConnectMsg::Fields(Wire& wire)
{
    if (!version::IsEncrypted(wire.Version()))
        Exception::Throw("ClientConnectMsg", "Unpack", FarmErr::UnsupportedVersion,
                         "Plonix 2023.0-a8 and later use encrypted communication that is not "
                         "supported by older versions");

    wire(m_ID, m_ClientType, m_Started, m_ListenAddress, m_Name, m_Host, m_User, m_PublicKey);
}

String MasterInfoMsg::DisplayAsString() const
{
    return String(TypeName()) + ": " + m_MachineName + " (" + VER_STRING(m_Version)
        + m_ReleaseDate.Format(" - %Y-%m-%d) Started: ") + m_StartTime.Format();
}

void MasterInfoMsg::Fields(Wire& wire)
{
    wire(m_MachineName, m_StartTime, m_Version);
    if (!version::HasCurrentFormat(wire.Version())) {
        unsigned obsolete = 0;
        wire(obsolete, obsolete);
    }
    wire(m_Message, m_Administrate, m_ID);
    if (version::HasIdleTimeout(wire.Version()))
        wire(m_IdleTimeout);
    if (version::HasReleaseDate(wire.Version()))
        wire(m_ReleaseDate);
}

String ClientDisconnectMsg::DisplayAsString() const
{
    return String(TypeName()) + (m_Sleeping ? " ...sleep..." : " ...STOP...");
}

void ClientDisconnectMsg::Fields(Wire& wire)
{
    if (version::HasSleepingFlag(wire.Version()))
        wire(m_Sleeping);
}

void RequestFailedMsg::Fields(Wire& wire)
{
    wire(m_Reason);
}

}
