#include <plonix/slicedistributor.h>

#include <plonix/product.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>

#include "distributors/units.h"

namespace plonix {
namespace {

constexpr signed char k_SliceRevision = 1;
constexpr const char* k_SlicesHandler = "Slices";

constexpr ParameterRow k_SliceRows[] = {
    {.name = p_Slices,
     .niceName = "Slices",
     .type = Parameter::Int,
     .flags = Parameter::JobParameter | Parameter::Required,
     .help = "The number of slices to divide this Job into",
     .setHandler = k_SlicesHandler},
    {.name = p_Slice,
     .niceName = "Slice",
     .type = Parameter::Int,
     .flags = k_UnitParameter,
     .help = "The slice index of the work unit"},
    k_MasterDistributionOptionsRow,
    k_PadChildNameRow,
};

FrameSet OneSlice(int slice)
{
    return FrameSet(FrameRange{slice, slice});
}

void SetSlices(PlonixObject& object, const String& name, const String& value)
{
    const auto* job = dynamic_cast<const Job*>(&object);
    if (job && job->GetDistributor().HasBegun(*job)) {
        LogWarning("SliceDistributor cannot change the number of slices once processing has begun. "
                   "Ignoring request.");
        return;
    }

    if (value.Int() > FrameSet::k_MaxSpan)
        LogWarning(SFormat("A job with more than %lld slices cannot start", FrameSet::k_MaxSpan));
    object.Set(name, value);
}

const bool k_SliceHandlerInstalled = [] {
    Product::InstallSetHandler(k_SlicesHandler, SetSlices);
    return true;
}();

}

void SliceDistributor::FillProduct(Product& product)
{
    AddRows(product, k_SliceRows);
}

void SliceDistributor::State::Enter(Stage next)
{
    stage = next;
    work = {};
    if (stage == Stage::Stitch)
        work.pending.insert(k_Stitch);
}

void SliceDistributor::State::Finish(const FrameSet& slices)
{
    if (slices.has(k_Stitch))
        return Enter(Stage::Finished);

    work.Finish(slices);
    if (stage == Stage::Slices && work.HasBegun() && work.IsDone())
        Enter(Stage::Stitch);
}

Guarded<SliceDistributor::State>::Hold SliceDistributor::InitializedState() const
{
    const int wanted = Slices();
    const int count = wanted > 0 && wanted <= FrameSet::k_MaxSpan ? wanted : 0;

    auto state = m_State.Lock();
    if (!state->HasBegun() && std::ssize(state->work.pending) != count)
        state->work.pending = FrameSet(FrameRange{1, count});
    return state;
}

std::shared_ptr<Job> SliceDistributor::GetNextChildJob(Job& job, const Engine&)
{
    _CallEntry here;

    const std::optional<int> slice = InitializedState()->work.pending.NextFrom(k_Stitch);
    if (!slice)
        return nullptr;

    const std::shared_ptr<Job> unit = NewUnit(job);
    unit->SetParameter(p_Slice, String().AppendSigned(*slice));
    unit->SetName(slice == k_Stitch
                      ? "Stitch"
                      : SFormat("Slice %0*d", PaddedWidth(job, NameWidth(Slices())), *slice));
    m_State.Lock()->work.Start(OneSlice(*slice));

    if (WouldLog(LogLevel::Debug)) {
        LogDebug("Allocating child Job '" + unit->Name() + "' {" + unit->ID().ToString()
                 + SFormat("}: %d", *slice));
    }
    return unit;
}

bool SliceDistributor::ChildJobStarted(Job&, const Job& unit, const Engine&)
{
    String slice;
    return unit.GetParameter(p_Slice, slice)
        && InitializedState()->work.Start(OneSlice(slice.Int()));
}

String SliceDistributor::ChildJobFinished(Job& job, const Job& unit)
{
    _CallEntry here;

    if (unit.Status() == JobStatus::Restarted) {
        LogAboutUnit(LogLevel::Debug, job, "Work", unit, k_IgnoringRestarted);
        return {};
    }

    String value;
    if (!unit.GetParameter(p_Slice, value)) {
        Exception::Throw("SliceDistributor", "ChildJobFinished", Err::CallFailed,
                         "Unable to get the slice index of the finished child work");
    }
    const int slice = value.Int();
    if (!unit.IsFinished()) {
        LogDebug("Job '" + job.Name() + "' Requeuing Slice: " + unit.Name());
        m_State.Lock()->work.Requeue({slice, slice});
        return {};
    }

    const String result = String().AppendSigned(slice);
    LogAboutUnit(LogLevel::Debug, job, "Slice", unit, "finished and returning: " + result);
    InitializedState()->Finish(OneSlice(slice));
    return result;
}

bool SliceDistributor::WorkAvailable(const Job&) const
{
    return InitializedState()->stage != Stage::Finished;
}

bool SliceDistributor::IsReadyToSendWork(const Job&, const Engine&) const
{
    return !InitializedState()->work.pending.empty();
}

float SliceDistributor::PercentDone(const Job&) const
{
    // The stitch counts as one more slice.
    const auto slices = static_cast<float>(std::max(Slices(), 0));
    const auto state = m_State.Lock();
    if (state->stage == Stage::Finished)
        return 100;
    const float finished = state->stage == Stage::Stitch ? slices : state->work.finished.size();
    return finished * 100 / (slices + 1);
}

String SliceDistributor::ReportStatus(const Job&) const
{
    const State state = m_State.Copy();
    if (state.stage == Stage::Finished)
        return "All Finished";
    if (state.stage == Stage::Stitch)
        return "Ready to stitch";
    return "Outstanding slices: " + state.work.inProgress.as_string()
        + "\n\nFinished slices: " + state.work.finished.as_string();
}

bool SliceDistributor::GetParameter(const Job& job, const String& name, String& value) const
{
    if (!(name %= p_JobSummary))
        return false;

    value = job.Parent() ? job.Name() : job.GetParameterString(p_Slices) + " Slices";
    return true;
}

bool SliceDistributor::SetParameter(Job&, const String& name, const String& value)
{
    if (!(name %= p_WorkFinished))
        return false;

    InitializedState()->Finish(OneSlice(value.Int()));
    return true;
}

void SliceDistributor::PackStatus(const Job&, OutStream& out) const
{
    const State state = m_State.Copy();
    const OutStream::Marker block(out, k_SliceRevision, static_cast<unsigned char>(state.stage));
    if (state.stage == Stage::Slices)
        out.Put(state.work.finished.as_string());
}

void SliceDistributor::UnpackStatus(Job&, InStream& in, unsigned int)
{
    _CallEntry here;

    const InStream::Block block(in);
    const auto stage = static_cast<Stage>(block.Flags());
    if (stage == Stage::Stitch || stage == Stage::Finished) {
        // Entering the same stage again would hand out a running stitch a second time.
        if (const auto state = m_State.Lock(); state->stage != stage)
            state->Enter(stage);
        return;
    }

    String text;
    in.Get(text);
    vector<FrameRange> finished = ParseRanges(text);
    for (FrameRange& range : finished) {
        range.last = std::min<int64>(std::max(range.first, range.last), FrameSet::k_MaxSpan);
        range.first = std::max(range.first, 1);
    }

    if (const auto state = m_State.Lock(); state->stage != Stage::Slices)
        state->Enter(Stage::Slices);
    InitializedState()->Finish(FrameSet(std::move(finished)));
}

void SliceDistributor::Copy(Job&, const Job& source)
{
    if (const auto* slices = dynamic_cast<const SliceDistributor*>(&source.GetDistributor()))
        m_State.Exchange(slices->m_State.Copy());
}

}
