#include "store/jobfiles.h"

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>

#include "base/secretfiles.h"
#include "store/bytes.h"
#include "store/database.h"
#include "wx/zip.h"

namespace plonix {
namespace {

int JobPermissions(const Job& job)
{
    return PermissionsFor({{job.Type(), job.GetValues().ToMap()}});
}

}

std::string PackJob(const Job& job)
{
    return PackBytes([&](OutStream& out) {
        out.Put(job.Type());
        out.Put(k_PlonixVersion);
        job.PackObject(out);
        job.GetDistributor().PackStatus(job, out);
    });
}

std::shared_ptr<Job> UnpackJob(std::string_view bytes, const Path& file)
{
    BytesReader in(bytes);
    UID type;
    unsigned int version = 0;
    in.Get(type);
    in.Get(version);

    const std::shared_ptr<Job> job = JobFactory::CreateBlankJob(type);
    job->UnpackObject(in, version);
    job->GetDistributor().UnpackStatus(*job, in, version);

    // Saving and deleting the job would miss a file with any other name.
    if (!job->ID() || job->ID() != IDOfFile(file) || job->Type() != type) {
        FileException::Throw(file, "Jobs", "UnpackJob", Err::ReadFailed,
                             "The file holds another job: " + job->ID().ToString());
    }
    return job;
}

void WriteJobFile(const Path& file, const Job& job)
{
    _CallEntry here;

    ReplaceBytes(file, PackJob(job), JobPermissions(job));
}

std::shared_ptr<Job> ReadJobFile(const Path& file)
{
    return UnpackJob(ReadBytes(file), file);
}

uint64 WriteJobArchive(const Path& archive, const Job& job, const std::string& history)
{
    _CallEntry here;

    const String id = job.ID().ToString();
    const std::string zip = PackZip(
        {{id + k_JobExtension, PackJob(job)}, {id + k_HistoryExtension, history}}, job.Name());
    ReplaceBytes(archive, zip, JobPermissions(job));
    return zip.size();
}

ArchivedJob ReadJobArchive(const Path& archive)
{
    _CallEntry here;

    const std::string zip = ReadBytes(archive);
    const String id = IDOfFile(archive).ToString();
    const auto job = UnpackZipEntry(zip, id + k_JobExtension);
    if (!job)
        FileException::Throw(archive, "Jobs", "ReadJobArchive", Err::NotFound, "No job in archive");

    return {UnpackJob(*job, archive), UnpackZipEntry(zip, id + k_HistoryExtension).value_or("")};
}

}
