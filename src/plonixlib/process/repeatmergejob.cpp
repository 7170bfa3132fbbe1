#include <plonix/repeatmergejob.h>

#include <plonix/appqueries.h>
#include <plonix/fileserver.h>
#include <plonix/framenumbering.h>
#include <plonix/jobevents.h>
#include <plonix/jobmessages.h>
#include <plonix/messenger.h>
#include <plonix/parameterrows.h>
#include <plonix/workmessages.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/process.h>

#include "process/download.h"

namespace plonix::RepeatMerge {
namespace {

using namespace std::chrono_literals;

constexpr int k_MergeInput =
    Parameter::Advanced | Parameter::JobParameter | Parameter::NoInputDisplay;

constexpr ParameterRow k_MergeExecutableRow = {
    .name = p_MergeExecutable,
    .niceName = "Merge Executable",
    .type = Parameter::File,
    .flags = Parameter::Advanced | Parameter::Engine | Parameter::NoParamDefault
        | Parameter::JobParameter | Parameter::Option,
    .defaultValue = "mximerge",
    .help = "Executable used to merge MXIs",
};

constexpr ParameterRow k_MergeOutputRows[] = {
    {.name = "Output Parameters",
     .type = Parameter::Separator,
     .flags = Parameter::JobParameter | Parameter::NoInputDisplay,
     .help = "Values that show details about the output from a specific work unit and the final "
             "output expected from the job."},
    {.name = p_Output,
     .niceName = "Output",
     .type = Parameter::File,
     .flags = Parameter::JobParameter,
     .help = "Specifies the full path and name of the image file. If the job has a range, the name "
             "needs the frame, such as $(Frame.Pad:4). Otherwise all frames are written into the "
             "same file.",
     .settings = {{Setting::Prompt, "Specify the path and filename of the rendered image file"}}},
    {.name = p_ClientL, .type = Parameter::ID, .flags = k_MergeInput},
    {.name = p_FileL, .type = Parameter::ID, .flags = k_MergeInput},
    {.name = p_ClientR, .type = Parameter::ID, .flags = k_MergeInput},
    {.name = p_FileR, .type = Parameter::ID, .flags = k_MergeInput},
};

constexpr CommandRow k_MergeCommands[] = {
    {.name = c_StopAllAndMerge,
     .flags = Command::ForParent,
     .help = "Stop all passes of this job, and merge the images that exist",
     .restriction = "Stop Work"},
    {.name = c_StopAndMerge,
     .flags = Command::ForChild,
     .help = "Stop this pass, and merge the image that it has so far",
     .restriction = "Stop Work"},
};

/// Keeps each job's partial images shared until the job finishes. Thread-safe.
class SharedOutputFiles : public Receiver {
public:
    static SharedOutputFiles& Instance()
    {
        static auto& instance = *new SharedOutputFiles; // never destroyed
        return instance;
    }

    UID Share(const UID& job, const Path& file)
    {
        FileServer::SharedFiles shares = m_Shares.With([&](auto& all) { return all[job]; });
        return shares.Share(file);
    }

private:
    SharedOutputFiles()
    {
        FinishedJobEvt::AddHandler(this, [this](const FinishedJobEvt& event) {
            const UID job = event.job->ID();
            const auto unsharedOutsideTheLock = m_Shares.Lock()->extract(job);
        });
    }

