#include "framefiles.h"

#include <cmath>
#include <thread>

#include <zelk/log.h>

#include "analysis.h"

namespace plonix {
namespace {

const char* ReasonFor(Verdict verdict)
{
    switch (verdict) {
    case Verdict::Missing: return "Missing";
    case Verdict::TooSmall: return "MinSize";
    case Verdict::OddSize: return "Neighbors";
    default: return "";
    }
}

/// Runs on its own thread: a long sequence without files takes seconds to log.
void LogVerdicts(const std::function<Path(size_t)>& pathOf,
                 const vector<std::pair<size_t, Verdict>>& verdicts)
{
    for (const auto& [file, verdict] : verdicts)
        LogInfo(pathOf(file) + " bad: " + ReasonFor(verdict));
}

}

/// The sizes of the files around one file, while that moves from the first to the last.
class FrameFiles::Neighbours {
public:
    Neighbours(const vector<State>& states, const AnalysisSettings& settings)
        : m_States(states),
          m_Settings(settings)
    {
    }

    void MoveTo(size_t file)
    {
        const size_t offset = m_Settings.frameOffset;
        for (; m_End < m_States.size() && m_End <= file + offset; ++m_End)
            Add(m_States[m_End]);
        for (; m_Begin + offset < file; ++m_Begin)
            Remove(m_States[m_Begin]);
    }

    /// `size` is that of the file itself, and large enough to be counted.
    bool IsOdd(uint64 size) const
    {
        // Compared with only some of its neighbours, a good file could seem odd.
        if (m_Unchecked > 0 || m_Sizes.size() <= 1)
            return false;

        const size_t skipped = std::ranges::lower_bound(m_Sizes, size) - m_Sizes.begin();
        const auto other = [&](size_t i) { return m_Sizes[i < skipped ? i : i + 1]; };
        const size_t count = m_Sizes.size() - 1;
        // Unlike the mean, the middle sizes do not depend on a damaged neighbour. A size between them is
        // typical too, as in a fade.
        const uint64 low = other((count - 1) / 2);
        const uint64 high = other(count / 2);
        return size + Tolerance(low) < low || size > high + Tolerance(high);
    }

private:
    double Tolerance(uint64 typical) const
    {
        return std::floor(typical * m_Settings.sizeVariation / 100);
    }

    void Add(const State& state)
    {
        m_Unchecked += !state.checked;
        if (Counts(state))
            m_Sizes.insert(std::ranges::upper_bound(m_Sizes, state.found->size), state.found->size);
    }

    void Remove(const State& state)
    {
        m_Unchecked -= !state.checked;
        if (Counts(state))
            m_Sizes.erase(std::ranges::lower_bound(m_Sizes, state.found->size));
    }

    bool Counts(const State& state) const
    {
        return state.found && state.found->size >= m_Settings.minSize;
    }

    const vector<State>& m_States;
    const AnalysisSettings& m_Settings;
    size_t m_Begin = 0;
    size_t m_End = 0;
    vector<uint64> m_Sizes; // sorted
    int64 m_Unchecked = 0;
};

FrameFiles::FrameFiles(const String& format, vector<ExpectedFrame> frames) : m_Pattern(format)
{
    // Without a place for the number, all frames have the same file.
    if (!frames.empty() && m_Pattern.Fill(0) == m_Pattern.Fill(1))
        frames.resize(1);
    m_States.resize(frames.size());
    m_Frames = std::make_shared<vector<ExpectedFrame>>(std::move(frames));
}

std::function<Path(size_t)> FrameFiles::Locator() const
{
    return [pattern = m_Pattern, frames = m_Frames](size_t file) {
        return pattern.Fill((*frames)[file].number);
    };
}

bool FrameFiles::Update(size_t file, const Found& found)
{
    State& state = m_States[file];
    const bool changed = !state.checked || state.found != found;
    state.found = found;
    state.checked = true;
    return changed;
}

vector<Verdict> FrameFiles::Judge(const vector<State>& states, const AnalysisSettings& settings)
{
    vector<Verdict> verdicts(states.size(), Verdict::Unchecked);
    Neighbours neighbours(states, settings);
    for (size_t file = 0; file < states.size(); ++file) {
        const State& state = states[file];
        if (!state.checked)
            continue;

        neighbours.MoveTo(file);
        if (!state.found)
            verdicts[file] = Verdict::Missing;
        else if (state.found->size < settings.minSize)
            verdicts[file] = Verdict::TooSmall;
        else if (neighbours.IsOdd(state.found->size))
            verdicts[file] = Verdict::OddSize;
        else
            verdicts[file] = Verdict::Good;
    }
    return verdicts;
}

bool FrameFiles::Judge(const AnalysisSettings& settings)
{
    bool changed = false;
    vector<std::pair<size_t, Verdict>> bad;
    const vector<Verdict> verdicts = Judge(m_States, settings);
    for (size_t file = 0; file < Count(); ++file) {
        const Verdict verdict = verdicts[file];
        if (std::exchange(m_States[file].verdict, verdict) == verdict)
            continue;
        changed = true;
        if (IsBad(verdict))
            bad.emplace_back(file, verdict);
    }
    if (!bad.empty() && WouldLog(LogLevel::Info))
        std::thread(LogVerdicts, Locator(), std::move(bad)).detach();
    return changed;
}

vector<size_t> FrameFiles::BadFiles(const AnalysisSettings& settings,
                                    const UnfinishedFiles& unfinished) const
{
    const auto isUnfinished = [&](size_t file) { return unfinished.Has(Frame(file).number); };
    vector<State> states = m_States;
    for (size_t file = 0; file < Count(); ++file) {
        if (isUnfinished(file))
            states[file].found.reset();
    }

    vector<size_t> files;
    const vector<Verdict> verdicts = Judge(states, settings);
    for (size_t file = 0; file < Count(); ++file) {
        if (IsBad(verdicts[file]) && IsBad(GetVerdict(file)) && !isUnfinished(file))
            files.push_back(file);
    }
    return files;
}

}
