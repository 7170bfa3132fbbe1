#include "jobfields.h"

#include <plonix/jobfactory.h>

namespace plonix {

UID TransferJobType(Wire& wire, std::shared_ptr<Job>& job)
{
    if (!job && !wire.Reading())
        Exception::Throw("JobMsg", "Pack", Err::WrongState, "No job to send");

    UID type = job ? job->Type() : UID::Null;
    wire(type);
    if (!job)
        job = JobFactory::CreateJob(type);
    return type;
}

void TransferJob(Wire& wire, Job& job, unsigned version)
{
    if (wire.Reading())
        job.UnpackObject(wire.In(), version);
    else
        job.PackObject(wire.Out());
}

}
