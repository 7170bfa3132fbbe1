#include <plonix/failures.h>

#include <boost/multi_index/key.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index_container.hpp>
#include <boost/range/iterator_range_core.hpp>

#include <zelk/buffer.h>
#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

#include <plonix/appqueries.h>
#include <plonix/damagedfile.h>
#include <plonix/job.h>
#include <plonix/saver.h>

namespace plonix {
namespace {

namespace multi = boost::multi_index;

struct FailureRow {
    UID engine;
    UID job;
    UID type;
    // Mutable because they are not part of any key.
    mutable unsigned int failures = 0;
    mutable unsigned int resetFailures = 0;

    void Reset() const { resetFailures += std::exchange(failures, 0); }
};

using FailureRows = multi::multi_index_container<
    FailureRow,
    multi::indexed_by<multi::ordered_unique<multi::key<&FailureRow::engine, &FailureRow::job>>,
                      multi::ordered_non_unique<multi::key<&FailureRow::job>>>>;

enum FailureIndex { ByEngineAndJob, ByJob };

/// `key` may be the first member of a composite key.
template <FailureIndex index, class Key>
auto RowsOf(const FailureRows& rows, const Key& key)
{
    return boost::make_iterator_range(rows.get<index>().equal_range(key));
}

SharedGuarded<FailureRows>& FailureTable()
{
    static auto& table = *new SharedGuarded<FailureRows>;
    return table;
}

void PackFailureRows(OutStream& out)
{
    const auto rows = FailureTable().Read();
    out.Put(static_cast<uint64>(rows->size()));
    for (const FailureRow& row : *rows) {
        out.Put(row.engine);
        out.Put(row.job);
        out.Put(row.type);
        out.Put(row.failures);
        out.Put(row.resetFailures);
    }
}

FailureRows UnpackFailureRows(const DynamicBuffer& archive)
{
    RAMBlock bytes(archive.Address(), static_cast<int>(archive.Position()));
    InStream in(/*bufferSize=*/-1, /*binaryString=*/true);
    in.Attach(&bytes);

    FailureRows rows;
    uint64 count = 0;
    for (in.Get(count); count > 0; --count) {
        FailureRow row;
        in.Get(row.engine);
        in.Get(row.job);
        in.Get(row.type);
        in.Get(row.failures);
        in.Get(row.resetFailures);
        rows.insert(row);
    }
    return rows;
}

/// "Failures.db". Only masters have one, so only they start a saver.
class FailureFile {
public:
    static FailureFile& Instance()
    {
        static auto& file = *new FailureFile;
        return file;
    }

    Path GetPath() const { return m_State.Lock()->path; }

    void SetPath(const Path& path)
    {
        auto saver = GetSaver();
        if (!saver)
            saver = std::make_shared<Saver>("FailureSaver", [this](const UID&) { Write(); });
        m_State.Exchange({path, std::move(saver)});
    }

    /// Null until there is a path.
    std::shared_ptr<Saver> GetSaver() const { return m_State.Lock()->saver; }

    void SaveSoon() const
    {
        if (const auto saver = GetSaver())
            saver->MarkDirty(UID::Null, std::chrono::seconds(1));
    }

private:
    struct State {
        Path path;
        std::shared_ptr<Saver> saver;
    };

    void Write() const
    {
        DynamicBuffer archive;
        Failures::Archive(archive);

        const Path path = GetPath();
        try {
            ReplaceFile(path, [&](OutFile& out) {
                out.Write(archive.Address(), static_cast<int>(archive.Position()));
            });
        } catch (const Exception&) {
            LogError("Unable to save failure archive");
            throw;
        }
        LogDebug("Saved failures to database: " + path);
    }

