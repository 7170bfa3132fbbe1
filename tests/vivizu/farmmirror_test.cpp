#include "farmmirror.h"

#include <gmock/gmock.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/poolmessages.h>
#include <plonix/workmessages.h>

#include "notification.h"
#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/print.h"

namespace plonix {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class FarmMirrorTest : public testing::Test {
protected:
    FarmMirrorTest() { m_Farm.ConnectHandlers(); }

    /// Returns the events that the message causes.
    template <class Message, class... Arguments>
    vector<int> EventsOf(const Arguments&... arguments)
    {
        return EventsOf(Message::Create(arguments...));
    }
    vector<int> EventsOf(const std::shared_ptr<Message>& message)
    {
        m_Events.clear();
        message->CallHandlers();
        return m_Events;
    }

    /// Returns a copy of the job, as the master sends it.
    std::shared_ptr<Job> Sent(int status = JobStatus::Pending) const
    {
        const auto job = SDuplicateJob(*m_Job, /*copyDistributor=*/false);
        job->SetStatus(status);
        return job;
    }

    const std::shared_ptr<Job> m_Job = test::NewJob();
    vector<int> m_Events;
    std::shared_ptr<Job> m_Reported;
    FarmMirror m_Farm{[this](int event, const std::shared_ptr<Job>& job) {
        m_Events.push_back(event);
        m_Reported = job;
    }};
};

TEST_F(FarmMirrorTest, FollowsAJob)
{
    // The answer to a request is no news.
    EXPECT_THAT(EventsOf<JobMsg>(test::NewJob()), IsEmpty());
    EventsOf<StartJobInfoMsg>();
    EXPECT_THAT(EventsOf<JobMsg>(test::NewJob()), IsEmpty());
    EventsOf<EndJobInfoMsg>();

    using namespace RuleEvent;
    const UID id = m_Job->ID();
    EXPECT_THAT(EventsOf<JobMsg>(Sent(JobStatus::Paused)), ElementsAre(Created));
    EXPECT_THAT(EventsOf<JobMsg>(Sent()), ElementsAre(Updated, Resumed));
    EXPECT_THAT(EventsOf<JobMsg>(Sent(JobStatus::Paused)), ElementsAre(Updated, Paused));
    EXPECT_THAT(EventsOf<JobMsg>(Sent(JobStatus::Paused)), ElementsAre(Updated));

    EXPECT_THAT(EventsOf<JobParameterMsg>(id, p_Status, "0"), ElementsAre(Updated, Resumed));
    EXPECT_THAT(EventsOf<JobParameterMsg>(id, p_Status, "2"), ElementsAre(Updated));
    EXPECT_THAT(EventsOf<JobParameterMsg>(id, p_Status, "-1"), ElementsAre(Updated, Paused));
    EXPECT_THAT(EventsOf<JobParameterMsg>(id, p_Name, "new name"), ElementsAre(Updated));
    EXPECT_EQ(m_Reported->Name(), "new name");
    EXPECT_THAT(EventsOf<JobParameterMsg>(UID(true), p_Status, "-1"), IsEmpty());

    EXPECT_THAT(EventsOf<FirstWorkStartedMsg>(Sent()), ElementsAre(FirstStarted));
    EXPECT_THAT(EventsOf<FinishedJobMsg>(Sent(JobStatus::Complete)), ElementsAre(Finished));
    EXPECT_EQ(m_Farm.FindJob(id)->Status(), JobStatus::Complete);
    EXPECT_EQ(m_Farm.GetAllJobs().size(), 3u);

    EXPECT_THAT(EventsOf<DeleteJobMsg>(id), ElementsAre(Deleted));
    EXPECT_EQ(m_Reported->ID(), id);
    EXPECT_THAT(EventsOf<DeleteJobMsg>(id), IsEmpty());
    EXPECT_EQ(m_Farm.FindJob(id), nullptr);
}

TEST_F(FarmMirrorTest, ReportsAJobThatEndedWithoutAConnection)
{
    const auto eventsOfList = [this](int status) {
        EventsOf<StartJobInfoMsg>();
        const vector<int> events = EventsOf<JobMsg>(Sent(status));
        EventsOf<EndJobInfoMsg>();
        return events;
    };
    EXPECT_THAT(eventsOfList(JobStatus::Complete), IsEmpty())
        << "it ended before this program began";
    EXPECT_THAT(eventsOfList(JobStatus::Pending), IsEmpty());
    EXPECT_THAT(eventsOfList(JobStatus::Paused), IsEmpty());
    EXPECT_THAT(eventsOfList(JobStatus::PermanentlyFailed), ElementsAre(RuleEvent::Finished));
    EXPECT_EQ(m_Reported->Status(), JobStatus::PermanentlyFailed);
    EXPECT_THAT(eventsOfList(JobStatus::PermanentlyFailed), IsEmpty());
}

TEST_F(FarmMirrorTest, FollowsWork)
{
    using namespace RuleEvent;
    const auto finish = [this](const UID& unit, int status) {
        return EventsOf<FinishedWorkMsg>(unit, status);
    };

    EventsOf<EndJobInfoMsg>();
    const auto unit = test::NewUnit(*m_Job);
    EXPECT_THAT(EventsOf<AssignedWorkMsg>(unit), ElementsAre(WorkAssigned));
    EXPECT_THAT(finish(unit->ID(), JobStatus::Complete), IsEmpty());

    EXPECT_THAT(EventsOf<StartedWorkMsg>(unit), ElementsAre(WorkStarted));
    EXPECT_THAT(EventsOf<WorkParameterChangedMsg>(unit->ID(), p_Note, "halfway"),
                ElementsAre(WorkChanged));
    EXPECT_EQ(m_Reported->Note(), "halfway");
    EXPECT_THAT(finish(unit->ID(), JobStatus::Complete), ElementsAre(WorkFinished, WorkSucceeded));
    EXPECT_THAT(finish(unit->ID(), JobStatus::Complete), IsEmpty());
    EXPECT_THAT(EventsOf<WorkParameterChangedMsg>(unit->ID(), p_Note, "late"), IsEmpty());

    for (const int status : {JobStatus::Unsuccessful, JobStatus::Lost, JobStatus::TimedOut,
                             JobStatus::AdministratorAbort}) {
        EventsOf<StartedWorkMsg>(unit);
        EXPECT_THAT(finish(unit->ID(), status), ElementsAre(WorkFinished, WorkFailed)) << status;
        EXPECT_EQ(m_Reported->Status(), status);
    }
}

TEST_F(FarmMirrorTest, ReportsOnlyTheEndOfWorkThatWasRunningBefore)
{
    const auto unit = test::NewUnit(*m_Job);
    EventsOf<StartJobInfoMsg>();
    EXPECT_THAT(EventsOf<StartedWorkMsg>(unit), IsEmpty());
    EventsOf<EndJobInfoMsg>();
    EXPECT_THAT(EventsOf<StartedWorkMsg>(unit), IsEmpty()) << "its engine has connected again";
    EXPECT_THAT(EventsOf<FinishedWorkMsg>(unit->ID(), +JobStatus::Unsuccessful),
                ElementsAre(RuleEvent::WorkFinished, RuleEvent::WorkFailed));
}

TEST_F(FarmMirrorTest, WarnsOnceOfUnknownWork)
{
    const UID unit(/*generate=*/true);
    EventsOf<FinishedWorkMsg>(unit, 7);
    EventsOf<FinishedWorkMsg>(unit, 7);

    const std::string log = test::Logged();
    const size_t first = log.find(unit.ToString());
    EXPECT_NE(first, log.npos);
    EXPECT_EQ(log.find(unit.ToString(), first + 1), log.npos);
}

TEST_F(FarmMirrorTest, KnowsTheNamesOfPoolsAndEngines)
{
    const UID pool(/*generate=*/true);
    const auto name = [&](const char* text) {
        const auto message = PoolMsg::Create();
        message->m_Pools[pool] = text;
        EventsOf(message);
        return m_Farm.FindPoolName(pool);
    };
    EXPECT_EQ(name("Day"), "Day");
    EXPECT_EQ(name("Night"), "Night");
    EventsOf<DeletePoolMsg>(pool);
    EXPECT_EQ(m_Farm.FindPoolName(pool), std::nullopt);
    EXPECT_EQ(m_Farm.FindPoolName(UID::Null), "Whole System");

    Engine engine;
    engine.SetID(UID(/*generate=*/true));
    engine.SetName("node7");
    EventsOf<EngineMsg>(engine);
    EXPECT_EQ(m_Farm.FindEngineName(engine.ID()), "node7");
    EXPECT_EQ(m_Farm.FindPoolName(engine.ID()), "node7");
    engine.SetName("node8");
    EventsOf<EngineMsg>(engine);
    EXPECT_EQ(m_Farm.FindEngineName(engine.ID()), "node8");
}

}
}
