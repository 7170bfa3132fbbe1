#include "store/historyfiles.h"

#include <plonix/job.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>

#include "store/bytes.h"
#include "store/jobfiles.h"

namespace plonix {
namespace {

constexpr int k_HeaderSize = 20;

struct HistoryHeader {
    explicit HistoryHeader(InStream& in)
    {
        in.Get(version);
        in.Get(job);
    }

    unsigned int version = 0;
    UID job;
};

/// Returns the length of the header and the complete records; 0 unless the header is the job's.
size_t IntactLength(std::string_view contents, const UID& job, const Path& file)
{
    if (contents.empty())
        return 0;

    size_t intact = 0;
    try {
        BytesReader in(contents);
        const HistoryHeader header(in);
        if (header.job != job) {
            LogError(">>>[{{}}]    History file " + file
                     + " has wrong ID: " + header.job.ToString());
            return 0;
        }

        for (intact = in.Position(); !in.EndOfFile(); intact = in.Position()) {
            UID work, engine;
            WorkHistoryElement().Load(in, header.version, work, engine);
            // A power failure can leave zeros in place of data that was not synced.
            if (!work)
                break;
        }
    } catch (const Exception&) {
        // The last record is incomplete.
    }

    if (intact < contents.size())
        LogWarning("Ignoring the damaged end of history file: " + file);
    return intact;
}

void WriteBytes(File& file, std::string_view bytes)
{
    file.Write(reinterpret_cast<const unsigned char*>(bytes.data()),
               static_cast<int>(bytes.size()));
}

void WriteHistoryHeader(File& file, const UID& job)
{
    WriteBytes(file, PackBytes([&](OutStream& out) { JobHistory::SaveHeader(out, job); }));
}

}

Path HistoryFiles::FileOf(const UID& job) const
{
    return m_Database.FileOf(job, k_HistoryExtension);
}

bool HistoryFiles::HasRecords(const UID& job) const
{
    return File::Size(FileOf(job)) > k_HeaderSize;
}

void HistoryFiles::DeleteEmpty() const
{
    m_Database.LoadInParallel(String("*") + k_HistoryExtension, [](const Path& file) {
        const int64 size = File::Size(file);
        if (size >= 0 && size <= k_HeaderSize)
            File::Delete(file);
    });
}

void HistoryFiles::Create(const UID& job)
{
    File file(FileOf(job), File::k_Rewrite);
    file.BeginUsing();
    WriteHistoryHeader(file, job);
    m_IntactSizes[job] = file.Size();
}

void HistoryFiles::Append(const UID& job, std::string_view record)
{
    _CallEntry here;

    if (std::exchange(m_LastWritten, job) != job && WouldLog(LogLevel::Debug))
        LogDebug("Writing job history elements to " + job.ToString() + k_HistoryExtension);

    File file(FileOf(job), File::k_Write | File::k_Create | File::k_Append);
    file.BeginUsing();

    int64& intact = m_IntactSizes[job];
    if (const int64 size = file.Size(); size != intact) {
        intact = IntactLength(Read(job), job, file.Filename());
        if (intact < size) {
            m_Database.CopyAside(file.Filename());
            file.Truncate(intact);
        }
    }
    if (intact == 0)
        WriteHistoryHeader(file, job);

    WriteBytes(file, record);
    intact = file.Size();
}

void HistoryFiles::Delete(const UID& job)
{
    m_IntactSizes.erase(job);
    File::Delete(FileOf(job));
}

std::string HistoryFiles::Read(const UID& job) const
{
    const Path file = FileOf(job);
    return File::Exists(file) ? ReadBytes(file) : std::string();
}

Time HistoryFiles::Load(const Job& job, JobHistory& history) const
{
    _CallEntry here;

    std::string contents = Read(job.ID());
    contents.resize(IntactLength(contents, job.ID(), FileOf(job.ID())));
    if (contents.empty())
        return {};

    BytesReader in(contents);
    const HistoryHeader header(in);
    return history.Load(job, in, header.version);
}

}