    Guarded<map<UID, FileServer::SharedFiles>> m_Shares;
};

UID IDValue(const plonix::Job& job, const char* name)
{
    return UID(job.Get(name), /*throwOnError=*/false);
}

/// Retries, because a file server may refuse to move a file that is being written.
bool MoveOutOfTheWay(const Path& file, const Path& target)
{
    const auto deadline = std::chrono::steady_clock::now() + 15s;
    while (File::Exists(file) && std::chrono::steady_clock::now() < deadline) {
        try {
            File::MoveReplacing(file, target);
            return true;
        } catch (const Exception&) {
            LogDebug("Waiting to interrupt after MXI is no longer in use");
            Platform::Sleep(100ms);
        }
    }
    return false;
}

}

void FillProduct(Product& product)
{
    Distributor::FillProduct(product);
    AddRow(product, k_MergeExecutableRow);
    RenderJob::FillProduct(product, RenderJob::SequenceRows::Omit);
    AddRows(product, k_MergeOutputRows);
    AddRows(product, k_MergeCommands);
}

Job::Job() : RenderJob(std::make_unique<RepeatMerge::Distributor>()) {}

bool Job::IsFinished(int status) const
{
    return status == k_Stopped || RenderJob::IsFinished(status);
}

String Job::StatusAsString(int status) const
{
    if (status == k_Merging)
        return "Merging";
    return status == k_Stopped ? "Stopped" : RenderJob::StatusAsString(status);
}

void Job::SetFinished()
{
    if (Status() != k_Merging)
        return RenderJob::SetFinished();

    const FrameSet missing =
        static_cast<const RepeatMerge::Distributor&>(GetDistributor()).FramesWithoutImage(*this);
    if (missing.has(k_SingleFrame))
        SetNote("Stopped before there was an image");
    else if (!missing.empty())
        SetNote("Stopped before these frames had an image: " + missing.as_string());
    SetStatus(k_Stopped);
    SetFinishedTime(Time::CurrentTime());
}

bool Job::IsMerge() const
{
    return Get(p_WorkType).Int() == static_cast<int>(WorkType::Merge);
}

bool Job::HasSingleInput() const
{
    return IsMerge() && !IDValue(*this, p_FileR);
}

bool Job::GetParameter(const String& name, String& value) const
{
    if (name %= p_RealOutput) {
        const Path fixed = m_Unit.Copy().realOutput;
        value = fixed.Empty() ? ComputeRealOutput(/*willBeMerged=*/false) : fixed;
    } else if (name %= p_RealFileL) {
        value = m_Unit.Copy().leftFile;
    } else if (name %= p_RealFileR) {
        value = m_Unit.Copy().rightFile;
    } else {
        return RenderJob::GetParameter(name, value);
    }
    return true;
}

bool Job::SetParameter(const String& name, const String& value)
{
    // Engines derive from "Repeat" which step writes the final image, so it must match the plan.
    if ((name %= p_Repeat) && value != GetParameterString(p_Repeat)
        && GetDistributor().HasBegun(*this)) {
        LogWarning("Job '" + Name()
                   + "' cannot change the number of repetitions once processing has begun. "
                     "Ignoring request.");
        return false;
    }
    // The command can arrive after the end of the job.
    if ((name %= p_Status) && value.Int() == k_Merging && IsFinished())
        return false;
    return RenderJob::SetParameter(name, value);
}

Path Job::ComputeRealOutput(bool willBeMerged) const
{
    const RawValuesScope raw; // the output belongs beside the scene, not beside a translated copy
    Path output = FormatStringWithParameters("$(Output)");
    if (output.Empty())
        output = Path(FormatStringWithParameters("$(Scene)")).SwapExtension(GetOutputExtension());
    if (willBeMerged)
        return GetRealPath(output).Dequote();
    output = output.Dequote();
    return output.IsAbsolute() ? output : ProcessJob::DetermineStartDirectory() / output;
}

Path Job::GetRealPath(const Path& output) const
{
    const int frame = Get(p_Frame).Int();
    const String prefix = (IsMerge() ? "M" : "R")
        + (frame == k_SingleFrame ? String() : SFormat("%04d-", frame))
        + SFormat("%04d_", GetParameterString(p_Repeat).Int());
    return GetJobLocalFolder() / (prefix + output.Leaf().Dequote());
}

ExpectedFrames Job::GetOwnFrames() const
{
    if (!Parent())
        return RenderJob::GetOwnFrames();
    if (WillBeMerged())
        return {};

    const int frame = Get(p_Frame).Int();
    const int number = frame == k_SingleFrame ? 0 : frame;
    return {.frames = {{number, number}}};
}

bool Job::ProcessCommand(const String& command, void* data)
{
    if (command == c_StopAllAndMerge) {
        LogStatus("Stopping all work from this Job for immediate merging");
        Messenger::Send(
            JobParameterMsg::Create(ID(), p_Status, String().AppendSigned(int{k_Merging})));
        Messenger::Send(StopAllWorkMsg::Create(ID(), k_Stopped, String()));
        return true;
    }
    if (command == c_StopAndMerge) {
        LogStatus("Stopping this work for immediate merging");
        Messenger::Send(
            StopWorkMsg::Create(ID(), k_Stopped, "User requested to stop and merge the work"));
        return true;
    }
    return RenderJob::ProcessCommand(command, data);
}

int Job::Execute()
{
    if (HasSingleInput())
        return KeepSingleImage();

    // A unit that was stopped before its program ran has no image, and must not count as finished.
    const int status = RenderJob::Execute();
    return status == k_Stopped && !m_Unit.Copy().spawned ? JobStatus::UserAborted : status;
}

int Job::KeepSingleImage()
{
    _CallEntry here;

    if (!PreExecute()) {
        const int interrupt = m_Unit.Copy().interruptStatus;
        return interrupt != 0 ? interrupt : JobStatus::Unsuccessful;
    }

    const Path output = ComputeRealOutput(/*willBeMerged=*/false);
    const Path partial = output + "_PART";
    try {
        File::Copy(m_Unit.Copy().leftFile, partial);
        File::MoveReplacing(partial, output);
    } catch (const Exception& e) {
        File::Delete(partial);
        DoWorkParameterChange(p_LastError, e.Message());
        return JobStatus::Unsuccessful;
    }
    SetNoteAndLog("Kept the only image of the frame: " + output.Leaf(), LogLevel::Info);
    return JobStatus::Complete;
}

bool Job::PreExecute()
{
    _CallEntry here;

    if (!RenderJob::PreExecute())
        return false;
    if (!IsMerge())
        return true;

    const Path left = FindInput(p_ClientL, p_FileL);
    m_Unit.Lock()->leftFile = left;
    if (left.Empty() || HasSingleInput())
        return !left.Empty();

    const Path right = FindInput(p_ClientR, p_FileR);
    m_Unit.Lock()->rightFile = right;
    return !right.Empty();
}

Path Job::FindInput(const char* engine, const char* file)
{
    const UID owner = IDValue(*this, engine);
    const UID share = IDValue(*this, file);
    if (owner && owner != Platform::GetUniqueSystemID())
        return DownloadInput(owner, share);

    const Path path = FileServer::GetPath(share);
    if (path.Empty())
        ReportFailure("The partial image {" + share.ToString() + "} is no longer shared");
    return path;
}

Path Job::DownloadInput(const UID& engine, const UID& share)
{
    SetNoteAndLog("Downloading: client {" + engine.ToString() + "} file {" + share.ToString() + "}",
                  LogLevel::Status);
    const std::optional<Download> download = AwaitDownload(
        m_DownloadEnded, [&] { return FileServer::Request(engine, share, /*follow=*/false); });

    const UnitState unit = m_Unit.Copy();
    if (!download || unit.interruptStatus != 0 || unit.stoppedForMerge)
        return {};
    const Path file = TakeDownload(download->result);
    if (file.Empty() || !IsStarted())
        return {};

    DoWorkParameterChange(p_Note, k_Empty);
    return file;
}

Path Job::TakeDownload(const FileReceivedEvt& download)
{
    const Path name = download.remotePath.Leaf().Dequote();
    if (download.status != 0 || name.Empty() || File::IsDotOrDotDot(name)) {
        SetNoteAndLog(SFormat("Error (%d): ", download.status) + download.statusText,
                      LogLevel::Warning);
        SetNoteAndLog(SFormat("Result (%d): ", download.osError) + download.detail,
                      LogLevel::Warning);
        SetNoteAndLog("Remote MXI download failed", LogLevel::Warning);
        DoWorkParameterChange(p_LastError, "Remote MXI download failed: " + download.statusText);
        return {};
    }

    const Path file = (GetJobLocalFolder() / name).Dequote();
    File::MoveReplacing(download.localFile, file);
    SetNoteAndLog("Received MXI: " + name, LogLevel::Info);
    return file;
}

String Job::CreateCommandLine(Path& executable)
{
    _CallEntry here;

    // A unit's own "Repeat" is the number of its step.
    const std::shared_ptr<plonix::Job> parent = AppQueries::Current().GetJobByID(Parent());
    if (!parent) {
        Exception::Throw("RepeatMerge::Job", "CreateCommandLine", Err::NotFound,
                         "Cannot find the job of work '" + Name() + "'");
    }
    const int repeat = parent->GetParameterString(p_Repeat).Int();
    const bool willBeMerged =
        IsMerge() ? GetParameterString(p_Repeat).Int() < repeat - 1 : repeat > 1;
    const Path output = ComputeRealOutput(willBeMerged);
    m_Unit.With([&](UnitState& unit) {
        unit.willBeMerged = willBeMerged;
        unit.realOutput = output;
    });

    const String note = (IsMerge() ? String() : FormatStringWithParameters("Seed: $(Seed)"))
        + (willBeMerged ? "... will be merged" : "... will not be merged");
    SetNoteAndLog(note, LogLevel::Debug);
    WriteMergeLog(note);
    return IsMerge() ? CreateMergeCommand(executable) : CreateRenderCommand(executable);
}

String Job::GetLatestExecutable()
{
    return IsMerge() ? GetLatestMergeExecutable() : GetLatestRenderExecutable();
}

void Job::OnProcessSpawned()
{
    m_Unit.Lock()->spawned = true;
    if (IsMerge()) {
        SetNoteAndLog(FormatStringWithParameters("Merging: $(RealFileL.File) + $(RealFileR.File)"),
                      LogLevel::Info);
    }
}

void Job::OnProcessEnded()
{
    _CallEntry here;

    const bool isStored = ConfirmOutputStored();
    const CommonMutex<>::Hold hold(m_EndOfWork);
    const UnitState unit = m_Unit.Copy();
    const String kind = TypeString() + (IsMerge() ? " merge" : " render");
    // A program that stays after its success message is killed with this status.
    const bool isComplete = unit.interruptStatus == JobStatus::Complete;
    if (unit.interruptStatus != 0 && !isComplete) {
        SetNoteAndLog(kind + " work was interrupted. No merge operations will occur",
                      LogLevel::Warning);
        WriteMergeLog("work was interrupted");
    } else if (!isComplete && !unit.stoppedForMerge && !AcceptsExitCode(GetProcess()->Result())) {
        SetNoteAndLog(kind + " work did not finish successfully. No merge operations will occur.",
                      LogLevel::Warning);
        WriteMergeLog("work did not finish successfully");
    } else if (!isStored || !CheckOutput(unit)) {
        SetNoteAndLog("Real Output: " + unit.realOutput, LogLevel::Info);
        SetNoteAndLog("Error: " + kind + " finished without generating the real output",
                      LogLevel::Error);
        WriteMergeLog("finished without generating real output: " + unit.realOutput);
        // It is no failure that a render was stopped before it had an image.
        Interrupt(unit.stoppedForMerge ? JobStatus::UserAborted : JobStatus::Unsuccessful);
    } else if (unit.willBeMerged) {
        ShareOutput(unit.realOutput);
    } else {
        WriteMergeLog("finished but is not merging");
    }
}

bool Job::ConfirmOutputStored()
{
    const UnitState unit = [this] {
        // Interrupt returns the image to its place before it releases the lock.
        const CommonMutex<>::Hold hold(m_EndOfWork);
        const auto state = m_Unit.Lock();
        state->ended = true;
        return *state;
    }();
    // Without the lock, because a slow disk must not block Interrupt.
    const bool isChecked = unit.willBeMerged || GetParameterOrOption(p_CheckImages).Bool();
    return !isChecked || IsStopped() || ConfirmStored(unit.realOutput);
}

bool Job::CheckOutput(const UnitState& unit)
{
    if (AllowCheckFiles())
        return DoCheckFile(unit.realOutput, GetParameterOrOption(p_MinimumImageSize).Int());
    // Later merges would fail at an empty image forever.
    return DoCheckFile(unit.realOutput, unit.willBeMerged ? 0 : -1);
}

void Job::ShareOutput(const Path& output)
{
    const UID share = SharedOutputFiles::Instance().Share(Parent(), output);
    if (!share)
        return Interrupt(JobStatus::Unsuccessful);

    // The master will not render this pass again, so a worker that is killed must still know it.
    FileServer::SaveShares();
    SetNoteAndLog("Output shared ID: " + share.ToString(), LogLevel::Info);
    SetNoteAndLog("Output ready to merge: " + output.Leaf(), LogLevel::Info);
    DoWorkParameterChange(p_SharedOutput,
                          Messenger::ClientID().ToString() + ":" + share.ToString());
}

void Job::WriteMergeLog(const String& text)
{
    DoWorkParameterChange(p_MergeLog, Name() + " " + text);
}

void Job::Interrupt(int status)
{
    _CallEntry here;

    const CommonMutex<>::Hold hold(m_EndOfWork);
    if (status == k_Stopped)
        SetNoteAndLog("Stopped processing at user request", LogLevel::Status);
    const Path output = m_Unit.With([&](UnitState& unit) {
        if (status == k_Stopped)
            unit.stoppedForMerge = true;
        else
            unit.interruptStatus = status;
        return unit.ended ? Path() : unit.realOutput;
    });

    // A renderer that is killed may leave its image half written.
    const Path kept = output + "_STOP";
    const bool moved =
        !output.Empty() && !File::IsDirectory(output) && MoveOutOfTheWay(output, kept);
    RenderJob::Interrupt(status);
    m_DownloadEnded.Signal();
    if (moved)
        File::MoveReplacing(kept, output);
}

}
