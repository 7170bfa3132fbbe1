#pragma once

#include <plonix/message.h>
#include <plonix/query.h>

/// The messages with which a client asks about jobs and engines and subscribes to changes.
namespace plonix {

/// Answered with the jobs, between StartJobInfoMsg and EndJobInfoMsg.
class GetJobInfoMsg : public MessageType<GetJobInfoMsg, "b0c78a0f-2762-468d-ba8d-caacb42139b5"> {
public:
    void AddID(const UID& id) { m_IDs.push_back(id); }
    /// Replaces the list with UID::Full, which stands for all IDs.
    void AddAll() { m_IDs = vector<UID>{UID::Full}; }
    String DisplayAsString() const override;

    vector<UID> m_IDs;
    bool m_Work = false; ///< Also send the running units.
    bool m_History = false; ///< Also send the history, possibly after the end of the answer.

protected:
    void Fields(Wire& wire) override;
};

/// Answered with the engines, between StartEngineInfoMsg and EndEngineInfoMsg.
class GetEngineInfoMsg
    : public MessageType<GetEngineInfoMsg, "3d1dc211-048e-4475-ae99-7a3b1c12e076", GetJobInfoMsg> {
public:
    String DisplayAsString() const override;

    bool m_Options = false; ///< Also send the per-product options.

protected:
    void Fields(Wire& wire) override;
};

/// Answered like GetJobInfoMsg, with the jobs that match.
class QueryJobsMsg : public MessageType<QueryJobsMsg, "69ab1857-759a-4ccd-90a0-261f1f542e8f"> {
public:
    void Fill(const Query& query) { m_Query = query; }

    Query m_Query;

protected:
    void Fields(Wire& wire) override;
};

class StartJobInfoMsg
    : public MessageType<StartJobInfoMsg, "bc5bf087-ce58-4313-a421-97d5e0bd6c1c"> {};

class EndJobInfoMsg : public MessageType<EndJobInfoMsg, "66611f00-2c67-4e3b-acc4-bcc11c72cdac"> {};

class StartEngineInfoMsg
    : public MessageType<StartEngineInfoMsg, "c2758011-1e0b-4213-86bf-d7c70eabb1bf"> {};

class EndEngineInfoMsg
    : public MessageType<EndEngineInfoMsg, "e1c8817c-b814-47d5-a248-1423ce5b7430"> {};

/// Subscribes to the changes of the listed jobs. Not answered.
class FollowJobMsg : public MessageType<FollowJobMsg, "a9963025-98d6-4399-a254-b21cb8b14f1c"> {
public:
    void AddID(const UID& id) { m_IDs.push_back(id); }

    vector<UID> m_IDs;
    bool m_Follow = true; ///< False ends the subscription.

protected:
    void Fields(Wire& wire) override;
};

class FollowEngineMsg
    : public MessageType<FollowEngineMsg, "5a906a9c-b6e1-4798-bead-860f8e7a85cb", FollowJobMsg> {};

/// Subscribes by the type IDs of events, and of messages that the master relays.
class NotifyOnEventMsg
    : public MessageType<NotifyOnEventMsg, "cbc383c9-2a60-48fd-9eb4-d9dafcf1c54a", FollowJobMsg> {
public:
    /// Appends the types that a client needs to follow the state of the whole farm.
    void AddAll();
};

}
