#pragma once

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/progress.h>
#include <zelk/guarded.h>

namespace plonix {

/// Splits one image into the slices 1 to "Slices". When all of them have finished it hands out the
/// stitch, slice 0, which joins them.
///
/// A slice count that is not usable keeps the job open, without handing out work, until it is
/// corrected. Const members are thread-safe; the job's owner serialises the others.
class SliceDistributor : public Job::Distributor {
public:
    static constexpr int k_Stitch = 0;

    /// `job` is the job that owns this distributor.
    explicit SliceDistributor(const Job* job) : m_Job(job) {}

    /// Appends the parameters that this distributor reads.
    static void FillProduct(Product& product);

    int Slices() const { return m_Job->GetParameterString(p_Slices).Int(); }
    /// The slice that the owning unit of work renders.
    int Slice() const { return m_Job->GetParameterString(p_Slice).Int(); }
    bool IsStitch() const { return Slice() == k_Stitch; }

    std::shared_ptr<Job> GetNextChildJob(Job& job, const Engine& engine) override;
    bool ChildJobStarted(Job& job, const Job& unit, const Engine& engine) override;
    String ChildJobFinished(Job& job, const Job& unit) override;

    bool HasBegun(const Job&) const override { return m_State.Lock()->HasBegun(); }
    bool WorkAvailable(const Job& job) const override;
    bool IsReadyToSendWork(const Job& job, const Engine& engine) const override;
    float PercentDone(const Job& job) const override;
    String ReportStatus(const Job& job) const override;

    bool GetParameter(const Job& job, const String& name, String& value) const override;
    bool SetParameter(Job& job, const String& name, const String& value) override;

    void PackStatus(const Job& job, OutStream& out) const override;
    void UnpackStatus(Job& job, InStream& in, unsigned int version) override;
    void Copy(Job& job, const Job& source) override;
    bool ConvertChildToParent(Job&, const Job&) override { return false; }

private:
    /// The numbers are the flags of the status block.
    enum class Stage : unsigned char { Slices = 0, Stitch = 1, Finished = 2 };

    struct State {
        Stage stage = Stage::Slices;
        Progress work; // of the current stage

        bool HasBegun() const { return stage != Stage::Slices || work.HasBegun(); }
        void Enter(Stage next);
        void Finish(const FrameSet& slices);
    };

    /// Locks the state, after bringing it up to date with the slice count.
    Guarded<State>::Hold InitializedState() const;

    const Job* m_Job;
    mutable Guarded<State> m_State;
};

}
