#include <gmock/gmock.h>

#include <future>
#include <sstream>

#include <plonix/jobeventhandler.h>
#include <plonix/workevents.h>
#include <zelk/process.h>

#include "support/application.h"
#include "support/eventually.h"
#include "support/files.h"
#include "support/print.h"
#include "support/sandbox.h"
#include "testjobs.h"

namespace {

using namespace plonix;
using namespace test;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

/// Counts the commands that its objects are about to start.
struct CommandCountingJob : TestJob {
    void PrepareEnvironment(Platform::TempEnvMap& environment) override
    {
        Job::PrepareEnvironment(environment);
        ++s_Commands;
    }

    static inline std::atomic<size_t> s_Commands;
};

/// Makes a job whose commands each append their name to a file.
class EventCommands : public testing::Test, public Receiver {
protected:
    EventCommands()
    {
        CommandCountingJob::s_Commands = 0;
        const auto product = JobFactory::GetProduct(m_Job->Type());
        for (size_t i = 0; i < product->GetParamCount(); ++i) {
            if (const auto parameter = product->GetParam(i); parameter->IsCommand())
                m_Job->Set(parameter->GetName(), Shell("echo " + parameter->GetName()));
        }
        m_Job->Clear(p_WorkParameterChangedEvt);
    }

    void Start(FakeProgram::Role role)
    {
        m_Program.role = role;
        m_Handler.emplace();
        WorkParameterChangedEvt::AddHandler(this, [this](WorkParameterChangedEvt& event) {
            m_Reports.Lock()->push_back(event.name + ": " + event.value);
            event.allow = false;
        });
    }

    String Shell(const String& script) const
    {
        return "sh -c \"(" + script + ") >> " + m_Output + '"';
    }

    static std::shared_ptr<Job> RegisteredUnit(const Job& job)
    {
        const auto unit = NewUnit(job);
        unit->SetEventHandlers(Job::k_AllEvents);
        return unit;
    }

    template <class EventClass>
    static void Trigger(const std::shared_ptr<Job>& job, const std::shared_ptr<Job>& unit = {})
    {
        EventClass event;
        event.job = job;
        if constexpr (std::derived_from<EventClass, WorkEvent>)
            event.work = unit;
        event.Trigger();
    }

    void TriggerLifeCycle(const std::shared_ptr<Job>& unit)
    {
        Trigger<FirstWorkEvt>(m_Job, unit);
        Trigger<WorkAssignedEvt>(m_Job, unit);
        Trigger<WorkStartedEvt>(m_Job, unit);
        Trigger<WorkPostExecuteEvt>(m_Job, unit);
        Trigger<WorkFinishedEvt>(m_Job, unit);
        Trigger<FinishedJobEvt>(m_Job);
        Trigger<DeletingJobEvt>(m_Job);
    }

    /// Waits until every command that was started has written its line.
    vector<std::string> Output() const
    {
        const auto deadline = std::chrono::steady_clock::now() + 60s;
        while (true) {
            std::istringstream text(Content(m_Output.c_str()));
            const vector<std::string> lines(std::istream_iterator<std::string>(text), {});
            if (lines.size() >= CommandCountingJob::s_Commands
                || std::chrono::steady_clock::now() > deadline)
                return lines;
            std::this_thread::sleep_for(1ms);
        }
    }

