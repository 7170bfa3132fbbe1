#pragma once

#include <plonix/distributornames.h>
#include <plonix/imagecounts.h>
#include <plonix/job.h>
#include <plonix/progress.h>
#include <plonix/retryorder.h>
#include <zelk/guarded.h>

namespace plonix {

/// Splits a job's "Range" into packets of consecutive frames.
///
/// If the renderer steps by a whole number of frames, only those that the steps reach are distributed,
/// counted from the first frame. That is the lowest one, until a unit is handed out; from then on a
/// change of "Range" does not change it, because it also decides which image belongs to which frame.
/// With a step such as 1.5, packets are counted from it too, in every order and for every engine. If
/// such a job waits for the frames of another one, a packet waits for all of its own.
///
/// After three failures in a row, packets come from all over the range until one is complete, and every
/// third one repeats frames that have failed once. Frames that have failed twice come after all others,
/// and then take turns. If "UsageLimit" is 1, the order stays the same, because each frame may need the
/// one before.
///
/// The frame sets are built on first use, and rebuilt whenever "Range" has changed. A range that is
/// too wide keeps the job open, without handing out work, until it is corrected.
///
/// Const members are thread-safe; the job's owner serialises the others.
class SequenceDistributor : public Job::Distributor {
public:
    using Items = FrameSet;

    /// The values of "DistributeMode".
    enum class Mode { Default = 0, Forward = 1, Reverse = 2, Sample = 3 };

    /// The only frame of a job whose "Range" was changed to the empty string.
    static constexpr int k_WholeSequence = FrameSet::k_AllNumbers.first;

    /// Appends the parameters that this distributor reads.
    static void FillProduct(Product& product);

    static String CalculateRange(const Items& items) { return items.as_string(); }
    static void AppendRange(String& text, int first, int last)
    {
        plonix::AppendRange(text, {first, last});
    }

    std::shared_ptr<Job> GetNextChildJob(Job& job, const Engine& engine) override;
    bool ChildJobStarted(Job& job, const Job& unit, const Engine& engine) override;
    String ChildJobFinished(Job& job, const Job& unit) override;

    bool HasBegun(const Job& job) const override;
    bool WorkAvailable(const Job& job) const override;
    bool IsReadyToSendWork(const Job& job, const Engine& engine) const override;
    bool MustWaitForJob(const Job& job, const Job& other) const override;
    float PercentDone(const Job& job) const override;
    String ReportStatus(const Job& job) const override;

    bool GetParameter(const Job& job, const String& name, String& value) const override;
    bool SetParameter(Job& job, const String& name, const String& value) override;

    void PackStatus(const Job& job, OutStream& out) const override;
    void UnpackStatus(Job& job, InStream& in, unsigned int version) override;
    void Copy(Job& job, const Job& source) override;
    void KeepImageNumbers(const Job& job, PlonixObject& copy) const override;
    bool ConvertChildToParent(Job& job, const Job& unit) override;

    /// Makes frames that have finished pending again.
    void Repeat(const FrameSet& frames);
    /// See ImageCounts::Add.
    FrameSet CompareImages(const FrameSet& frames, std::optional<size_t> images);
    /// See ImageCounts::GiveUpRepeat.
    bool GiveUpRepeat(const FrameSet& frames);

    /// The number of frames that were pending when the sets were last built.
    uint64 RangeCount() const { return m_State.Lock()->rangeCount; }
    /// The sets are empty once every frame has finished.
    Progress Frames(const Job& job) const { return InitializeItemsSets(job).frames; }
    /// The frame from which the job's steps and image numbers are counted.
    int FirstFrame(const Job& job) const { return InitializeItemsSets(job).firstFrame; }

private:
    struct State {
        Progress frames;
        FrameSet failedOnce; // since the sets were built
        FrameSet deferred; // because they have failed again
        FrameSet hadTurn; // handed out since the deferred frames began to take turns anew
        RetryOrder retries;
        Values values; // of the job, when the sets were last compared with them
        std::shared_ptr<const String> rangeText; // that the sets were built from; null if empty
        bool rangeTooWide = false;
        bool allFinished = false;
        int64 popCount = 0; // packets handed out and not requeued
        uint64 rangeCount = 0;
        int padWidth = 4;
        int firstFrame = 0;
        bool hasBegun = false; // a unit was handed out, so the first frame is fixed
        int step = 1;
        bool isOutdated = false; // the sets must be rebuilt
        ImageCounts imageCounts;

        bool IsBuiltFrom(const String& range, int wholeStep) const;
        void Rebuild(const String& range, const FrameSet& numbers, bool tooWide, int wholeStep);
        /// Returns those of the frames that the steps reach.
        FrameSet Distributed(FrameSet numbers) const;
        void Begin(int first);
        void UpdateAllFinished();
    };

    /// Brings the sets up to date with the job's "Range", and returns a copy of the state.
    State InitializeItemsSets(const Job& job) const;
    /// Removes those of the pending frames of `job` that must wait for `other`. Returns false if that is
    /// not a sequence.
    static bool HoldBack(FrameSet& frames, const Job& job, const Job& other);
    static FrameSet AvailableFrames(const Job& job, FrameSet pending);
    static std::shared_ptr<Job> AllocateChild(const Job& job, FrameRange packet,
                                              const State& state);
    void SubRangeFinished(Job& job, const String& subRange);
    void Requeue(const Job& job, const Job& unit, const String& subRange);

    mutable Guarded<State> m_State;
};

/// Return the job's distributor, or null if it is of another kind.
const SequenceDistributor* AsSequence(const Job& job);
SequenceDistributor* AsSequence(Job& job);

}
