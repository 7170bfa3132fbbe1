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
    if (!wire.Reading())
        return job.PackObject(wire.Out());

    const UID type = job.Type();
    job.UnpackObject(wire.In(), version);
    // A job whose type is missing or differs from its class cannot be copied.
    if (job.Type() != type) {
        Exception::Throw("JobMsg", "Unpack", Err::ReadFailed,
                         "A job of type {" + type.ToString() + "} has the \"Type\" '"
                             + job.Get(p_Type) + "'");
    }
}

}