    FakeProgram m_Program;
    std::optional<JobEventHandler> m_Handler;
    Guarded<vector<String>> m_Reports;
    const std::shared_ptr<Job> m_Job = NewJob(InstallProduct<CommandCountingJob>());
    const Path m_Output = Path(Folder()) / m_Job->ID().ToString();
};

TEST_F(EventCommands, RunOnAnEngine)
{
    Start(FakeProgram::k_Engine);
    m_Job->SetEventHandlers(Job::k_AllEvents);
    TriggerLifeCycle(RegisteredUnit(*m_Job));

    const vector<std::string> lines = Output();
    ASSERT_EQ(lines.size(), 8u);
    EXPECT_THAT(std::span(lines).first(5),
                ElementsAre("WorkAssignedEvt", "FirstWorkEvt", "WorkStartedEvt",
                            "WorkPostExecuteEvt", "WorkPostExecuteSuccessfulEvt"));
    EXPECT_THAT(
        std::span(lines).subspan(5),
        UnorderedElementsAre("WorkFinishedEvt", "WorkFinishedSuccessfulEvt", "EngineCleanupEvt"));
}

TEST_F(EventCommands, RunForAFailedUnit)
{
    Start(FakeProgram::k_Engine);
    const auto unit = RegisteredUnit(*m_Job);
    unit->SetEventHandlers(Job::k_AllEvents & ~(Job::k_OnWorkPostExecute | Job::k_OnWorkFinished));
    unit->SetStatus(JobStatus::Lost);
    Trigger<WorkPostExecuteEvt>(m_Job, unit);
    Trigger<WorkFinishedEvt>(m_Job, unit);
    EXPECT_THAT(Output(),
                ElementsAre("WorkPostExecuteUnsuccessfulEvt", "WorkFinishedUnsuccessfulEvt"));
}

TEST_F(EventCommands, RunOnTheMaster)
{
    Start(FakeProgram::k_Master);
    m_Job->SetEventHandlers(Job::k_AllEvents);
    TriggerLifeCycle(RegisteredUnit(*m_Job));
    EXPECT_THAT(Output(),
                UnorderedElementsAre("JobFirstStartedEvt", "JobAssignWorkEvt", "JobFinishedEvt",
                                     "DeleteJobEvt"));
}

TEST_F(EventCommands, NeverRunOnAMirrorOrAClient)
{
    for (const auto role : {FakeProgram::k_Mirror, FakeProgram::k_Client}) {
        Start(role);
        m_Job->SetEventHandlers(Job::k_AllEvents);
        TriggerLifeCycle(RegisteredUnit(*m_Job));
        EXPECT_THAT(Output(), IsEmpty()) << role;
    }
}

TEST_F(EventCommands, SeeTheUnitsValuesAndEnvironment)
{
    Start(FakeProgram::k_Engine);
    m_Job->Set(p_WorkAssignedEvt, Shell("echo $(Priority) $PLONIX_WORK_NAME"));
    const auto unit = RegisteredUnit(*m_Job);
    Platform::TempEnvMap noLongerInEffect;
    unit->SetEnvironmentMap(&noLongerInEffect);

    Trigger<WorkAssignedEvt>(m_Job, unit);
    EXPECT_THAT(Output(), ElementsAre("50", "Unit"));
    EXPECT_EQ(Platform::GetEnv("PLONIX_WORK_NAME"), "");
}

TEST_F(EventCommands, PassAValueBetweenQuotesAsOneArgument)
{
    Start(FakeProgram::k_Engine);
    m_Job->Set(p_WorkAssignedEvt, Shell("echo $$#:$$1") + " sh \"$(Note)\"");
    const auto unit = RegisteredUnit(*m_Job);
    for (const char* note : {"24\"-plate v2", "\"/a\""}) {
        unit->SetNote(note);
        Trigger<WorkAssignedEvt>(m_Job, unit);
    }
    EXPECT_THAT(Output(), ElementsAre("1:24\"-plate", "v2", "1:/a"));
}

TEST_F(EventCommands, KeepSecretsOutOfTheLog)
{
    Start(FakeProgram::k_Engine);
    Log::s_GlobalLog->SetFile(m_Output + ".log", LogLevel::Debug);
    const auto job = NewJob({{.name = "Token", .type = Parameter::Password}},
                            {{"Token", "hunter2"}, {p_WorkAssignedEvt, Shell("echo $(Token)")}});

    Trigger<WorkAssignedEvt>(job, RegisteredUnit(*job));
    EXPECT_THAT(Output(), ElementsAre("hunter2"));
    EXPECT_THAT(Logged(), HasSubstr("Job responding to 'WorkAssignedEvt' with command: sh"));
    EXPECT_THAT(Logged(), testing::Not(HasSubstr("hunter2")));
}

TEST_F(EventCommands, FailTheUnitOnlyIfWaitedFor)
{
    Start(FakeProgram::k_Engine);
    String explosive = "$(Note)";
    for (int i = 0; i < 12; ++i)
        explosive.Replace(")", ".Replace:x|xxxxxxxxxx)");

    const struct {
        String command;
        int status;
        const char* lastError; // null if the unit is not affected
    } cases[] = {
        {"true", JobStatus::InProgress, nullptr},
        {"$(Unknown)", JobStatus::InProgress, nullptr},
        {"sh -c \"exit 3\"", JobStatus::InProgress, "command returned non-zero result"},
        {"/no/such/program", JobStatus::InProgress, "failed due to exception"},
        {"echo " + explosive, JobStatus::InProgress, "failed due to exception"},
        {"false", JobStatus::Complete, "command returned non-zero result"},
        {"false", JobStatus::PermanentlyFailed, nullptr},
        {"/no/such/program", JobStatus::AdministratorCancel, nullptr},
    };
    for (const auto& [command, status, lastError] : cases) {
        SCOPED_TRACE(command);
        const auto unit = NewUnit(*m_Job);
        unit->SetEventHandlers(Job::k_OnWorkPostExecute);
        unit->Set(p_WorkPostExecuteEvt, command);
        unit->SetNote("x");
        unit->SetStatus(status);
        Trigger<WorkPostExecuteEvt>(m_Job, unit);

        const vector<String> reports = m_Reports.Exchange({});
        EXPECT_EQ(unit->Status(), lastError ? JobStatus::Unsuccessful : status);
        ASSERT_EQ(reports.empty(), !lastError);
        if (lastError) {
            EXPECT_THAT(
                reports.back().c_str(),
                HasSubstr("LastError: Event 'WorkPostExecuteEvt' " + std::string(lastError)));
        }
    }
}

TEST_F(EventCommands, SeeAChangedParameter)
{
    Start(FakeProgram::k_Engine);
    const auto unit = RegisteredUnit(*m_Job);
    unit->DoWorkParameterChange(p_Note, "ignored");
    EXPECT_EQ(unit->Note(), "");

    unit->Set(p_WorkParameterChangedEvt, Shell("echo $(Note)"));
    unit->DoWorkParameterChange(p_Note, "halfway");
    EXPECT_THAT(Output(), ElementsAre("halfway"));
}

TEST_F(EventCommands, StayWithTheRegisteredObject)
{
    Start(FakeProgram::k_Engine);
    auto older = RegisteredUnit(*m_Job);
    auto live = SDuplicateJob(*older, /*copyDistributor=*/false);
    live->SetEventHandlers(Job::k_AllEvents);

    older.reset();
    std::make_shared<CommandCountingJob>(static_cast<CommandCountingJob&>(*live)).reset();
    const auto copy = SDuplicateJob(*live, /*copyDistributor=*/false);
    copy->SetEventHandlers(Job::k_NoEvents);
    Trigger<WorkAssignedEvt>(m_Job, copy);
    EXPECT_THAT(Output(), ElementsAre("WorkAssignedEvt"));

    live->SetID(UID::Full);
    live.reset();
    EXPECT_EQ(JobEventHandler::WatchedJobCount(), 0u);
}

TEST_F(EventCommands, StartBeforeTheJobsDirectoryIsRemoved)
{
    Start(FakeProgram::k_Engine);
    const Path folder = m_Job->GetJobLocalFolder();
    m_Job->Set(p_EngineCleanupEvt, Shell("echo $(JobLocalFolder)"));
    m_Job->SetEventHandlers(Job::k_AllEvents);

    Trigger<FinishedJobEvt>(m_Job);
    EXPECT_THAT(Output(), ElementsAre(folder.c_str()));
    EXPECT_FALSE(File::Exists(folder)) << "expanding the command created it again";
}

TEST_F(EventCommands, RepeatTheFirstWorkUntilItHasSucceeded)
{
    Start(FakeProgram::k_Engine);
    const auto statusAfter = [&](const String& command) {
        const auto unit = RegisteredUnit(*m_Job);
        unit->Set(p_FirstWorkEvt, command);
        unit->Clear(p_WorkStartedEvt);
        Trigger<WorkStartedEvt>(m_Job, unit);
        return unit->Status();
    };
    const Path source = m_Output + ".source";
    const String copy = Shell("echo copy; test -e " + source);

    Fill((m_Job->GetJobLocalFolder() / "first.txt").c_str(), ""); // of an earlier version
    EXPECT_EQ(statusAfter(""), JobStatus::Assigned);
    EXPECT_EQ(statusAfter(copy), JobStatus::Unsuccessful);
    Fill(source.c_str(), "");
    for (int unit = 0; unit < 2; ++unit)
        EXPECT_EQ(statusAfter(copy), JobStatus::Assigned);
    EXPECT_THAT(Output(), ElementsAre("copy", "copy"));

    statusAfter(Shell("echo corrected"));
    EXPECT_THAT(Output(), ElementsAre("copy", "copy", "corrected"));
}

/// Holds the first unit of the job in a first-work command that runs until it is killed.
class RunningFirstWork : public EventCommands {
protected:
    RunningFirstWork()
    {
        Start(FakeProgram::k_Engine);
        m_First->Set(p_FirstWorkEvt, "sleep 600");
        m_First->SetEventHandlers(Job::k_OnFirstWork);
        m_First->EventProcessStarted.Connect(this, &RunningFirstWork::OnStarted);
        m_First->EventProcessFinished.Connect(this, &RunningFirstWork::OnFinished);
        m_FirstStart = StartAsync(m_Job, m_First);
        m_Process = m_Started.get_future().get();
        CommandCountingJob::s_Commands = 0;
    }

