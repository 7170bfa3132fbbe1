#pragma once

#include <plonix/sequencedistributor.h>
#include <zelk/lazy.h>

namespace plonix {

/// Distributes a job that has a "Range" as a sequence, and runs a job without one once on every
/// engine of its pool that it does not exclude.
///
/// Setting "EngineUpdated" or "EngineRemoved" to an ID reports a change of that engine, and setting
/// "EngineUpdated" to the null ID one of any engines. The master does that itself; in other programs
/// the distributor follows the engine events.
///
/// Const members and those two reports are thread-safe; the job's owner serialises the rest.
class GenericDistributor : public SequenceDistributor {
public:
    ~GenericDistributor() override;

    /// True if the job has this distributor and no "Range".
    static bool RunsPerEngine(const Job& job);

    std::shared_ptr<Job> GetNextChildJob(Job& job, const Engine& engine) override;
    bool ChildJobStarted(Job& job, const Job& unit, const Engine& engine) override;
    String ChildJobFinished(Job& job, const Job& unit) override;

    bool HasBegun(const Job& job) const override;
    bool WorkAvailable(const Job& job) const override;
    bool IsReadyToSendWork(const Job& job, const Engine& engine) const override;
    bool MustWaitForJob(const Job& job, const Job& other) const override;
    float PercentDone(const Job& job) const override;
    String ReportStatus(const Job& job) const override;

    bool SetParameter(Job& job, const String& name, const String& value) override;

    void PackStatus(const Job& job, OutStream& out) const override;
    void UnpackStatus(Job& job, InStream& in, unsigned int version) override;
    void Copy(Job& job, const Job& source) override;
    bool ConvertChildToParent(Job& job, const Job& unit) override;

private:
    struct Engines {
        set<UID> waiting;
        set<UID> running;
        set<UID> done;
        set<UID> removed; // or excluded, while running; they get no second unit
        map<UID, UID> unitEngines; // from the ID of a running unit
        String selection; // the job's values by which the engines were chosen
        bool initialized = false;
        bool allDone = false;
        // Engines that a status block counted, but that this program does not know yet.
        unsigned int unmatchedPending = 0;
        unsigned int unmatchedFinished = 0; // only older programs do not list these

        bool Start(const UID& unit, const UID& engine);
        /// Returns what happened, for the log, or null if nothing did.
        const char* Update(const UID& engine, bool mustRun);
        void CleanupIDs();
    };

    /// Locks the engines, after choosing them anew if the job's pool or exclusions have changed.
    Guarded<Engines>::Hold InitializeIDs(const Job& job) const;
    void FollowEngineEvents(const Job& job) const;
    void EngineUpdated(const Job& job, const UID& id);
    void EngineRemoved(const Job& job, const UID& id);

    Lazy<Guarded<Engines>> m_Engines; // unused by a job with a range
    mutable std::atomic<bool> m_FollowsEvents = false;
};

}
