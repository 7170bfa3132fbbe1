#pragma once

#include <memory>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class Message;

/// Sends the worker's messages to the master. The defaults use the Messenger; tests override them.
/// Thread-safe.
class MasterLink {
public:
    virtual ~MasterLink() = default;

    virtual void Send(const std::shared_ptr<Message>& message);
    virtual void SendFirst(const std::shared_ptr<Message>& message);
    /// True while the message waits in the send queue.
    virtual bool IsQueued(const UID& messageID) const;
};

}
