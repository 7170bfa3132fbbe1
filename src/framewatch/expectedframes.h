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

/// The largest number of files that is worth listing.
inline constexpr size_t k_MaxExpectedFrames = 1'000'000;

/// Returns the files that "UserRange" selects.
ExpectedFrames ListExpectedFrames(const Job& job);

/// The numbers of the files that jobs have yet to write, or may still be writing.
class UnfinishedFiles {
public:
    void Add(const Job& job);
    bool Has(int number) const { return m_All || m_Numbers.has(number); }

private:
    FrameSet m_Numbers;
    bool m_All = false;
};

}
