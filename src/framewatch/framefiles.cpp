#include "framefiles.h"

#include <cmath>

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
            Count(m_States[m_End], 1);
        for (; m_Begin + offset < file; ++m_Begin)
            Count(m_States[m_Begin], -1);
    }

    /// `state` is that of the file itself, and large enough to be counted.
    bool IsOdd(const State& state) const
    {
        // Compared with only some of its neighbours, a good file could seem odd.
        if (m_Unchecked > 0 || m_Count <= 1)
            return false;
        const uint64 mean = (m_Sum - state.found->size) / (m_Count - 1);
        const double difference = std::abs(static_cast<double>(state.found->size) - mean);
        return difference > std::floor(mean * m_Settings.sizeVariation / 100);
    }

private:
    void Count(const State& state, int change)
    {
        if (!state.checked)
            m_Unchecked += change;
        if (!state.found || state.found->size < m_Settings.minSize)
            return;
        m_Count += change;
        m_Sum += change * state.found->size;
    }

    const vector<State>& m_States;
    const AnalysisSettings& m_Settings;
    size_t m_Begin = 0;
    size_t m_End = 0;
    uint64 m_Sum = 0;
    int64 m_Count = 0;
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

bool FrameFiles::Judge(const AnalysisSettings& settings)
{
    bool changed = false;
    Neighbours neighbours(m_States, settings);
    for (size_t file = 0; file < Count(); ++file) {
        State& state = m_States[file];
        if (!state.checked)
            continue;

        neighbours.MoveTo(file);
        Verdict verdict = Verdict::Good;
        if (!state.found)
            verdict = Verdict::Missing;
        else if (state.found->size < settings.minSize)
            verdict = Verdict::TooSmall;
        else if (neighbours.IsOdd(state))
            verdict = Verdict::OddSize;

        if (std::exchange(state.verdict, verdict) == verdict)
            continue;
        changed = true;
        if (IsBad(verdict) && WouldLog(LogLevel::Info))
            LogInfo(PathOf(file) + " bad: " + ReasonFor(verdict));
    }
    return changed;
}

vector<size_t> FrameFiles::BadFiles(const UnfinishedFrames& unfinished) const
{
    vector<size_t> files;
    for (size_t file = 0; file < Count(); ++file) {
        if (IsBad(GetVerdict(file)) && !unfinished.Has(Frame(file).scene))
            files.push_back(file);
    }
    return files;
}

vector<size_t> FrameFiles::WithNeighbours(const vector<size_t>& files, int frameOffset) const
{
    vector<size_t> all;
    size_t next = 0;
    for (const size_t file : files) {
        const size_t offset = GetVerdict(file) == Verdict::OddSize ? frameOffset : 0;
        next = std::max(next, file - std::min(file, offset));
        for (; next < Count() && next <= file + offset; ++next)
            all.push_back(next);
    }
    return all;
}

}
