#pragma once

#include <plonix/handlerlist.h>

namespace plonix {

/// Applies the master's messages to the collections of the farm while the object exists. Create it
/// before any other handler of these messages, so that the others find the new data.
class FarmMessageHandlers : public Receiver {
public:
    FarmMessageHandlers();
    ~FarmMessageHandlers();

    /// Call these for the toolkit's connection events.
    void OnConnected();
    void OnDisconnected();
};

}
