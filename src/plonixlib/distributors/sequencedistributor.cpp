#include <plonix/sequencedistributor.h>

#include <cmath>

#include <plonix/appqueries.h>
#include <plonix/engine.h>
#include <plonix/framenumbering.h>
#include <plonix/jobfactory.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/optionsfile.h>
#include <zelk/outstream.h>

#include "distributors/packetorder.h"
#include "distributors/units.h"

namespace plonix {
namespace {

constexpr signed char k_SequenceRevision = 7;
// Since then, the status has
constexpr signed char k_FirstFrameRevision = 5;
constexpr signed char k_LackingImagesRevision = 6;
constexpr signed char k_ImageCountsRevision = 7;

/// A get handler may reshape the sub-range for the renderer, for example into fractional frames.
bool GetDispatchedSubRange(const Job& unit, String& subRange)
{
    const Job::RawValuesScope raw;
    return unit.GetParameter(p_SubRange, subRange);
}

FrameRange FramesOfUnit(const String& subRange)
{
    constexpr int whole = SequenceDistributor::k_WholeSequence;
    return subRange.Empty() ? FrameRange{whole, whole} : FrameRange::Parse(subRange);
}

/// Returns those of the frames that the unit has rendered. If the job's step has changed since the
/// unit was handed out, its range also contains frames that it has left out.
FrameSet RenderedFrames(const Job& unit, const FrameSet& frames, FrameRange range)
{
    FrameSet rendered(frames.Runs(range));
    rendered.KeepSteps(range.first, GetWholeFrameStep(unit));
    return rendered;
}

SequenceDistributor::Mode ModeOf(const Job& job)
{
    const int own = job.Get(p_DistributeMode).Int();
    return static_cast<SequenceDistributor::Mode>(own ? own
                                                      : job.GetOption(p_DistributeDefault).Int());
}

int FrameLimitFor(const Engine& engine, int packetSize)
{
    if (!AppQueries::GetOptions().GetValue("Distribution", "AllowDynamicPackSize", false))
        return packetSize;

    const double share = std::clamp(static_cast<signed char>(engine.Priority()) / 100.0, 0.0, 1.0);
    return std::max(1, static_cast<int>(packetSize * share));
}

/// Returns the packet with an available frame, if packets are counted from `origin`. It begins at its
/// first frame even if that was handed out before "Range" or the packet size changed, because the images
/// depend on where a unit begins.
FrameRange FixedPacketWith(int frame, const FrameSet& available, const Progress& progress,
                           int origin, int packetSize)
{
    const FrameRange packet = WidenToPackets({frame, frame}, origin, packetSize);
    FrameSet frames = available;
    frames.insert(progress.inProgress);
    frames.insert(progress.finished);
    return {frames.Runs({packet.first, frame}).back().first,
            available.Runs({frame, packet.last}).front().last};
}

/// Makes the unit's output numbers continue from its place in the sequence.
void AdjustRenumbering(Job& unit, const FrameNumbering& numbering, int first)
{
    if (!numbering.renumbers)
        return;

    const double number = numbering.NumberOf(first);
    const bool fits = std::abs(number) <= FrameSet::k_AllNumbers.last;
    unit.Set(p_RenumberStart,
             String().AppendSigned(fits ? static_cast<int>(number) : numbering.start));
}

}

const SequenceDistributor* AsSequence(const Job& job)
{
    return dynamic_cast<const SequenceDistributor*>(&job.GetDistributor());
}

SequenceDistributor* AsSequence(Job& job)
{
    return dynamic_cast<SequenceDistributor*>(&job.GetDistributor());
}

bool SequenceDistributor::State::IsBuiltFrom(const String& range, int wholeStep) const
{
    return rangeText ? *rangeText == range && step == wholeStep && !isOutdated : range.Empty();
}

void SequenceDistributor::State::Rebuild(const String& range, const FrameSet& numbers, bool tooWide,
                                         int wholeStep)
{
    if (!rangeText || *rangeText != range)
        failedOnce = deferred = {}; // somebody may have corrected them
    rangeText = range.Empty() ? nullptr : std::make_shared<String>(range);
    rangeTooWide = tooWide;
    if (!hasBegun)
        firstFrame = range.Empty() ? 0 : numbers.head();
    step = wholeStep;
    isOutdated = false;

    frames.pending = Distributed(numbers);
    frames.pending.erase(frames.finished);
    frames.pending.erase(frames.inProgress);
    rangeCount = frames.pending.size();
    if (!range.Empty() && !frames.pending.empty())
        padWidth = NameWidth(frames.pending.tail());
    UpdateAllFinished();
}

FrameSet SequenceDistributor::State::Distributed(FrameSet numbers) const
{
    if (rangeText)
        numbers.KeepSteps(firstFrame, step);
    return numbers;
}

void SequenceDistributor::State::Begin(int first)
{
    hasBegun = true;
    isOutdated |= std::exchange(firstFrame, first) != first;
}

void SequenceDistributor::State::UpdateAllFinished()
{
    allFinished = frames.IsDone() && !rangeTooWide;
    if (allFinished) {
        frames.finished.clear();
        imageCounts = {};
    }
}

SequenceDistributor::State SequenceDistributor::InitializeItemsSets(const Job& job) const
{
    // Reading the parameters takes much longer, and most calls find an unchanged job.
    const Values values = job.GetValues();
    if (State state = m_State.Copy(); !state.isOutdated && state.values.SharesStorageWith(values))
        return state;

    String range;
    if (!job.GetParameter(p_Range, range)) {
        LogWarning("SequenceDistributor cannot initialize job does not know 'Range'");
        return m_State.Copy();
    }
    const int step = GetWholeFrameStep(job);
    const auto isCurrent = [&](State& held) {
        held.values = values;
        return held.IsBuiltFrom(range, step);
    };
    if (m_State.With(isCurrent))
        return m_State.Copy();

    FrameSet numbers;
    const bool tooWide = !numbers.InsertRanges(range);
    if (range.Empty())
        numbers.insert(k_WholeSequence);

    const State state = m_State.With([&](State& held) {
        if (!isCurrent(held))
            held.Rebuild(range, numbers, tooWide, step);
        return held;
    });
    if (WouldLog(LogLevel::Debug)) {
        LogDebug("SequenceDistributor initialized: " + range
                 + SFormat(" padding: %d, count: %llu", state.padWidth, state.rangeCount));
    }
    return state;
}

bool SequenceDistributor::HoldBack(FrameSet& frames, const Job& job, const Job& other)
{
    const SequenceDistributor* sequence = AsSequence(other);
    if (!sequence)
        return false;

    const State state = sequence->InitializeItemsSets(other);
    FrameSet unfinished = state.frames.inProgress;
    if (!other.IsFinished()) // otherwise it will never render the others
        unfinished.insert(state.rangeTooWide ? frames : state.frames.pending);
    unfinished.intersect(frames);
    InsertPackets(job, frames, unfinished);
    frames.erase(unfinished);
    return true;
}

FrameSet SequenceDistributor::AvailableFrames(const Job& job, FrameSet pending)
{
    for (const auto& [id, type] : job.GetDependencies()) {
        if (type == Job::k_WholeJob)
            continue;
        const auto other = AppQueries::Current().GetJobByID(id);
        if (other && !other->HasEnded())
            HoldBack(pending, job, *other);
    }
    return pending;
}

std::shared_ptr<Job> SequenceDistributor::GetNextChildJob(Job& job, const Engine& engine)
{
    _CallEntry here;

    const State state = InitializeItemsSets(job);
    const FrameSet available = AvailableFrames(job, state.frames.pending);
    if (available.empty() || state.rangeTooWide)
        return nullptr;

    const int packetSize = std::max(1, job.GetParameterString(p_PacketSize).Int());
    PacketOrder order{ModeOf(job),    packetSize,       FrameLimitFor(engine, packetSize),
                      state.popCount, state.rangeCount, state.step};
    FrameSet preferred = available;
    if (job.UsageLimit() != 1) {
        preferred.erase(state.deferred);
        order.retries = state.retries;
        order.failedOnce = state.failedOnce;
    }
    if (preferred.empty()) {
        order.mode = Mode::Forward;
        preferred = available;
        preferred.erase(state.hadTurn);
    }
    const bool beginsRound = preferred.empty();
    FrameRange packet = order.Choose(beginsRound ? available : preferred);
    if (const int fixedSize = GetFixedPacketSize(job); fixedSize > 1)
        packet = FixedPacketWith(packet.last, available, state.frames, state.firstFrame, fixedSize);

    // Making the unit can throw, and its frames must then stay pending.
    const std::shared_ptr<Job> unit = AllocateChild(job, packet, state);
    m_State.With([&](State& held) {
        const FrameSet frames(available.Runs(packet));
        held.frames.Start(frames);
        if (beginsRound)
            held.hadTurn.clear();
        held.hadTurn.insert(frames);
        held.retries.UnitSent();
        ++held.popCount;
        if (packet.last != k_WholeSequence)
            held.Begin(state.firstFrame);
    });
    if (WouldLog(LogLevel::Debug))
        LogDebug("SequenceDistributor::GetNextChildJob returning child job: " + unit->Name());
    return unit;
}

std::shared_ptr<Job> SequenceDistributor::AllocateChild(const Job& job, FrameRange packet,
                                                        const State& state)
{
    const std::shared_ptr<Job> unit = NewUnit(job);
    if (packet.last == k_WholeSequence) {
        unit->SetParameter(p_SubRange, k_Empty);
        unit->SetName("Whole Sequence");
    } else {
        const int width = PaddedWidth(job, state.padWidth);
        unit->SetParameter(p_SubRange, packet.ToString());
        unit->SetName(packet.Size() == 1
                          ? SFormat("%0*d", width, packet.first)
                          : SFormat("%0*d-%0*d", width, packet.first, width, packet.last));
        AdjustRenumbering(*unit, FrameNumbering::Of(job), packet.first);
    }

    if (WouldLog(LogLevel::Debug))
        LogDebug("Allocating child Job { " + unit->ID().ToString() + "}: " + unit->Name());
    return unit;
}

bool SequenceDistributor::ChildJobStarted(Job& job, const Job& unit, const Engine&)
{
    _CallEntry here;

    const State state = InitializeItemsSets(job);
    String subRange;
    if (!GetDispatchedSubRange(unit, subRange))
        return false;
    if (subRange.Empty())
        return m_State.Lock()->frames.Start(FrameSet({k_WholeSequence, k_WholeSequence}));

    FrameSet frames;
    if (!frames.InsertRanges(subRange))
        return false;

    // Renderers count their steps from the unit's first frame. If they do not reach it, as in units
    // of earlier versions, the images show other frames than they should.
    const FrameSet distributed = state.Distributed(frames);
    if (distributed.head() != frames.head())
        return false;
    return m_State.With([&](State& held) {
        held.Begin(state.firstFrame);
        return held.frames.Start(distributed);
    });
}

String SequenceDistributor::ChildJobFinished(Job& job, const Job& unit)
{
    _CallEntry here;

    if (unit.Status() == JobStatus::Restarted) {
        LogAboutUnit(LogLevel::Warning, job, "Work", unit, k_IgnoringRestarted);
        return {};
    }

    String subRange;
    if (!GetDispatchedSubRange(unit, subRange)) {
        Exception::Throw("SequenceDistributor", "ChildJobFinished", Err::CallFailed,
                         "Unable to get the sub-range of the finished child work");
    }
    if (!unit.IsFinished()) {
        Requeue(job, unit, subRange);
        return {};
    }

    const State state = InitializeItemsSets(job);
    if (const int step = GetWholeFrameStep(unit);
        !subRange.Empty() && step != state.step && step > 1)
        subRange =
            RenderedFrames(unit, state.frames.inProgress, FramesOfUnit(subRange)).as_string();

    m_State.Lock()->retries.UnitCompleted();
    SubRangeFinished(job, subRange);
    LogAboutUnit(LogLevel::Debug, job, "Work", unit, "complete and returning: " + subRange);
    return subRange;
}

void SequenceDistributor::SubRangeFinished(Job& job, const String& subRange)
{
    InitializeItemsSets(job);
    m_State.With([&](State& held) {
        if (subRange.Empty())
            held.frames.Finish(FramesOfUnit(subRange));
        for (const FrameRange& range : ParseRanges(subRange)) {
            held.frames.Finish(range);
            held.hasBegun = true;
        }
        held.frames.finished.erase(k_WholeSequence);
        held.UpdateAllFinished();
    });
    if (WouldLog(LogLevel::Debug))
        LogDebug("SubRange: " + subRange + " Job: " + ReportStatus(job));
}

void SequenceDistributor::Requeue(const Job& job, const Job& unit, const String& subRange)
{
    const FrameRange frames = FramesOfUnit(subRange);
    const FrameSet requeued = m_State.With([&](State& held) {
        if (!subRange.Empty())
            --held.popCount;
        const FrameSet requeued = held.frames.Requeue(frames);
        if (unit.IsFailed()) {
            held.retries.UnitFailed();
            FrameSet again = requeued;
            again.intersect(held.failedOnce);
            held.deferred.insert(again);
            held.failedOnce.insert(requeued);
            held.failedOnce.erase(held.deferred);
        }
        held.frames.pending = held.Distributed(held.frames.pending);
        return requeued;
    });

    if (subRange.Empty()) {
        if (requeued.empty())
            LogError("Whole Sequence finished but missing outstanding element in distributor");
        LogDebug("Job '" + job.Name() + "' Requeuing Whole Sequence");
    } else if (WouldLog(LogLevel::Debug)) {
        FrameSet missing(frames);
        missing.erase(requeued);
        for (const FrameRange& run : missing.Runs())
            LogDebug(".... " + run.ToString() + " was not outstanding");
        LogDebug("Job '" + job.Name() + "' Requeuing Work: " + unit.Name());
    }
}

void SequenceDistributor::Repeat(const FrameSet& frames)
{
    m_State.With([&](State& held) { held.isOutdated |= held.frames.finished.erase(frames) > 0; });
}

FrameSet SequenceDistributor::CompareImages(const FrameSet& frames, std::optional<size_t> images)
{
    const auto state = m_State.Lock();
    return state->imageCounts.Add(frames, images, state->frames);
}

bool SequenceDistributor::GiveUpRepeat(const FrameSet& frames)
{
    return m_State.Lock()->imageCounts.GiveUpRepeat(frames);
}

bool SequenceDistributor::HasBegun(const Job& job) const
{
    const Progress frames = Frames(job);
    return frames.HasBegun() || frames.Total() == 0; // all frames have finished
}

bool SequenceDistributor::WorkAvailable(const Job& job) const
{
    const State state = InitializeItemsSets(job);
    return !state.frames.pending.empty() || state.rangeTooWide;
}

bool SequenceDistributor::IsReadyToSendWork(const Job& job, const Engine&) const
{
    return !InitializeItemsSets(job).rangeTooWide;
}

bool SequenceDistributor::MustWaitForJob(const Job& job, const Job& other) const
{
    FrameSet frames = Frames(job).pending;
    return !HoldBack(frames, job, other) || frames.empty();
}

float SequenceDistributor::PercentDone(const Job&) const
{
    const auto state = m_State.Lock();
    if (!state->rangeText || state->rangeTooWide)
        return 0;
    if (state->frames.IsDone())
        return 100;
    return static_cast<float>(state->frames.finished.size() * 100) / state->frames.Total();
}

String SequenceDistributor::ReportStatus(const Job& job) const
{
    const State state = m_State.Copy();
    const String heading = job.Name() + " - Sequence Distributor\n";
    if (state.allFinished)
        return heading + "All finished";
    return heading + "    Pending: " + state.frames.pending.as_string()
        + "\nOutstanding: " + state.frames.inProgress.as_string()
        + "\n   Finished: " + state.frames.finished.as_string();
}

bool SequenceDistributor::GetParameter(const Job& job, const String& name, String& value) const
{
    return (name %= p_JobSummary) && job.GetParameter(p_Range, value);
}

bool SequenceDistributor::SetParameter(Job& job, const String& name, const String& value)
{
    if (!(name %= p_WorkFinished))
        return false;

    SubRangeFinished(job, value);
    return true;
}

void SequenceDistributor::PackStatus(const Job& job, OutStream& out) const
{
    // "All finished" must not be stored beside a range that has grown since.
    State state = m_State.Copy();
    if (state.allFinished)
        state = InitializeItemsSets(job);

    const OutStream::Marker block(out, k_SequenceRevision, state.allFinished);
    if (!state.allFinished) {
        out.Put(state.frames.finished.as_string());
        out.Put(static_cast<int>(state.popCount));
    }
    out.Put(state.hasBegun);
    out.Put(state.firstFrame);
    state.imageCounts.Write(out);
}

void SequenceDistributor::UnpackStatus(Job& job, InStream& in, unsigned int)
{
    _CallEntry here;

    // Read from the stream, because the body can be larger than the block's size field says.
    const InStream::Block block(in);
    const bool allFinished = block.Flags() != 0;
    String text;
    int popCount = 0;
    if (!allFinished) {
        in.Get(text);
        if (block.Revision() >= 1)
            in.Get(popCount);
    }
    // Earlier versions counted from the first number in "Range".
    bool hasBegun = allFinished || !text.Empty() || popCount > 0;
    int firstFrame = FrameRange::Parse(job.GetParameterString(p_Range)).first;
    if (block.Revision() >= k_FirstFrameRevision) {
        in.Get(hasBegun);
        in.Get(firstFrame);
    }
    ImageCounts imageCounts;
    if (block.Revision() >= k_LackingImagesRevision)
        imageCounts.Read(in, /*onlyLacking=*/block.Revision() < k_ImageCountsRevision);

    m_State.With([&](State& held) {
        if (held.allFinished && !allFinished)
            held = {};
        if (hasBegun)
            held.Begin(firstFrame);
    });
    InitializeItemsSets(job);
    if (allFinished) {
        m_State.With([](State& held) {
            held.frames = {};
            held.UpdateAllFinished();
        });
        return;
    }

    FrameSet finished = FrameSet::Parse(text);
    m_State.With([&](State& held) {
        held.imageCounts = imageCounts;
        finished = held.Distributed(finished);
        held.frames.Finish(finished);
        held.frames.finished.insert(finished);
        if (block.Revision() >= 1)
            held.popCount = popCount;
    });
}

void SequenceDistributor::Copy(Job&, const Job& source)
{
    if (const SequenceDistributor* sequence = AsSequence(source))
        m_State.Exchange(sequence->m_State.Copy());
}

void SequenceDistributor::KeepImageNumbers(const Job& job, PlonixObject& copy) const
{
    // Who has changed one of these has decided on other numbers.
    constexpr const char* k_Names[] = {p_SequenceBy, p_NthFrame, p_RenumberStart, p_RenumberBy};
    const auto isCopied = [&](const char* name) {
        const String value = copy.Get(name);
        if (value == job.Get(name))
            return true;
        // The master stores some defaults, which a job window leaves out.
        const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), name);
        return value.Empty() && parameter && parameter->GetDefault() == job.Get(name);
    };
    FrameSet frames;
    if (!std::ranges::all_of(k_Names, isCopied) || !frames.InsertRanges(copy.Get(p_Range)))
        return;

    const State state = InitializeItemsSets(job);
    const FrameSet distributed = state.Distributed(frames);
    if (distributed.empty() || distributed.head() == state.firstFrame)
        return;

    // A new job counts from its lowest frame.
    if (isCopied(p_Range) && frames.erase(frames.head(), distributed.head() - 1) > 0)
        copy.Set(p_Range, frames.as_string());
    const FrameNumbering numbering = FrameNumbering::Of(job);
    if (numbering.renumbers && frames.head() == distributed.head()) {
        const double number = numbering.NumberOf(frames.head());
        copy.Set(p_RenumberStart, String().AppendSigned(static_cast<int64>(number)));
    }
}

bool SequenceDistributor::ConvertChildToParent(Job& job, const Job& unit)
{
    job.SetParameter(p_Range, unit.Get(p_SubRange));
    job.SetParameter(p_SubRange, k_Empty);
    job.SetParameter(p_CustomRange, k_Empty);
    m_State.Exchange({});
    return true;
}

}
