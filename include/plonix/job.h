#pragma once

#include <atomic>
#include <memory>

#include <zelk/exception.h>
#include <zelk/instancecount.h>
#include <zelk/path.h>
#include <zelk/platform.h>
#include <zelk/signal.h>
#include <zelk/time.h>

#include <plonix/jobnames.h>
#include <plonix/jobstatus.h>
#include <plonix/plonixobject.h>
#include <plonix/producttoken.h>

namespace zelk {
class Process;
}

namespace plonix {

using namespace zelk;

class Engine;
class Parameter;
class Product;
struct ProcessInfo;
struct Query;

/// A job, or a unit of work: a full copy of its job whose parent ID is the job's ID.
///
/// The values are the parameters that the job's product describes. A job class supplies how a unit
/// runs and the distributor that splits the job into units; JobFactory creates the objects.
///
/// The values and IDs are thread-safe. The job's owner serialises changes to the distributor.
///
/// Each section names its source file in src/plonixlib/jobs/.
class Job : public PlonixObject,
            public InstanceCount<Job>,
            public std::enable_shared_from_this<Job> {
public:
    class Distributor;
    class RawValuesScope;

    ~Job() override;
    Job& operator=(const Job&) = delete;

    // Parameters: job.cpp

    /// Asks the product's parameter (get handler, stored value, default), then the distributor, then
    /// the computed names. Returns false, and leaves `value` unchanged, for an unknown name.
    virtual bool GetParameter(const String& name, String& value) const;
    /// Empty for an unknown name.
    String GetParameterString(const String& name) const;
    /// A value equal to the default is not stored. Returns false for "Type" and for unknown names.
    virtual bool SetParameter(const String& name, const String& value);
    /// Reads the stored value as 1 (on), 0 (off) or -1 (left to the engine, or no such parameter).
    int GetBoolOverride(const String& name) const;
    /// True while a RawValuesScope exists on the calling thread.
    static bool AutoTransformsAreDisabled();
    virtual bool IsValid() { return true; }

    // Substitution: jobsubstitution.cpp, namecommands.cpp

    /// Expands the `$(Name)` references. Throws if the result or the effort exceeds the limits.
    String FormatStringWithParameters(const String& text) const;
    static String FormatStringWithParameters(const String& text, const OptionMap& values);
    /// Returns the job's value, or else the product option. `reference` is a name, optionally
    /// followed by '.' and name commands.
    String GetParameterOrOption(const String& reference, bool expand = true,
                                bool optionIfEmpty = true) const;
    /// Sets `found` if the job or the options have the name, and never clears it.
    String GetParameterOrOption(const String& reference, bool expand, bool optionIfEmpty,
                                bool& found) const;
    /// Returns the product option, ignoring the job's own value.
    String GetOption(const String& reference, bool expand = true) const;
    /// Returns the unexpanded value from the options file, or else the parameter's default. Sets
    /// `found` if either exists, and never clears it.
    String _DoGetOption(const String& name, bool& found) const;
    /// Returns a machine value such as "TempDir", or an empty string for any other name.
    static String _GetNonJobParameter(const String& reference);
    /// True if the value contains a reference to `name`.
    static bool _IsRecursive(const String& value, const String& name);
    /// Applies a chain of name commands such as "File.CutExtension". The pointers may be null.
    static String ProcessParameterNameCommands(const String& value, const String& commands,
                                               const Job* job,
                                               std::shared_ptr<const Parameter> parameter);
    /// The name commands that editors offer as completions.
    static vector<String> ParameterCommandNames();
    /// The names that editors offer besides a product's own parameters.
    static vector<String> CommonParameterNames();

    /// True if the job matches the query. See query.cpp.
    bool Found(const Query& query) const;

    // Type and status: jobstatus.cpp

    /// The ID of the job's product.
    UID Type() const;
    virtual void SetType(const UID& type);
    /// The name of the job's product, or "Unknown Product".
    String TypeString() const;

    /// A JobStatus code, or one that the job class defines.
    int Status() const;
    void SetStatus(int status);
    /// Sets the status to Complete, and the finish time unless the job has one.
    virtual void SetFinished();

    virtual bool IsStarted(int status) const;
    virtual bool IsFinished(int status) const;
    virtual bool IsFailed(int status) const;
    virtual bool IsCanceled(int status) const;
    virtual bool IsPaused(int status) const;
    virtual String StatusAsString(int status) const;

    bool IsStarted() const { return IsStarted(Status()); }
    bool IsFinished() const { return IsFinished(Status()); }
    bool IsFailed() const { return IsFailed(Status()); }
    bool IsCanceled() const { return IsCanceled(Status()); }
    bool IsPaused() const { return IsPaused(Status()); }
    String StatusAsString() const { return StatusAsString(Status()); }

    // Standard parameters: jobaccessors.cpp

    String Creator() const;
    void SetCreator(const String& creator);
    int Priority() const;
    void SetPriority(int priority);
    int PriorityBoost() const;
    UID Pool() const;
    void SetPool(const UID& pool);
    set<UID> IncludeEngines() const;
    /// The IDs of engines and pools.
    set<UID> ExcludeEngines() const;
    /// True if ExcludeEngines has the engine or one of its pools.
    bool Excludes(const Engine& engine) const;
    /// The same for callers that compare many jobs and engines, and have read these values once.
    static bool Excludes(const set<UID>& excludeEngines, const UID& engine,
                         const vector<UID>& pools);
    void SetWorkEngine(const UID& engine);

    Time Created() const;
    void SetCreated(Time time);
    Time StartAfter() const;
    Time FinishedTime() const;
    void SetFinishedTime(Time time);
    /// -1 lets the master decide, 0 keeps the finished job, 1 deletes it.
    int FinishDisposition() const;
    void SetFinishDisposition(int disposition);

    /// Cores for each unit; 0 means all of an engine's, -1 none.
    int CPUs() const;
    void SetCPUs(int cores);
    /// The cores that were reserved for this unit.
    int DispatchCPUs() const;
    void SetDispatchCPUs(int cores);
    /// Megabytes for each unit; 0 means all of an engine's, -1 none.
    int RAM() const;
    void SetRAM(int megabytes);

    /// -1 uses the master's limit, 0 means no limit.
    int FailureLimit() const;
    void SetFailureLimit(int limit);
    /// A positive number limits units, a negative one engines; 0 means no limit.
    int UsageLimit() const;
    void SetUsageLimit(int limit);
    /// The multiple of the average work time after which a unit times out; 0 means never.
    float OvertimeKill() const;
    void SetOvertimeKill(float ratio);
    unsigned int StaggerCount() const;
    void SetStaggerCount(unsigned int count);
    float StaggerStart() const;
    void SetStaggerStart(float seconds);
    int StaggerMode() const;

    // Dependencies: jobaccessors.cpp

    /// Every value other than `k_WholeJob` waits for the matching work.
    enum DependencyType : int { k_MatchingWork = 0, k_WholeJob = 1 };

    map<UID, DependencyType> GetDependencies() const;
    /// Returns what the job is waiting for, or an empty string if it may run.
    String MustWaitForJob() const;
    /// True if the job is finished and none of its units is still running, as can happen to a job
    /// that a user has marked as finished or deleted.
    bool HasEnded() const;

    // Distribution: job.cpp

    Distributor& GetDistributor() { return DoGetDistributor(); }
    const Distributor& GetDistributor() const { return const_cast<Job*>(this)->DoGetDistributor(); }
    float PercentDone() const;
    bool WorkAvailable() const;
    bool IsReadyToSendWork(const Engine& engine) const;

    /// Copies the IDs and values, and optionally the distributor's state.
    virtual void Copy(const Job& source, bool withDistributor);
    /// Copies the values that `parent` holds, except for parameters flagged NoParentUpdate.
    virtual void UpdateFromParent(const Job& parent);
    /// Reacts to a changed parameter of a unit. A non-empty result means that this job changed.
    virtual String OnChildChange(const Job& unit, const String& name, const String& value);
    /// Makes this object an independent job, with a new ID, that does the unit's work.
    virtual bool ConvertWorkToParent(const Job& unit);

    // Binary form: job.cpp

    virtual void PackObject(OutStream& out) const;
    /// `version` is the writer's. Throws on malformed data, and then leaves the values unchanged.
    virtual void UnpackObject(InStream& in, unsigned int version);

    // Running a unit of work: ../process/jobexecution.cpp, localcopies.cpp

    /// Blocks until the unit ends, and returns its new status.
    virtual int Execute() = 0;
    /// Called on another thread to end Execute with the given status.
    virtual void Interrupt(int status) = 0;
    /// Runs one of the product's commands. Returns false for a command that the job doesn't handle.
    virtual bool ProcessCommand(const String& command, void* data);

    /// Reports a changed value to the master, without storing it. Returns false if a handler of
    /// WorkParameterChangedEvt vetoes the report. The job must be owned by a shared pointer.
    bool DoWorkParameterChange(const String& name, const String& value);
    /// Logs the text and reports it as the unit's "Note".
    void SetNoteAndLog(const String& text, LogLevel level);

    /// Sets the variables for this unit's programs in the calling thread's environment.
    virtual void PrepareEnvironment(Platform::TempEnvMap& environment);
    /// Returns a process that has not been started. Calls PrepareEnvironment unless an environment
    /// map is attached.
    virtual std::shared_ptr<ProcessInfo> CreateProcessObject();
    /// The map in which the work thread has already prepared the environment, or null. Not owned.
    Platform::TempEnvMap* EnvironmentMap() const { return m_EnvironmentMap; }
    void SetEnvironmentMap(Platform::TempEnvMap* environment) { m_EnvironmentMap = environment; }

    /// The directory that a job and its units share on this machine. It is created on first use and
    /// deleted when the job finishes.
    Path GetJobLocalFolder() const;
    /// Copies a file into that directory unless the copy is up to date, and returns the copy's path,
    /// even if the source is missing. Throws if copying fails.
    Path CopyLocally(Path source) const;
    /// Returns whether the scene takes the directory with this number, or all up to it, from its own
    /// path. It can then name its images after its copy.
    virtual bool SceneCountsFolders(const Path& /*scene*/, size_t /*number*/) const
    {
        return false;
    }

    // Event commands: jobeventhandler.cpp

    /// The events that can run one of the job's commands.
    enum EventBit : unsigned int {
        k_OnWorkAssigned = 0x1,
        k_OnWorkStarted = 0x2,
        k_OnFirstWork = 0x4,
        k_OnWorkParameterChanged = 0x8,
        k_OnWorkPostExecute = 0x10,
        k_OnWorkFinished = 0x20,
        k_OnWorkFinishedSuccessful = 0x40,
        k_OnWorkFinishedUnsuccessful = 0x80,
        k_OnJobFinished = 0x100,
        k_OnDeletingJob = 0x200,
        k_OnWorkPostExecuteSuccessful = 0x400,
        k_OnWorkPostExecuteUnsuccessful = 0x800,
        k_OnEngineCleanup = 0x1000,
        k_NoEvents = 0,
        k_AllEvents = 0xFFFFFFFF,
    };

    /// Makes this the object that runs the commands for the given events about its ID, in place of
    /// any other. `k_NoEvents` and the destructor undo that. Copies are not registered.
    void SetEventHandlers(unsigned int events);

    /// Emitted before and after waiting for an event command, so that a receiver can kill it.
    Signal1<Process&> EventProcessStarted;
    Signal1<Process&> EventProcessFinished;

    // Building products: jobparameters.cpp

    /// Appends the parameters that every job has.
    static void FillProduct(Product& product);
    /// Appends the parameters that hold event commands, unless the product has them.
    static void FillEventCommandInfo(Product& product);
    /// Makes the two dependency parameters lists, whatever kind the product gave them.
    static void UpdateTypes(Product& product);

protected:
    /// A job without an ID, a type or values.
    Job();
    Job(const Job& other);

    virtual Distributor& DoGetDistributor() = 0;
    bool Inherits() const override { return false; }

private:
    friend class JobFactory;
    friend class ProductManager;

    ProductToken m_ProductToken;
    std::atomic<Platform::TempEnvMap*> m_EnvironmentMap = nullptr;
    UID m_EventID; // under which SetEventHandlers registered this object; guarded by the registry
};

/// While one exists, get handlers on its thread return stored values without transforming them.
class [[nodiscard]] Job::RawValuesScope {
public:
    RawValuesScope();
    ~RawValuesScope();
    RawValuesScope(const RawValuesScope&) = delete;
    RawValuesScope& operator=(const RawValuesScope&) = delete;
};

/// Splits a job into units of work and tracks which of them are pending, running and finished.
///
/// `job` is always the job that owns the distributor. Const members may be called by several threads
/// at once.
class Job::Distributor : public InstanceCount<Job::Distributor> {
public:
    virtual ~Distributor() = default;

