#pragma once

#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix::Clients {
using namespace zelk;

/// A thread-safe set of IDs, each of which is taken once.
class ToRead {
public:
    void Push(const UID& id) { m_IDs.Lock()->insert(id); }
    /// Removes the ID. Returns whether it was in the set.
    [[nodiscard]] bool Take(const UID& id) { return m_IDs.Lock()->erase(id) > 0; }

private:
    Guarded<set<UID>> m_IDs;
};

}
