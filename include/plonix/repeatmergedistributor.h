#pragma once

#include <plonix/distributornames.h>
#include <plonix/frameset.h>
#include <plonix/job.h>
#include <plonix/retryorder.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

namespace plonix::RepeatMerge {

class Plan;

/// The values of a unit's "WorkType".
enum class WorkType { Parent = 0, Render = 1, Merge = 2 };

/// The frame number of a job without a "Range".
inline constexpr int k_SingleFrame = std::numeric_limits<int>::min();

/// Renders each frame "Repeat" times with different seeds, and merges the partial images in pairs
/// until one is left. An engine that holds a partial image gets a merge in preference to a render.
///
/// Unless "UsageLimit" is 1, renders that have failed twice (three times in a job with one frame) come
/// after all others, and so do merges for an engine that has failed twice on them. After three
/// failures in a row, renders come from all over the range until a unit is complete, and every third
/// one repeats a frame that has failed once.
///
/// A unit reports its partial image by changing "RM::SO" to "<engine ID>:<share ID>". A plan that
/// is too large keeps the job open, without handing out work, until it is corrected.
///
/// A job with the status "Merging" gets no more renders. It ends once each frame's images are merged.
/// It waits for the images of engines that are offline, until RemoveImagesOf gives them up.
///
/// Const members are thread-safe; the job's owner serialises the others.
class Distributor : public plonix::Job::Distributor {
public:
    /// Appends the parameters that this distributor reads.
    static void FillProduct(Product& product);

    /// Makes the lowest frame that has pending renders the next one to be handed out.
    void RestartFrameOrder();
    /// Returns the frames whose final image does not exist.
    FrameSet FramesWithoutImage(const plonix::Job& job) const;
    /// Forgets the partial images of the engines for which `isGone` returns true, unless a merge is
    /// using them. Returns false if there are none.
    bool RemoveImagesOf(const std::function<bool(const UID& engine)>& isGone);

    std::shared_ptr<plonix::Job> GetNextChildJob(plonix::Job& job, const Engine& engine) override;
    bool ChildJobStarted(plonix::Job& job, const plonix::Job& unit, const Engine& engine) override;
    String ChildJobFinished(plonix::Job& job, const plonix::Job& unit) override;
    String OnChildChange(plonix::Job& job, const plonix::Job& unit, const String& name,
                         const String& value) override;

    bool HasBegun(const plonix::Job& job) const override;
    bool WorkAvailable(const plonix::Job& job) const override;
    bool IsReadyToSendWork(const plonix::Job& job, const Engine& engine) const override;
    float PercentDone(const plonix::Job& job) const override;
    String ReportStatus(const plonix::Job& job) const override;

    bool GetParameter(const plonix::Job& job, const String& name, String& value) const override;
    bool SetParameter(plonix::Job& job, const String& name, const String& value) override;

    void PackStatus(const plonix::Job& job, OutStream& out) const override;
    void UnpackStatus(plonix::Job& job, InStream& in, unsigned int version) override;
    void Copy(plonix::Job& job, const plonix::Job& source) override;
    bool ConvertChildToParent(plonix::Job&, const plonix::Job&) override { return false; }

private:
    /// Returns the plan, after bringing it up to date with the job's "Range" and "Repeat".
    std::shared_ptr<const Plan> CurrentPlan(const plonix::Job& job) const;
    void Store(Plan plan);
    bool AddPartialImage(const plonix::Job& job, const plonix::Job& unit, const String& report);
    void WriteMergeLog(const plonix::Job& job, const String& line);

    mutable Guarded<std::shared_ptr<const Plan>> m_Plan; // null until first used
    Guarded<std::shared_ptr<Log>> m_MergeLog;
    Guarded<RetryOrder> m_Retries;
};

}
