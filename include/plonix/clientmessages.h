#pragma once

#include <plonix/clienttype.h>
#include <plonix/message.h>
#include <zelk/ipaddress.h>
#include <zelk/time.h>

/// The messages that open, maintain and close the connection between a client and the master.
namespace plonix {

/// A client's first message. The master keeps it as its record of the client.
class ClientConnectMsg
    : public MessageType<ClientConnectMsg, "686cac19-9d9a-4872-bf13-9774fa219e98"> {
public:
    const UID& ID() const { return m_ID; }
    int ClientType() const { return m_ClientType; }
    const String& Name() const { return m_Name; }
    const String& Host() const { return m_Host; }
    const String& User() const { return m_User; }
    unsigned Address(bool hostOrder = false) const { return m_Address.Address(hostOrder); }
    String AddressAsString() const { return m_Address.AddressAsString(); }

    /// "{ID} 'name'": how log lines refer to the client.
    String LogName() const;
    String DisplayAsString() const override;

    UID m_ID; ///< New for each run of a program, except that a worker uses its engine's ID.
    int m_ClientType = k_OrdinaryClient;
    Time m_Started;
    String m_ListenAddress; ///< "tcp://host:port", where the client receives.
    String m_Name;
    String m_Host;
    String m_User;
    String m_PublicKey; ///< The client's CURVE key, as 40 Z85 characters.

    IPAddress m_Address; ///< Not sent: the master resolves it from m_ListenAddress.

protected:
    void Fields(Wire& wire) override;
};

/// The master's first answer. A client counts as connected once it has arrived.
class MasterInfoMsg : public MessageType<MasterInfoMsg, "4339acc9-278d-4d7c-a9b3-39a2bfd9ab16"> {
public:
    String DisplayAsString() const override;

    String m_MachineName;
    Time m_StartTime;
    unsigned m_Version = 0;
    Time m_ReleaseDate;
    String m_Message; ///< The welcome message.
    unsigned m_Administrate = 0; ///< The code of the administrator password; 0 if none is set.
    UID m_ID; ///< The master's machine ID.
    unsigned m_IdleTimeout = 0; ///< In minutes.

protected:
    void Fields(Wire& wire) override;
};

/// Sent by a client and echoed by the master.
class KeepAliveMsg : public MessageType<KeepAliveMsg, "3c5d3976-fae0-4608-93b6-408600a3d51d"> {};

/// Ends the connection, from either side.
class ClientDisconnectMsg
    : public MessageType<ClientDisconnectMsg, "f9680b90-7e54-44db-bb4e-03ddc93053b4"> {
public:
    String DisplayAsString() const override;

    bool m_Sleeping = false; ///< The client leaves because its machine goes to sleep.
    /// The master's own messenger reports that it has lost the client. Not sent.
    bool m_ConnectionLost = false;

protected:
    void Fields(Wire& wire) override;
};

/// To the master: shut the whole farm down. From the master: exit.
class ShutdownMsg : public MessageType<ShutdownMsg, "a5da7ef2-1369-4456-b357-f69f29f65ccb"> {};

class RequestFailedMsg
    : public MessageType<RequestFailedMsg, "8c77092a-e2c1-44fd-9bc7-83b3768b6a4f"> {
public:
    void Fill(const String& reason) { m_Reason = reason; }

    String m_Reason;

protected:
    void Fields(Wire& wire) override;
};

}
