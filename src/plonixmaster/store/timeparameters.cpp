#include "store/timeparameters.h"

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <wx/stringtotime.h>

namespace plonix {

void TryParsingTimeParameter(const Job& job, const String& name, String& value)
{
    const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), name);
    if (!parameter || parameter->GetType() != Parameter::Time || value == parameter->GetDefault())
        return;

    if (const Time time = StringToTime(value).value_or(Time()))
        value = String(std::to_string(time.TotalMilliseconds()));
}

void TryParsingTimeParameters(Job& job)
{
    for (const auto& [name, given] : job.GetValues()) {
        String value = given;
        TryParsingTimeParameter(job, name, value);
        if (value != given)
            job.Set(name, value);
    }
}

}
