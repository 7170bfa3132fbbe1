#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include <plonix/job.h>
#include <plonix/jobhistory.h>

// A history file holds only the records. Loading replays them to rebuild the statistics.
namespace plonix {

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

    m_ItemCount = 0;
    m_Reporter.SetItems(size());

    Time latest;
    try {
        while (!in.EndOfFile()) {
            WorkHistoryElement element;
            UID work, engine;
            const String unitName = element.Load(in, version, work, engine);
            Append(job, unitName, work, engine, element);
            latest = std::max(latest, element.At());
        }
    } catch (const InStream::EndOfStream&) {
        LogWarning("Dropped the incomplete last record in the history of job '" + job.Name() + "' ("
                   + job.ID().ToString() + ")");
    }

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
        // A try that never started has no finish time even after it has been canceled.
        if (unit.Tries() > 0 && run.Running() && run.LastStatus() != cancel.Status())
            Append(job, name, run.WorkID(), run.EngineID(), cancel);
    }
}

}
