#pragma once

#include <cstddef>

#include <zelk/types.h>

namespace plonix {

using namespace zelk;

/// Decides where a job's next unit begins while its units fail in a row.
///
/// Neighboring frames often fail for the same reason, so after three failures units come from all over
/// the job, beginning at its end. Every third one repeats a frame that has failed, because some frames
/// work at the second try: the first one may have fetched their inputs.
///
/// A value type. Not thread-safe.
class RetryOrder {
public:
    void UnitSent();
    void UnitFailed() { ++m_Failures; }
    void UnitCompleted() { *this = {}; }

    /// Returns whether the functions below decide, instead of the usual order of the job.
    bool IsActive() const { return m_Failures >= 3; }
    bool RepeatsFailed() const { return m_Units % 3 == 2; }
    /// Returns the place of the next unit among `count` frames in the usual order of the job.
    size_t PlaceAmong(size_t count) const;
    /// Returns its place among `count` frames that have failed: in turns the lowest, which usually
    /// failed first, and any other.
    size_t PlaceAmongFailed(size_t count) const;

private:
    int64 m_Failures = 0;
    int64 m_Units = 0; // sent since the latest complete one
    int64 m_Places = 0; // taken by those that were sent while active and did not repeat a frame
};

}