    Guarded<State> m_State;
};

void EraseFailuresOfJob(const UID& job)
{
    FailureTable().Lock()->get<ByJob>().erase(job);
}

}

void Failures::Add(const Job& unit, const UID& engine)
{
    const FailureRow row{engine, unit.Parent(), unit.Type()};
    LogStatus("FAILURE... Job: " + row.job.ToString() + " Type: " + row.type.ToString()
              + " Engine: " + engine.ToString());

    FailureTable().With([&](FailureRows& rows) { ++rows.insert(row).first->failures; });
    FailureFile::Instance().SaveSoon();
}

void Failures::ResetEngineFailures(const UID& engine)
{
    LogDebug("Reset failures for ENGINE: " + engine.ToString());

    FailureTable().With([&](FailureRows& rows) {
        for (const FailureRow& row : RowsOf<ByEngineAndJob>(rows, engine))
            row.Reset();
    });
    for (const UID& job : JobsFailedOnEngine(engine)) {
        if (!AppQueries::Current().GetJobByID(job))
            EraseFailuresOfJob(job);
    }
    FailureFile::Instance().SaveSoon();
}

void Failures::ResetJobFailures(const UID& job)
{
    const auto known = AppQueries::Current().GetJobByID(job);
    LogDebug("Reset failures for JOB: " + (known ? known->Name() : job.ToString()));

    if (known) {
        const auto rows = FailureTable().Lock();
        for (const FailureRow& row : RowsOf<ByJob>(*rows, job))
            row.Reset();
    } else {
        EraseFailuresOfJob(job);
    }
    FailureFile::Instance().SaveSoon();
}

map<UID, vector<Failures::FailureItem>> Failures::AllEngineFailures(const UID& engine)
{
    map<UID, vector<FailureItem>> byType;
    const auto rows = FailureTable().Read();
    for (const FailureRow& row : RowsOf<ByEngineAndJob>(*rows, engine))
        byType[row.type].push_back({row.job, row.failures, row.resetFailures});
    return byType;
}

vector<UID> Failures::JobsFailedOnEngine(const UID& engine)
{
    vector<UID> jobs;
    const auto rows = FailureTable().Read();
    for (const FailureRow& row : RowsOf<ByEngineAndJob>(*rows, engine))
        jobs.push_back(row.job);
    return jobs;
}

vector<UID> Failures::EnginesFailedOnJob(const UID& job)
{
    vector<UID> engines;
    const auto rows = FailureTable().Read();
    for (const FailureRow& row : RowsOf<ByJob>(*rows, job))
        engines.push_back(row.engine);
    return engines;
}

Failures::EngineCounts Failures::EngineFailureCounts(const UID& engine)
{
    EngineCounts counts;
    set<UID> types;
    const auto rows = FailureTable().Read();
    for (const FailureRow& row : RowsOf<ByEngineAndJob>(*rows, engine)) {
        if (row.failures == 0)
            continue;
        types.insert(row.type);
        ++counts.jobs;
        counts.failures += row.failures;
    }
    counts.types = types.size();
    return counts;
}

uint64 Failures::EngineJobFailuresCount(const UID& engine, const UID& job)
{
    const auto rows = FailureTable().Read();
    const auto row = rows->find(std::tie(engine, job));
    return row == rows->end() ? 0 : row->failures;
}

Failures::FailureItem Failures::JobFailureCounts(const UID& job)
{
    FailureItem sums{job};
    const auto rows = FailureTable().Read();
    for (const FailureRow& row : RowsOf<ByJob>(*rows, job)) {
        sums.failures += row.failures;
        sums.resetFailures += row.resetFailures;
    }
    return sums;
}

uint64 Failures::JobFailureCount(const UID& job)
{
    return JobFailureCounts(job).failures;
}

void Failures::SetDatabase(const Path& directory)
{
    FailureFile::Instance().SetPath(directory / "Failures.db");
}

void Failures::Load()
{
    _CallEntry here;

    Clear();
    const Path path = FailureFile::Instance().GetPath();
    if (!File::Exists(path))
        return;

    DynamicBuffer archive;
    if (SLoadFile(path, archive) && Restore(archive))
        return LogStatus("Restored failures from database: " + path);

    LogWarning("Unable to restore failure table from database: " + path);
    PreserveDamagedFile(path, "failure table");
}

void Failures::Flush()
{
    if (const auto saver = FailureFile::Instance().GetSaver())
        saver->Flush();
}

void Failures::Clear()
{
    // The retry of a failed save would overwrite the file with the empty table.
    if (const auto saver = FailureFile::Instance().GetSaver(); saver && !saver->Flush())
        saver->Discard();
    FailureTable().Exchange({});
}

void Failures::Archive(DynamicBuffer& buffer)
{
    DynamicBufferStream out(&buffer);
    PackFailureRows(out);
    out.Close();
}

bool Failures::Restore(const DynamicBuffer& archive)
{
    try {
        FailureTable().Exchange(UnpackFailureRows(archive));
    } catch (const Exception&) {
        LogWarning("Unable to restore failures from archive");
        return false;
    }
    FailureFile::Instance().SaveSoon();
    return true;
}

}