    ~RunningFirstWork() override { KillCommand(); }

    static std::future<void> StartAsync(std::shared_ptr<Job> job, std::shared_ptr<Job> unit)
    {
        return std::async(std::launch::async, [=] { Trigger<WorkStartedEvt>(job, unit); });
    }

    void KillCommand()
    {
        if (const std::lock_guard lock(m_Mutex); m_Process)
            m_Process->Kill();
        m_FirstStart.wait();
    }

    void OnStarted(Process& process) { m_Started.set_value(&process); }

    void OnFinished(Process&)
    {
        const std::lock_guard lock(m_Mutex);
        m_Process = nullptr;
    }

    const std::shared_ptr<Job> m_First = NewUnit(*m_Job);
    std::promise<Process*> m_Started;
    std::future<void> m_FirstStart;
    std::mutex m_Mutex;
    Process* m_Process = nullptr;
};

TEST_F(RunningFirstWork, HoldsUpOnlyItsOwnJob)
{
    const auto second = StartAsync(m_Job, RegisteredUnit(*m_Job));

    const auto otherJob = NewJob(m_Job->Type(), {{p_FirstWorkEvt, Shell("echo OtherJob")}});
    Trigger<WorkStartedEvt>(otherJob, RegisteredUnit(*otherJob));
    EXPECT_EQ(second.wait_for(0s), std::future_status::timeout);
    EXPECT_TRUE(Eventually([this] { return m_Reports.Lock()->size() == 3; }))
        << "the master takes a unit back that reports nothing";

    KillCommand();
    second.wait();
    EXPECT_THAT(Output(), ElementsAre("OtherJob", "FirstWorkEvt", "WorkStartedEvt"));
    EXPECT_EQ(m_First->Status(), JobStatus::Unsuccessful);
    EXPECT_EQ(m_Process, nullptr);
}

TEST_F(RunningFirstWork, IsNotRepeatedAfterACorrectionDuringTheWait)
{
    const String corrected = Shell("echo corrected");
    const auto unit = RegisteredUnit(*m_Job);
    const auto second = StartAsync(m_Job, unit);
    ASSERT_TRUE(Eventually([this] { return m_Reports.Lock()->size() == 2; })) << "does not wait";
    unit->Set(p_FirstWorkEvt, corrected);
    KillCommand();
    second.wait();

    const auto third = RegisteredUnit(*m_Job);
    third->Set(p_FirstWorkEvt, corrected);
    Trigger<WorkStartedEvt>(m_Job, third);
    EXPECT_THAT(Output(), ElementsAre("corrected", "WorkStartedEvt", "WorkStartedEvt"));
}

TEST_F(RunningFirstWork, ReleasesAUnitThatIsStopped)
{
    const auto unit = RegisteredUnit(*m_Job);
    const auto second = StartAsync(m_Job, unit);
    unit->SetStatus(JobStatus::UserAborted);
    second.wait();
    EXPECT_THAT(Output(), IsEmpty());
}

}
