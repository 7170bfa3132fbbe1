#pragma once

#include <plonix/framepattern.h>
#include <zelk/regularfile.h>

#include "expectedframes.h"

namespace plonix {

struct AnalysisSettings;

enum class Verdict {
    Unchecked, ///< Until the file has been looked up for the first time.
    Good,
    Missing,
    TooSmall,
    OddSize ///< It differs too much from the files before and after it.
};

constexpr bool IsBad(Verdict verdict)
{
    return verdict > Verdict::Good;
}

/// The files of one image format: where they are, what was last seen of them and how they are
/// judged. A file is identified by its index, in the order of the frames.
///
/// Not thread-safe, except that the result of Locator can be used on any thread.
class FrameFiles {
public:
    using Found = std::optional<RegularFile>;

    FrameFiles() = default;
    FrameFiles(const String& format, vector<ExpectedFrame> frames);

    Path Format() const { return m_Pattern.Text(); }
    size_t Count() const { return m_States.size(); }
    const ExpectedFrame& Frame(size_t file) const { return (*m_Frames)[file]; }
    Path PathOf(size_t file) const { return m_Pattern.Fill(Frame(file).number); }
    /// Returns a function that does what PathOf does, and stays valid without this object.
    std::function<Path(size_t)> Locator() const;

    const Found& Last(size_t file) const { return m_States[file].found; }
    Verdict GetVerdict(size_t file) const { return m_States[file].verdict; }
    size_t CountOf(Verdict verdict) const
    {
        return std::ranges::count(m_States, verdict, &State::verdict);
    }

    /// Stores what was found at the file's path. Returns whether that differs from before.
    bool Update(size_t file, const Found& found);
    /// Judges all files and logs each new bad verdict. Returns whether a verdict has changed.
    bool Judge(const AnalysisSettings& settings);

    /// Returns the files that have a bad verdict, and are also bad if they are compared only with
    /// finished ones. What is there of the others can be older images of another size.
    vector<size_t> BadFiles(const AnalysisSettings& settings,
                            const UnfinishedFiles& unfinished = {}) const;

private:
    struct State {
        Found found;
        Verdict verdict = Verdict::Unchecked;
        bool checked = false;
    };
    class Neighbours;

    static vector<Verdict> Judge(const vector<State>& states, const AnalysisSettings& settings);

    FramePattern m_Pattern{String()};
    std::shared_ptr<const vector<ExpectedFrame>> m_Frames; // as many as there are states
    vector<State> m_States;
};

}
