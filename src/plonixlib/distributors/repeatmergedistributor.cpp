#include <plonix/repeatmergedistributor.h>

#include <plonix/appqueries.h>
#include <plonix/engine.h>
#include <plonix/failures.h>
#include <plonix/mergenames.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/optionsfile.h>
#include <zelk/outstream.h>

#include "distributors/mergeplan.h"
#include "distributors/units.h"

namespace plonix::RepeatMerge {
namespace {

constexpr signed char k_PlanRevision = 1;
constexpr unsigned int k_FrameBias = 0x80000000; // makes frame numbers unsigned in "WorkFinished"
constexpr int k_IDLength = 36;

enum PlanFlags : unsigned char { k_NoPlan = 0, k_PlanDone = 1, k_PlanOpen = 2 };

unsigned int RepeatOf(const plonix::Job& job)
{
    return job.GetParameterString(p_Repeat).Uint();
}

FrameOrder FrameOrderOf(const plonix::Job& job)
{
    int mode = job.GetParameterString(p_Mode).Int();
    if (mode == -1)
        mode = job.GetOption(p_DistributeDefault).Int();
    return mode == 0 ? FrameOrder::FrameByFrame : FrameOrder::PassByPass;
}

bool IsMerging(const plonix::Job& job)
{
    return job.Status() == k_Merging;
}

/// An engine that has failed on the job counts as unable to merge, because it may get no more of it.
Holder HolderOf(const plonix::Job& job, const UID& id)
{
    const Engine engine = AppQueries::Current().GetEngineByID(id);
    if (!engine.Online())
        return Holder::Offline;

    const bool canMerge = engine.UseCPUsAtTime(Time::CurrentTime()) > 0
        && engine.CanWorkOnType(job.Type()) && engine.CanWorkOnPool(job.Pool())
        && !job.Excludes(engine) && Failures::EngineJobFailuresCount(id, job.ID()) == 0;
    return canMerge ? Holder::CanMerge : Holder::CannotMerge;
}

std::optional<Step> NextStep(const Plan& plan, const plonix::Job& job, const Engine& engine)
{
    map<UID, Holder> known; // a few engines hold the images of many frames
    const auto holderOf = [&](const UID& id) {
        const auto found = known.find(id);
        return found != known.end() ? found->second : known[id] = HolderOf(job, id);
    };
    return IsMerging(job) ? plan.NextWithoutRenders(engine.ID(), holderOf)
                          : plan.Next(engine.ID(), holderOf);
}

/// The counter is kept in the options file, so that seeds do not repeat after a restart.
unsigned int TakeSeed(const UID& type)
{
    constexpr unsigned int k_Highest = std::numeric_limits<unsigned int>::max();

    OptionsFile& options = AppQueries::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    const String section = type.ToString();
    const unsigned int configured = options.GetValue(section, p_MaxSeed, 0u);
    const unsigned int highest = configured ? configured : k_Highest;
    const unsigned int last = options.GetValue(section, p_NextSeed, highest);
    const int increment = std::max(1, options.GetValue(section, p_SeedInc, 1));

    const unsigned int seed = last < highest ? last + increment : 0;
    options.SetValue(section, p_NextSeed, seed);
    return seed;
}

String NameOf(const Step& step, int repeat, int width)
{
    const bool hasFrame = step.frame != k_SingleFrame;
    if (repeat == 1)
        return hasFrame ? SFormat("%0*d", width, step.frame) : "Single Frame";

    const bool merge = step.type == WorkType::Merge;
    const String name = SFormat("%s %0*d of %0*d", merge ? "Merge" : "Rep", width, step.number,
                                width, repeat - merge);
    return hasFrame ? SFormat("Frame %0*d (%s)", width, step.frame, name.c_str()) : name;
}

void StoreStep(plonix::Job& unit, const Step& step)
{
    unit.Set(p_WorkType, String().AppendSigned(static_cast<int>(step.type)));
    unit.Set(p_Frame, String().AppendSigned(step.frame));
    unit.Set(p_Repeat, String().AppendSigned(step.number));
    if (step.type == WorkType::Render) {
        unit.Set(p_Seed, String().AppendUnsigned(TakeSeed(unit.Type())));
        return;
    }
    unit.Set(p_ClientL, step.left.engine.ToString());
    unit.Set(p_FileL, step.left.file.ToString());
    if (!step.right.file)
        return;
    unit.Set(p_ClientR, step.right.engine.ToString());
    unit.Set(p_FileR, step.right.file.ToString());
}

Step StepOfUnit(const plonix::Job& unit)
{
    const bool merge = unit.Get(p_WorkType).Int() == static_cast<int>(WorkType::Merge);
    Step step{merge ? WorkType::Merge : WorkType::Render, unit.Get(p_Frame).Int(),
              unit.GetParameterString(p_Repeat).Int()};
    step.left.file.FromString(unit.Get(p_FileL));
    step.right.file.FromString(unit.Get(p_FileR));
    return step;
}

/// The value of "WorkFinished", such as "R8000000C:3" for the third render of frame 12.
String EncodeStep(const Step& step)
{
    return SFormat("%c%X:%X", step.type == WorkType::Merge ? 'M' : 'R', step.frame + k_FrameBias,
                   step.number);
}

std::optional<Step> DecodeStep(const String& value)
{
    const int colon = value.Find(':', 1);
    if (colon < 0)
        return std::nullopt;
    return Step{value.StartsWith("M") ? WorkType::Merge : WorkType::Render,
                static_cast<int>(value.Mid(1).Uint(16) - k_FrameBias),
                value.Mid(colon + 1).Int(16)};
}

std::optional<UID> ReadReportedID(const String& text, const char* what)
{
    UID id;
    if (id.FromString(text))
        return id;

    LogWarning(SFormat("Could not determine %s ID from: ", what) + text);
    return std::nullopt;
}

}

std::shared_ptr<const Plan> Distributor::CurrentPlan(const plonix::Job& job) const
{
    const String range = job.GetParameterString(p_Range);
    const unsigned int repeat = RepeatOf(job);
    for (std::shared_ptr<const Plan> plan = m_Plan.Copy();;) {
        if (plan && plan->IsFor(range, repeat))
            return plan;

        auto made =
            std::make_shared<Plan>(plan ? plan->Edited(range, repeat) : Plan(range, repeat));
        const auto held = m_Plan.Lock();
        if (*held == plan)
            *held = std::move(made);
        plan = *held;
    }
}

void Distributor::Store(Plan plan)
{
    if (plan.IsDone())
        m_MergeLog.Exchange(nullptr);
    m_Plan.Exchange(std::make_shared<Plan>(std::move(plan)));
}

void Distributor::RestartFrameOrder()
{
    if (const auto current = m_Plan.Copy()) {
        Plan plan = *current;
        plan.RestartFrameOrder();
        Store(std::move(plan));
    }
}

bool Distributor::HasBegun(const plonix::Job&) const
{
    const auto plan = m_Plan.Copy();
    return plan && plan->HasBegun();
}

FrameSet Distributor::FramesWithoutImage(const plonix::Job& job) const
{
    return CurrentPlan(job)->FramesWithoutImage();
}

bool Distributor::RemoveImagesOf(const std::function<bool(const UID& engine)>& isGone)
{
    const auto current = m_Plan.Copy();
    if (!current)
        return false;

    Plan plan = *current;
    if (!plan.RemoveImagesOf(isGone))
        return false;
    Store(std::move(plan));
    return true;
}

std::shared_ptr<plonix::Job> Distributor::GetNextChildJob(plonix::Job& job, const Engine& engine)
{
    _CallEntry here;

    Plan plan = *CurrentPlan(job);
    if (job.UsageLimit() == 1)
        plan.RestoreFrameOrder();
    else
        plan.ChooseFrame(m_Retries.Copy());
    const std::optional<Step> step = NextStep(plan, job, engine);
    if (!step || !plan.Start(*step))
        return nullptr;
    if (step->type == WorkType::Render)
        plan.MoveOnFrom(step->frame, FrameOrderOf(job));

    const std::shared_ptr<plonix::Job> unit = NewUnit(job);
    StoreStep(*unit, *step);
    unit->SetName(NameOf(*step, plan.Repeat(), PaddedWidth(job, 4)));
    Store(std::move(plan));
    m_Retries.Lock()->UnitSent();
    return unit;
}

bool Distributor::ChildJobStarted(plonix::Job& job, const plonix::Job& unit, const Engine&)
{
    _CallEntry here;

    Plan plan = *CurrentPlan(job);
    if (!plan.Start(StepOfUnit(unit)))
        return false;

    Store(std::move(plan));
    return true;
}

String Distributor::ChildJobFinished(plonix::Job& job, const plonix::Job& unit)
{
    _CallEntry here;

    const Step step = StepOfUnit(unit);
    Plan plan = *CurrentPlan(job);
    // The other images could never be merged without that of a unit that was stopped permanently.
    const bool lacksImage = plan.Repeat() > 1 && (unit.IsCanceled() || unit.IsFailed());
    const bool finished = unit.IsFinished() && !lacksImage;
    plan.EndUnit(step.frame, unit.ID(), finished ? ImageUse::Merge : ImageUse::Discard);
    // "WorkFinished" would be too late: a mirror gets the job first, with the images that a finished
    // merge has used, and cannot tell them from that value.
    if (finished)
        plan.Finish(step);
    else
        plan.Requeue(step, unit.IsFailed() && job.UsageLimit() != 1);
    Store(std::move(plan));
    if (finished)
        m_Retries.Lock()->UnitCompleted();
    else if (unit.IsFailed())
        m_Retries.Lock()->UnitFailed();
    return finished ? EncodeStep(step) : String();
}

String Distributor::OnChildChange(plonix::Job& job, const plonix::Job& unit, const String& name,
                                  const String& value)
{
    if (name %= p_SharedOutput)
        return AddPartialImage(job, unit, value) ? p_SharedOutput : k_Empty;
    if (name %= p_MergeLog)
        WriteMergeLog(job, value);
    return {};
}

bool Distributor::AddPartialImage(const plonix::Job& job, const plonix::Job& unit,
                                  const String& report)
{
    const auto engine = ReadReportedID(report.Left(k_IDLength), "client");
    const auto file = engine ? ReadReportedID(report.Right(k_IDLength), "file") : std::nullopt;
    if (!file)
        return false;

    const int frame = unit.Get(p_Frame).Int();
    Plan plan = *CurrentPlan(job);
    plan.AddImage(frame, *engine, *file, unit.ID());
    Store(std::move(plan));
    WriteMergeLog(job,
                  unit.Name() + SFormat(" Added Merge [%d] {", frame) + engine->ToString() + "}:{"
                      + file->ToString() + "}");
    return true;
}

void Distributor::WriteMergeLog(const plonix::Job& job, const String& line)
{
    if (!m_Plan.Copy()
        || !AppQueries::GetOptions().GetValue(job.Type().ToString(), p_LogMergeStatus, false))
        return;

    try {
        std::shared_ptr<Log> log = m_MergeLog.Copy();
        if (!log) {
            const Path directory = Application::GetLogDir() / "RepeatMerge";
            const Path name = job.ID().ToString() + "__" + job.Name() + ".log";
            directory.MakeDir();
            log = std::make_shared<Log>(directory / name.MakeSafe(/*keepRoot=*/false, "_"),
                                        LogLevel::Status, /*eraseOld=*/false);
            m_MergeLog.Exchange(log);
        }
        log->DoLog(LogLevel::Status, line);
    } catch (const Exception&) {
        // The failure has been logged, and must not cost the job its partial image.
    }
}

bool Distributor::WorkAvailable(const plonix::Job& job) const
{
    const auto plan = CurrentPlan(job);
    return IsMerging(job) ? plan->HasUnmergedImages() : !plan->IsDone();
}

bool Distributor::IsReadyToSendWork(const plonix::Job& job, const Engine& engine) const
{
    return NextStep(*CurrentPlan(job), job, engine).has_value();
}

float Distributor::PercentDone(const plonix::Job&) const
{
    const auto plan = m_Plan.Copy();
    if (!plan || plan->IsTooLarge())
        return 0;
    return static_cast<float>(uint64{plan->FinishedUnits()} * 100) / plan->TotalUnits();
}

String Distributor::ReportStatus(const plonix::Job&) const
{
    const auto plan = m_Plan.Copy();
    return plan ? plan->Report() : "Distributor is not initialized";
}

bool Distributor::GetParameter(const plonix::Job& job, const String& name, String& value) const
{
    if (!(name %= p_JobSummary))
        return false;

    value = job.GetParameterString(p_Range);
    if (const unsigned int repeat = RepeatOf(job); repeat > 1)
        value += SFormat("%s%u reps", value.Empty() ? "" : " x ", repeat);
    if (value.Empty())
        value = "single frame";
    return true;
}

bool Distributor::SetParameter(plonix::Job& job, const String& name, const String& value)
{
    if (!(name %= p_WorkFinished))
        return (name %= p_MergeLog) || (name %= p_SharedOutput);

    if (const std::optional<Step> step = DecodeStep(value)) {
        Plan plan = *CurrentPlan(job);
        plan.Finish(*step);
        Store(std::move(plan));
    }
    return true;
}

void Distributor::PackStatus(const plonix::Job& job, OutStream& out) const
{
    const auto plan = m_Plan.Copy() ? CurrentPlan(job) : nullptr;
    const OutStream::Marker block(out, k_PlanRevision,
                                  !plan                ? k_NoPlan
                                      : plan->IsDone() ? k_PlanDone
                                                       : k_PlanOpen);
    if (plan)
        plan->Write(out);
}

void Distributor::UnpackStatus(plonix::Job& job, InStream& in, unsigned int)
{
    _CallEntry here;

    const InStream::Block block(in);
    if (block.Flags() == k_NoPlan) {
        m_Plan.Exchange(nullptr);
        return;
    }

    Plan plan(job.GetParameterString(p_Range), RepeatOf(job));
    if (block.Flags() == k_PlanDone)
        plan.FinishAll();
    else
        plan.Read(in);
    Store(std::move(plan));
}

void Distributor::Copy(plonix::Job&, const plonix::Job& source)
{
    if (const auto* other = dynamic_cast<const Distributor*>(&source.GetDistributor())) {
        m_Plan.Exchange(other->m_Plan.Copy());
        m_MergeLog.Exchange(other->m_MergeLog.Copy());
        m_Retries.Exchange(other->m_Retries.Copy());
    }
}

}
