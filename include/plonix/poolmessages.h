#pragma once

#include <plonix/message.h>

/// The messages that read and change the farm's pools of engines.
namespace plonix {

/// Answered with one PoolMsg that holds every pool.
class GetPoolsMsg : public MessageType<GetPoolsMsg, "a701bb13-1dff-45fc-b571-e45d763840b3"> {};

/// Adds or renames pools.
class PoolMsg : public MessageType<PoolMsg, "4098f5da-bf24-45ff-92cd-bcc5c8fa8323"> {
public:
    map<UID, String> m_Pools; ///< Names by pool ID.

protected:
    void Fields(Wire& wire) override;
};

class DeletePoolMsg
    : public MessageType<DeletePoolMsg, "a4ddfd58-ea38-4436-8ca2-65e50ba628ad", IDMessage> {};

}
