#include <plonix/job.h>

#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <zelk/format.h>

namespace plonix {
namespace {

enum StatusTrait { k_Started = 0x1, k_Finished = 0x2, k_Failed = 0x4, k_Canceled = 0x8 };

struct StatusRow {
    const char* name;
    int traits;
};

/// In the order of the codes, starting with JobStatus::Paused.
constexpr StatusRow k_StatusRows[] = {
    {"Paused", 0},
    {"Pending", 0},
    {"Assigned", k_Started},
    {"In Progress", k_Started},
    {"Changed", k_Started},
    {"User Aborted", k_Canceled},
    {"Unsuccessful", k_Failed},
    {"Lost", k_Failed},
    {"Complete", k_Finished},
    {"Permanently Canceled", k_Finished | k_Canceled},
    {"Permanently Failed", k_Finished | k_Failed},
    {"Timed Out", k_Failed},
    {"Restarted", k_Failed},
    {"Orphaned", k_Finished | k_Failed},
    {"Administrator Abort", k_Canceled},
    {"Administrator Cancel", k_Finished | k_Canceled},
};

const StatusRow* FindStatusRow(int status)
{
    if (status < JobStatus::Paused || status > JobStatus::AdministratorCancel)
        return nullptr;
    return &k_StatusRows[status - JobStatus::Paused];
}

bool HasTrait(int status, StatusTrait trait)
{
    const StatusRow* row = FindStatusRow(status);
    return row && (row->traits & trait);
}

}

const char* JobStatus::Name(int status)
{
    const StatusRow* row = FindStatusRow(status);
    return row ? row->name : nullptr;
}

UID Job::Type() const
{
    return Inspect([](const Snapshot& state) {
        const String* type = state.values.Find(p_Type);
        return type ? UID(*type, /*throwOnError=*/false) : UID::Null;
    });
}

void Job::SetType(const UID& type)
{
    Set(p_Type, type.ToString());
}

String Job::TypeString() const
{
    const auto product = JobFactory::GetProduct(Type());
    return product ? product->Name() : "Unknown Product";
}

int Job::Status() const
{
    return GetParameterString(p_Status).Int();
}

void Job::SetStatus(int status)
{
    SetParameter(p_Status, std::to_string(status));
}

bool Job::IsStarted(int status) const
{
    return HasTrait(status, k_Started);
}

bool Job::IsFinished(int status) const
{
    return HasTrait(status, k_Finished);
}

bool Job::IsFailed(int status) const
{
    return HasTrait(status, k_Failed);
}

bool Job::IsCanceled(int status) const
{
    return HasTrait(status, k_Canceled);
}

bool Job::IsPaused(int status) const
{
    return status < 0;
}

String Job::StatusAsString(int status) const
{
    const char* name = JobStatus::Name(status);
    return name ? String(name) : SFormat("Extended: %d", status);
}

void Job::SetFinished()
{
    SetStatus(JobStatus::Complete);
    if (!FinishedTime())
        SetFinishedTime(Time::CurrentTime());
}

}
