#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include <plonix/job.h>
#include <plonix/jobhistory.h>

// A history file holds only the records. Loading replays them to rebuild the statistics.
namespace plonix {
namespace {

struct FileRecord {
    WorkHistoryElement element;
    String unitName;
    UID work;
    UID engine;
    Time place; // the latest time of the unit's records so far
};

}

void WorkHistoryElement::Save(OutStream& out, const String& unitName, const UID& work,
                              const UID& engine) const
{
    out.Put(unitName);
    out.Put(work);
    out.Put(engine);
    PackElement(out);
}

String WorkHistoryElement::Load(InStream& in, unsigned int version, UID& work, UID& engine)
{
    String unitName;
    in.Get(unitName);
    in.Get(work);
    in.Get(engine);
    UnpackElement(in, version);
    return unitName;
}

void WorkRun::Save(OutStream& out, const String& unitName) const
{
    for (const WorkHistoryElement& element : m_Elements)
        element.Save(out, unitName, m_WorkID, m_EngineID);
}

void WorkHistory::Save(OutStream& out, const String& unitName) const
{
    for (const WorkRun& run : m_Tries)
        run.Save(out, unitName);
}

void JobHistory::SaveHeader(OutStream& out, const UID& jobID)
{
    out.Put(k_PlonixVersion);
    out.Put(jobID);
}

bool JobHistory::Save(const UID& jobID, const Path& file) const
{
    _CallEntry here;

    const auto write = [&](OutFile& out) {
        SaveHeader(out, jobID);
        for (const auto& [name, unit] : m_Records.units)
            unit.Save(out, name);
    };
    try {
        ReplaceFile(file, write, /*binaryString=*/true);
        return true;
    } catch (const Exception&) {
        LogWarning("Error while saving history to: " + file);
        return false;
    }
}

Time JobHistory::Load(const Job& job, InStream& in, unsigned int version)
{
    _CallEntry here;

    vector<FileRecord> records;
    map<String, Time> latestOfUnit;
    try {
        while (!in.EndOfFile()) {
            FileRecord record;
            record.unitName = record.element.Load(in, version, record.work, record.engine);
            Time& place = latestOfUnit[record.unitName];
            record.place = place = std::max(place, record.element.At());
            records.push_back(std::move(record));
        }
    } catch (const InStream::EndOfStream&) {
        LogWarning("Dropped the incomplete last record in the history of job '" + job.Name() + "' ("
                   + job.ID().ToString() + ")");
    }

    // Save writes them unit by unit, but units ran at the same time. The records of one unit keep their
    // order, even if the clock was set back.
    std::ranges::stable_sort(records, {}, &FileRecord::place);
    for (const FileRecord& record : records)
        Append(job, record.unitName, record.work, record.engine, record.element);

    const Time latest = records.empty() ? Time() : records.back().place;
    if (job.IsFinished())
        CancelOpenTries(job, latest);
    return latest;
}

void JobHistory::CancelOpenTries(const Job& job, Time at)
{
    const WorkHistoryElement cancel(JobStatus::AdministratorCancel, at,
                                    "Implicit completion of unfinished work from finished job");
    for (const auto& [name, unit] : m_Records.units) {
        const WorkRun& run = unit.LastRun();
        // A try without a record of its start has no finish time even after it has ended.
        if (run.Running() && job.IsStarted(run.LastStatus()))
            Append(job, name, run.WorkID(), run.EngineID(), cancel);
    }
}

}
