#pragma once

#include <memory>

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class EngineInfo;
class JobInfo;

/// The base of displays that follow one job or one engine. For the GUI thread only.
///
/// A watcher keeps its record alive. After the record has left the collection, the display keeps
/// what it showed last.
template <class Info>
class Watcher {
public:
    virtual ~Watcher();
    Watcher(const Watcher&) = delete;
    Watcher& operator=(const Watcher&) = delete;

    /// Follows a record, or nothing if it is null. Returns false if the watcher already does.
    /// Otherwise OnUpdate is called at the next tick at which the display is visible.
    bool SetTo(std::shared_ptr<Info> record);
    const std::shared_ptr<Info>& Watched() const { return m_Record; }
    /// Has OnUpdate called at the next tick.
    void MarkForUpdate() { m_Changed = true; }

    /// Marks the watchers of a record. The collections call this after each change.
    static void MarkChanged(const UID& id);
    static void MarkAll();
    /// Updates the marked watchers whose displays are visible. Called every 250 ms, and when other
    /// displays become visible.
    static void UpdateMarked();

protected:
    Watcher();

    /// Shows the record, which may be null.
    virtual void OnUpdate() = 0;
    /// Hidden displays return false and are updated when they are shown.
    virtual bool IsVisible() const { return true; }

private:
    std::shared_ptr<Info> m_Record;
    bool m_Changed = false;
};

using JobWatcher = Watcher<JobInfo>;
using EngineWatcher = Watcher<EngineInfo>;

extern template class Watcher<JobInfo>;
extern template class Watcher<EngineInfo>;

}
