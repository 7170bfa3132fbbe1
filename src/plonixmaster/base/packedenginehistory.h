#pragma once

#include <optional>
#include <string>

#include <plonix/engine.h>

namespace plonix {

/// An EngineHistory in two blocks of memory. A farm keeps hundreds of elements for each engine; one
/// allocation for each would take more space, and would keep the pages around it from being freed.
///
/// Not thread-safe.
class PackedEngineHistory {
public:
    PackedEngineHistory() = default;
    explicit PackedEngineHistory(const EngineHistory& history);

    /// See EngineHistory::Push.
    void Push(const EngineHistoryElement& element, uint64 maximum);

    EngineHistory Unpack() const;
    std::optional<EngineHistoryElement> Newest() const;
    /// Compares the times as they were recorded, without the correction for another clock.
    bool Contains(const EngineHistoryElement& element) const;

private:
    struct Head {
        Time time;
        UID id;
        size_t textSize;
    };

    void DropOldest(size_t count);

    vector<Head> m_Heads;
    std::string m_Texts; // in the same order
};

}