    /// Hands out a unit for the engine. Returns null if there is none.
    virtual std::shared_ptr<Job> GetNextChildJob(Job& job, const Engine& engine) = 0;
    /// Records a unit that an engine reports as already running. Returns false to refuse it.
    virtual bool ChildJobStarted(Job& job, const Job& unit, const Engine& engine) = 0;
    /// Records the end of a unit. Returns the change to publish as "WorkFinished", if any.
    virtual String ChildJobFinished(Job& job, const Job& unit) = 0;
    /// A non-empty result means that the job changed.
    virtual String OnChildChange(Job& job, const Job& unit, const String& name,
                                 const String& value);

    /// True while a unit is running or has finished. The values that all units must have in common are
    /// then fixed. If every unit has failed, they can still be corrected.
    virtual bool HasBegun(const Job& job) const = 0;
    virtual bool WorkAvailable(const Job& job) const = 0;
    virtual bool IsReadyToSendWork(const Job& job, const Engine& engine) const;
    /// True if no work can start until `other` has finished more of its matching work.
    virtual bool MustWaitForJob(const Job& job, const Job& other) const;
    /// From 0 to 100.
    virtual float PercentDone(const Job& job) const = 0;
    /// Describes the progress for a person.
    virtual String ReportStatus(const Job& job) const = 0;

