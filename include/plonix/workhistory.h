#pragma once

#include <zelk/path.h>
#include <zelk/time.h>
#include <zelk/uid.h>

namespace zelk {
class InStream;
class OutStream;
}

// The parts of a JobHistory. None is thread-safe. The readers need a stream in binary mode and
// throw if it ends early; the reports need one in text mode. A `job` argument is the parent job,
// whose class decides what each status code means.
namespace plonix {
using namespace zelk;

class Job;
class JobHistory;

/// The effect of a status record on its try.
enum RunStatus {
    RunNoChange,
    RunStart,
    RunFinish, ///< The try ended and its unit is finished.
    RunRequeue ///< The try ended and its unit will be tried again.
};

/// One status record of a try.
class WorkHistoryElement {
public:
    WorkHistoryElement() = default;
    WorkHistoryElement(int status, Time time, String note = {})
        : m_Status(status),
          m_Time(time),
          m_Note(std::move(note))
    {
    }

    int Status() const { return m_Status; }
    const Time& At() const { return m_Time; }
    const String& Note() const { return m_Note; }

    void SetStatus(int status) { m_Status = status; }
    void SetTime(const Time& time) { m_Time = time; }
    void SetNote(const String& note) { m_Note = note; }
    void Copy(const WorkHistoryElement& other) { *this = other; }

    void PackElement(OutStream& out) const;
    void UnpackElement(InStream& in, unsigned int version);

    /// Writes one record of a history file.
    void Save(OutStream& out, const String& unitName, const UID& work, const UID& engine) const;
    /// Reads one record of a history file and returns its unit name.
    String Load(InStream& in, unsigned int version, UID& work, UID& engine);

    void Display(OutStream& out) const;

    bool operator==(const WorkHistoryElement&) const = default;

private:
    int m_Status = 0;
    Time m_Time;
    String m_Note;
};

/// One try: a run of a unit of work on one engine.
class WorkRun {
public:
    /// An empty try, for lookups that find nothing.
    static const WorkRun Null;

    void From(const UID& work, const UID& engine);

    RunStatus Append(const Job& job, const WorkHistoryElement& element);
    /// Appends the other try's records without classifying them, and takes over its log, times and
    /// status.
    void Append(const WorkRun& other);

    const UID& WorkID() const { return m_WorkID; }
    const UID& EngineID() const { return m_EngineID; }
    /// The ID under which the engine serves the try's output; null if it does not.
    const UID& LogID() const { return m_LogID; }
    const Path& LogPath() const { return m_LogPath; }

    // Times are zero until the event has happened.
    Time AssignedTime() const { return m_Elements.empty() ? Time() : m_Elements.front().At(); }
    Time StartTime() const { return m_StartTime; }
    Time FinishTime() const { return m_FinishTime; }
    /// Counts up to the current time while the try is in progress.
    Time RunTime() const;

    /// True until the try has ended, even before it has started.
    bool Running() const { return !m_FinishTime; }
    /// True between the try's start and its end.
    bool InProgress() const { return m_StartTime && !m_FinishTime; }

    /// The latest status other than "Changed".
    int LastStatus() const { return m_Status; }
    Time LastElementTime() const { return m_Elements.empty() ? Time() : m_Elements.back().At(); }
    const String& LastNote() const;

    size_t ElementCount() const { return m_Elements.size(); }
    const WorkHistoryElement& operator[](size_t i) const { return m_Elements[i]; }
    auto begin() const { return m_Elements.begin(); }
    auto end() const { return m_Elements.end(); }

    void PackRun(OutStream& out) const;
    void UnpackRun(InStream& in, unsigned int version);
    void Save(OutStream& out, const String& unitName) const;

    void Display(OutStream& out) const;
    void Dump(OutStream& out, const String& unitName, const String& separator) const;

private:
    RunStatus Process(const Job& job, const WorkHistoryElement& element);
    void ReadLogLocation(const String& note);

    UID m_WorkID;
    UID m_EngineID;
    UID m_LogID;
    Path m_LogPath;
    Time m_StartTime;
    Time m_FinishTime;
    int m_Status = 0;
    vector<WorkHistoryElement> m_Elements;
    Time m_LocalStartTime; // by this machine's clock; never stored or sent
};

/// As the unit name for WorkHistory::TotalTime: do not update the job's longest total.
inline constexpr const char* k_DontUpdateLongestTotal = "\n::\tDont Update";

/// All tries of one unit of work, in the order they began.
class WorkHistory {
public:
    static constexpr size_t k_NoTry = static_cast<size_t>(-1);

    /// Adds a record to the try of `work` and stores that try's position in `index`. A new work ID
    /// opens a new try, and closes the previous one as lost if it never ended.
    RunStatus Append(const Job& job, const UID& work, const UID& engine,
                     const WorkHistoryElement& element, size_t& index);

    unsigned int Tries() const { return static_cast<unsigned int>(m_Tries.size()); }
    const WorkRun& operator[](size_t i) const { return m_Tries[i]; }
    auto begin() const { return m_Tries.begin(); }
    auto end() const { return m_Tries.end(); }
    const WorkRun& LastRun() const { return m_Tries.empty() ? WorkRun::Null : m_Tries.back(); }

    /// The position of the last try with this work ID, or k_NoTry.
    size_t FindWork(const UID& work) const;
    const Path& WorkOutputPath(const UID& work) const { return FirstRunOf(work).LogPath(); }
    const UID& WorkOutputID(const UID& work) const { return FirstRunOf(work).LogID(); }

    Time FirstStartTime() const { return m_Tries.empty() ? Time() : m_Tries.front().StartTime(); }
    /// The run time of the try that finished the unit; zero while it is unfinished.
    Time FinishedTime() const { return m_FinishedTime; }
    /// The sum of all run times.
    Time TotalTime() const;
    /// Also records the sum in `history` if it is the job's longest total.
    Time TotalTime(JobHistory& history, const String& unitName) const;

    void PackHistory(OutStream& out) const;
    void UnpackHistory(InStream& in, unsigned int version);
    void Save(OutStream& out, const String& unitName) const;

    void Display(OutStream& out) const;
    void Dump(OutStream& out, const String& unitName, const String& separator) const;

private:
    void OpenTry(const Job& job, const UID& work, const UID& engine);
    const WorkRun& FirstRunOf(const UID& work) const;

    vector<WorkRun> m_Tries;
    Time m_FinishedTime;
};

/// The work of one engine on one job.
struct EngineWorkStats {
    unsigned int workCount = 0; ///< Tries that the engine was given.
    unsigned int finishedCount = 0; ///< Tries that finished their unit.
    Time workTime; ///< Run time of the tries that ended.
    Time finishTime; ///< Run time of the tries that finished their unit.
    Time runStart; ///< Start of the try in progress; zero if there is none.

    Time AverageFinish() const;
    void ProcessFinished(Time duration, bool finished);

    void Pack(OutStream& out) const;
    void Unpack(InStream& in, unsigned int version);
};

}
