#pragma once

#include <functional>

#include <plonix/handlerlist.h>

namespace plonix {

/// Applies the master's messages to the collections of the farm while the object exists. Create it
/// before any other handler of these messages, so that the others find the new data.
class FarmMessageHandlers : public Receiver {
public:
    /// `restrictionsChanged` is called after a change of the master's restrictions.
    explicit FarmMessageHandlers(std::function<void()> restrictionsChanged = [] {});
    ~FarmMessageHandlers();

private:
    void ConnectJobs();
    void ConnectWork();
    void ConnectEngines();
    void ConnectSettings();

    std::function<void()> m_RestrictionsChanged;
};

}
