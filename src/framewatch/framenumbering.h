#pragma once

#include <optional>

#include <plonix/frameset.h>

namespace plonix {

class Job;

/// One file of a sequence that a job should have written.
struct ExpectedFrame {
    int number; ///< The number in the file's name.
    /// The frame of the scene that has to be rendered for the file. Empty if the job cannot render
    /// it.
    std::optional<int> scene;

    bool operator==(const ExpectedFrame&) const = default;
};

struct ExpectedFrames {
    vector<ExpectedFrame> frames; ///< In the order of their numbers, which are unique.
    bool isComplete = true; ///< False if the range is too wide to list.
};

/// How the frames of a job's scene correspond to the numbers of its files.
struct FrameNumbering {
    /// The largest number of files that is worth listing.
    static constexpr size_t k_MaxFiles = 1'000'000;

    /// Reads the job's own range, its steps and its renumbering. A malformed value counts as 1.
    static FrameNumbering Of(const Job& job);

    /// The number of the first file of a unit of work that begins with this frame.
    double NumberOf(int frame) const;
    ExpectedFrames List() const;
    /// The files that the user has chosen by their numbers.
    ExpectedFrames ListNumbers(const FrameSet& numbers) const;

    FrameSet frames;
    bool isRangeComplete = true;
    int start = 0; ///< The number of the lowest frame's file.
    int increment = 1; ///< From one file to the next.
    int packetSize = 1;
    double step = 1; ///< From one rendered frame to the next, which may lie between whole frames.
};

/// Returns the files that "UserRange" selects.
ExpectedFrames ListExpectedFrames(const Job& job);

/// Returns a new job that renders these frames of `job` again, into the same files. Returns null if
/// the job does not accept the range.
std::shared_ptr<Job> CreateRepeatedJob(const Job& job, const FrameSet& frames);

/// The frames that a job has yet to finish, and whose files may therefore change.
class UnfinishedFrames {
public:
    void Add(const Job& job);
    bool Has(const std::optional<int>& frame) const
    {
        return m_All || (frame && m_Frames.has(*frame));
    }

private:
    FrameSet m_Frames;
    bool m_All = false;
};

}