    /// Called for names that the product doesn't describe. Both return false for unknown names.
    virtual bool GetParameter(const Job& job, const String& name, String& value) const;
    virtual bool SetParameter(Job& job, const String& name, const String& value);

    /// The progress, for the master's files and for messages that ask for it.
    virtual void PackStatus(const Job& job, OutStream& out) const = 0;
    virtual void UnpackStatus(Job& job, InStream& in, unsigned int version) = 0;
    /// Additional fields in the job's own binary form; none by default.
    virtual void PackObject(const Job& job, OutStream& out) const;
    virtual void UnpackObject(Job& job, InStream& in, unsigned int version);

    /// Takes over the state of the distributor of `source`.
    virtual void Copy(Job& job, const Job& source);
    /// Changes the values of a new job, which were copied from `job`, so that its images have the same
    /// numbers although its distributor has no state.
    virtual void KeepImageNumbers(const Job& job, PlonixObject& copy) const;
    /// Finishes Job::ConvertWorkToParent, after `job` has become a copy of `unit` with a new ID.
    virtual bool ConvertChildToParent(Job& job, const Job& unit);

protected:
    Distributor() = default;
    Distributor(const Distributor&) = default;
    Distributor& operator=(const Distributor&) = default;
};

/// Returns a product option from the program's options file, or else the default of the product's
/// parameter, or else `fallback`.
String SGetProductOption(const UID& type, const String& name, const String& fallback = {});

}
