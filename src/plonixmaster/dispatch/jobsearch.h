#pragma once

#include "dispatch/jobtests.h"

namespace plonix {

/// Chooses the jobs for the engines of one pass.
///
/// An engine walks a list of candidates from the highest priority down. Unless somebody reads the
/// log about the engine, that list leaves out the jobs that are certain to be refused.
///
/// Not thread-safe.
class JobSearch {
public:
    explicit JobSearch(Pass& pass) : m_Pass(pass) {}

    /// Searches the engine's own jobs, then its pools in their order, then the jobs without a pool.
    Choice FindJobForEngine(const EngineVisit& visit, int queue);
    /// Takes in the changes that an attempt to send the latest choice has made to its job.
    void Reconsider(JobRow& row);

private:
    enum class Selection { All, Startable, StartableWithoutCores };

    /// Small, so that a walk past jobs that do not fit reads little memory.
    struct Candidate {
        Needs needs;
        int priority; // effective
        JobRow* row;
        unsigned int kind; // its number in m_Kinds
        bool alwaysVisited; // has a reader in the log, or ends the walk

        bool operator<(const Candidate& other) const;
    };

    using Candidates = vector<Candidate>;

    Choice FindWorkInPool(const EngineVisit& visit, const JobRows::ListKey& key);
    Choice Walk(const EngineVisit& visit, const Candidates& candidates);
    void LogPausedJobs(const Candidates& candidates);
    Choice Examine(const EngineVisit& visit, const Candidate& candidate, const Choice& best);
    bool JobIsLessRecentlySent(const JobRow& candidate, const JobRow& best);
    Selection SelectionFor(const EngineVisit& visit) const;
    Candidates Select(const vector<JobRow*>& rows, Selection selection);
    unsigned int KindNumber(const JobRow& row);

    Pass& m_Pass;
    map<JobRows::ListKey, map<Selection, Candidates>> m_Candidates;
    map<JobKind, unsigned int> m_Kinds; // numbered from 0

    // Of the latest walk
    JobRows::ListKey m_LatestKey;
    vector<bool> m_RefusedKinds;
};

}
