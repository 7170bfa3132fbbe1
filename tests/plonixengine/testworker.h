#pragma once

#include <gmock/gmock.h>

#include <plonix/jobeventhandler.h>
#include <plonix/processnames.h>
#include <plonix/rendernames.h>
#include <plonix/workevents.h>
#include <plonix/workmessages.h>

#include "enginecommands.h"
#include "enginerecord.h"
#include "jobtable.h"
#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/eventually.h"
#include "support/files.h"
#include "support/print.h"
#include "support/sandbox.h"
#include "workhandlers.h"
#include "workthreads.h"

namespace test {

using namespace std::chrono_literals;
using plonix::Message; // GoogleTest has one too

/// Collects what the worker sends. Thread-safe.
class FakeMaster : public MasterLink {
public:
    using Messages = deque<std::shared_ptr<plonix::Message>>;

    void Send(const std::shared_ptr<plonix::Message>& message) override
    {
        m_Sent.Lock()->push_back(message);
        m_Changed.notify_all();
    }
    void SendFirst(const std::shared_ptr<plonix::Message>& message) override
    {
        const auto sent = m_Sent.Lock();
        sent->insert(sent->begin() + m_SentFirst++, message);
    }
    /// A message is queued until the test takes it.
    bool IsQueued(const UID& id) const override
    {
        return std::ranges::count(m_Sent.Copy(), id, &plonix::Message::MessageID) > 0;
    }

    size_t Count() const { return m_Sent.Lock()->size(); }

    /// Waits for the oldest message. Throws, which fails the test, unless it has this type.
    template <class Msg>
    std::shared_ptr<Msg> Take()
    {
        auto sent = m_Sent.Lock();
        if (!sent.WaitFor(m_Changed, 2min, [&] { return !sent->empty(); }))
            throw std::runtime_error(std::string("No ") + Msg::TYPE_NAME());
        const std::shared_ptr<plonix::Message> message = sent->front();
        sent->pop_front();
        if (message->Type() != Msg::TYPE())
            throw std::runtime_error(std::string("Unexpected ")
                                     + message->DisplayAsString().c_str());
        return Msg::From(message);
    }

private:
    Guarded<Messages> m_Sent;
    std::condition_variable m_Changed;
    int m_SentFirst = 0; // supports one connection only
};

/// A job whose Execute calls `run`, or without one waits for an interrupt.
class ScriptedJob : public TestJob {
public:
    int Execute() override
    {
        if (run)
            return run(*this);
        m_Interrupted.Wait();
        return m_InterruptStatus;
    }
    void Interrupt(int status) override
    {
        m_InterruptStatus = status;
        m_Interrupted.Signal();
    }

    std::function<int(Job&)> run;

private:
    std::atomic<int> m_InterruptStatus = 0;
    Trigger m_Interrupted;
};

inline int Succeed(Job&)
{
    return JobStatus::Complete;
}

/// The parts of a worker that run units, with a fake master and without a network.
class WorkerFixture : public testing::Test {
protected:
    using Run = std::function<int(Job&)>;

    WorkerFixture()
    {
        m_Directory.MakeDir();
        m_Engine.Initialize(EngineRecord::Identity::OfThisMachine(), Time::CurrentTime(), {});
        WorkParameterChangedEvt::AddHandler(&m_Receiver, [this](WorkParameterChangedEvt& event) {
            m_Changes.Lock()->push_back(event.name + "=" + event.value);
        });
    }
    ~WorkerFixture() override { m_Threads.ShutdownAll(/*grace=*/1ms); }

    std::shared_ptr<Job> NewWork(Run run = {}) const
    {
        const std::shared_ptr<Job> unit = NewUnit(*m_Job);
        static_cast<ScriptedJob&>(*unit).run = std::move(run);
        return unit;
    }

    /// Returns the unit's ID.
    UID Start(const std::shared_ptr<Job>& unit, Time delay = {}) const
    {
        const auto message = StartWorkMsg::Create(SDuplicateJob(*m_Job, /*copyDistributor=*/false));
        message->m_Work = unit;
        message->m_Delay = delay;
        message->CallHandlers();
        return unit->ID();
    }

    /// Returns once the unit is executing.
    UID StartAndWait(const std::shared_ptr<Job>& unit)
    {
        Start(unit);
        EXPECT_EQ(Reported<ProcessingWorkMsg>(), JobStatus::InProgress);
        return unit->ID();
    }

    static void Stop(const UID& unit, int status)
    {
        StopWorkMsg::Create(unit, status, "Test")->CallHandlers();
    }

    template <class Msg = FinishedWorkMsg>
    int Reported()
    {
        return m_Master.Take<Msg>()->m_Status;
    }

    /// Waits until the threads of the units that have ended are gone.
    void Settle() { m_Threads.ShutdownAll(); }

    void SetEngineCommand(const char* event, const String& command)
    {
        Engine engine = m_Engine.Get();
        engine.SetEventCommand(event, command);
        m_Engine.Update(engine);
    }

    /// Returns a command that runs `script` in the test's directory.
    String Shell(const String& script) const
    {
        return "sh -c \"cd " + m_Directory + "; " + script + "\"";
    }
    std::string Written(const char* file) const { return Content((m_Directory / file).c_str()); }

    static constexpr ParameterRow k_Rows[] = {
        {.name = "Scene"},
        {.name = "Password"},
        {.name = p_EnvironmentOverrides},
        {.name = p_LastError},
        {.name = p_OutputLogFile},
        {.name = p_TranslateSceneContents, .defaultValue = "yes"},
        {.name = p_CheckImages, .defaultValue = "yes"}};

    const Path m_Directory = Path(Folder()) / UID(true).ToString();
    FakeProgram m_Program{FakeProgram::k_Engine};
    const std::shared_ptr<Job> m_Job =
        NewJob(InstallProduct<ScriptedJob>(k_Rows), {{p_Name, "Shot"}});
    Guarded<vector<std::string>> m_Changes; // "name=value", as reported to the master
    Receiver m_Receiver;

    FakeMaster m_Master;
    EngineRecord m_Engine{m_Master};
    JobEventHandler m_JobCommands;
    EngineCommands m_EngineCommands{m_Engine};
    JobTable m_Jobs;
    WorkThreads m_Threads{m_Engine, m_Master};
    WorkHandlers m_Handlers{m_Jobs, m_Threads};
};

}
