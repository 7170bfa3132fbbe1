// What the primary master does when a render job arrives and when it ends.

#include <plonix/appqueries.h>
#include <plonix/framenumbering.h>
#include <plonix/jobevents.h>
#include <plonix/jobfactory.h>
#include <plonix/jobmessages.h>
#include <plonix/messenger.h>
#include <plonix/renderjob.h>
#include <zelk/log.h>

#include "base/startup.h"

namespace plonix {
namespace {

constexpr const char* k_FixSuffix = " - fix missing";

void AdoptInitialFormats(NewJobEvt& event)
{
    const auto job = std::dynamic_pointer_cast<RenderJob>(event.job);
    if (!job || !AppQueries::Current().IsTheMaster() || job->Get(p_InitImageFormat).Empty())
        return;

    LogDebug("Reset format strings in new RenderJob: " + job->Name());
    job->Set(p_ImageFormat, job->Get(p_InitImageFormat));
    job->Clear(p_InitImageFormat);
}

/// Returns null, and logs why, if the job is not to be validated.
RenderJob* JobToValidate(Job& job)
{
    const auto skip = [](const String& reason) {
        LogDebug(reason);
        return nullptr;
    };

    auto* render = dynamic_cast<RenderJob*>(&job);
    if (!AppQueries::Current().IsTheMaster())
        return skip("Only running the validation event on the primary master");
    if (!render)
        return skip("No post-validation: " + job.Name() + " is not a RenderJob");
    if (!SGetProductOption(job.Type(), p_PostJobValidation, k_On).Bool())
        return skip("No post-validation: " + job.Type().ToString()
                    + " post-job validation disabled");
    if (job.Get(p_JobIsDeleted).Bool())
        return skip("No post-validation: " + job.Name() + " is deleted");
    return render;
}

void ResubmitFrames(const Job& job, const String& frames)
{
    const bool isSequence = !job.GetParameterString(p_Range).Empty();
    const std::shared_ptr<Job> fix =
        isSequence ? CreateRepeatedJob(job, FrameSet::Parse(frames)) : CreateRepeatedJob(job);
    if (!fix)
        return;
    if (job.Name().EndsWith(k_FixSuffix) && fix->Get(p_Range) == job.Get(p_Range)) {
        LogError("Post-validation resubmit already failed: Will not try again");
        return;
    }

    fix->SetName(job.Name() + k_FixSuffix);
    if (job.IsPaused() || job.Get(p_JobIsPaused).Bool())
        fix->SetStatus(JobStatus::Paused);
    Messenger::Send(JobMsg::Create(fix));
}

void ValidateImages(ValidateJobEvt& event)
{
    RenderJob* job = JobToValidate(*event.job);
    if (!job)
        return;

    const String missing =
        job->CheckExpectedFiles(job->GetParameterOrOption(p_MinimumImageSize).Int());
    if (missing.Empty()) {
        LogDebug("Post-validation succeess: " + job->Name());
        return;
    }

    event.valid = false;
    LogError("Validation found missing frames for job " + job->Name() + ": " + missing);
    ResubmitFrames(*job, missing);
}

}

void ConnectRenderJobs(Receiver& library)
{
    NewJobEvt::AddHandler(&library, AdoptInitialFormats);
    ValidateJobEvt::AddHandler(&library, ValidateImages);
}

}
