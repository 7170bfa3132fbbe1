#pragma once

#include <atomic>
#include <optional>

#include <zelk/path.h>
#include <zelk/thread.h>
#include <zelk/trigger.h>

namespace plonix {
using namespace zelk;

/// Deletes the old output of units once an hour, and the directories that this leaves empty. Skips
/// symbolic links.
///
/// Thread-safe.
class CleanupThread final : public Thread {
public:
    /// With `fixedDays`, SetDays is ignored. The caller starts the thread.
    explicit CleanupThread(std::optional<unsigned int> fixedDays);
    /// Stops the thread and waits for it.
    ~CleanupThread() override;

    /// Sets the age at which files are deleted; 0 means never.
    void SetDays(unsigned int days);
    /// Makes one pass on the calling thread. Other programs can share the log directory, so this
    /// touches only "WorkLogs" in it.
    void CleanUp(const Path& logDirectory, const Time& now) const;

private:
    bool Execute() override;
    bool OnException(const Exception*) override { return true; }

    void ApplyDays(unsigned int days);
    void CleanupFolder(const Path& folder, const Time& cutoff) const;
    bool IsStopping() const { return m_Stop.Wait(0); }

    const bool m_FollowsMaster;
    std::atomic<unsigned int> m_Days = 0;
    Trigger m_Stop{/*autoReset=*/false};
};

}
