#include "distributors/units.h"

#include <plonix/jobfactory.h>

namespace plonix {

std::shared_ptr<Job> NewUnit(const Job& job)
{
    std::shared_ptr<Job> unit = JobFactory::CreateJob(job.Type());
    unit->Copy(job, /*withDistributor=*/false);
    unit->SetID(UID(true));
    unit->SetParent(job.ID());
    return unit;
}

int NameWidth(int highest)
{
    int width = 4;
    for (int rest = highest / 10'000; rest > 0; rest /= 10)
        ++width;
    return width;
}

int PaddedWidth(const Job& job, int width)
{
    return job.GetOption(p_PadChildName).Bool() ? width : 0;
}

void LogAboutUnit(LogLevel level, const Job& job, const char* what, const Job& unit,
                  const String& message)
{
    if (WouldLog(level))
        GlobalLog(level, "Job '" + job.Name() + "' " + what + " '" + unit.Name() + "' " + message);
}

}
