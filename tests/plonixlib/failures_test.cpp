#include <gmock/gmock.h>

#include <plonix/appevents.h>
#include <plonix/dispatchmessages.h>
#include <plonix/failures.h>
#include <plonix/messagefactory.h>

#include <thread>

#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/bytes.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace plonix;

namespace {

class FailuresTest : public Test {
protected:
    static constexpr UID k_Engine{"11111111-0000-0000-0000-000000000000"};
    static constexpr UID k_OtherEngine{"22222222-0000-0000-0000-000000000000"};

    static void SetUpTestSuite()
    {
        CommandLine commandLine("test");
        static const bool started = Application::GetApplication()->Startup(commandLine);
        ASSERT_TRUE(started);
    }

    FailuresTest()
    {
        std::filesystem::create_directories(m_File.parent_path());
        Failures::SetDatabase(m_File.parent_path().string());
        m_Program.Add(m_Job);
    }
    ~FailuresTest() override { Failures::Clear(); }

    static void Fail(const Job& job, const UID& engine, int times = 1)
    {
        while (times-- > 0)
            Failures::Add(*test::NewUnit(job), engine);
    }

    test::FakeProgram m_Program;
    const std::shared_ptr<Job> m_Job = test::NewJob();
    const std::shared_ptr<Job> m_DeletedJob = test::NewJob(m_Job->Type());
    const std::filesystem::path m_File =
        test::Folder() + "/" + m_Job->ID().ToString().c_str() + "/Failures.db";
};

}

TEST_F(FailuresTest, CountsByEngineJobAndType)
{
    const auto otherType = test::NewJob();
    Fail(*m_Job, k_Engine, 2);
    Fail(*m_Job, k_OtherEngine);
    Fail(*m_DeletedJob, k_Engine);
    Fail(*otherType, k_Engine);

    EXPECT_EQ(Failures::EngineJobFailuresCount(k_Engine, m_Job->ID()), 2);
    EXPECT_EQ(Failures::EngineJobFailuresCount(k_OtherEngine, otherType->ID()), 0);
    EXPECT_EQ(Failures::JobFailureCount(m_Job->ID()), 3);
    EXPECT_THAT(Failures::EngineFailureCounts(k_Engine), FieldsAre(2, 3, 4));
    EXPECT_THAT(Failures::EnginesFailedOnJob(m_Job->ID()), ElementsAre(k_Engine, k_OtherEngine));
    EXPECT_THAT(Failures::AllEngineFailures(k_OtherEngine),
                ElementsAre(Pair(m_Job->Type(), ElementsAre(FieldsAre(m_Job->ID(), 1, 0)))));
}

TEST_F(FailuresTest, ResetsKeepKnownJobsAndDropTheOthers)
{
    for (const UID& engine : {k_Engine, k_OtherEngine}) {
        Fail(*m_Job, engine, 2);
        Fail(*m_DeletedJob, engine);
    }

    Failures::ResetEngineFailures(k_Engine);
    EXPECT_THAT(Failures::JobFailureCounts(m_Job->ID()), FieldsAre(_, 2, 2));
    EXPECT_THAT(Failures::EngineFailureCounts(k_Engine), FieldsAre(0, 0, 0));
    EXPECT_THAT(Failures::JobsFailedOnEngine(k_Engine), ElementsAre(m_Job->ID()));
    EXPECT_THAT(Failures::EnginesFailedOnJob(m_DeletedJob->ID()), IsEmpty());

    Failures::ResetJobFailures(m_Job->ID());
    EXPECT_THAT(Failures::JobFailureCounts(m_Job->ID()), FieldsAre(_, 0, 4));

    m_Program.jobs.clear();
    Failures::ResetJobFailures(m_Job->ID());
    EXPECT_THAT(Failures::EnginesFailedOnJob(m_Job->ID()), IsEmpty());
}

TEST_F(FailuresTest, SavesByItselfInAFixedLayout)
{
    Fail(*m_Job, k_Engine);
    while (!std::filesystem::exists(m_File))
        std::this_thread::sleep_for(std::chrono::milliseconds(10));

    EXPECT_EQ(test::Content(m_File), test::Written([&](OutStream& out) {
                  out.Put(1ULL);
                  for (const UID& id : {k_Engine, m_Job->ID(), m_Job->Type()})
                      out.Put(id);
                  out.Put(1U);
                  out.Put(0U);
              }));
}

TEST_F(FailuresTest, SurvivesAChangeOfRole)
{
    Fail(*m_Job, k_Engine, 3);
    Failures::Clear();
    EXPECT_EQ(Failures::JobFailureCount(m_Job->ID()), 0);

    Failures::Load();
    EXPECT_EQ(Failures::JobFailureCount(m_Job->ID()), 3);
}

TEST_F(FailuresTest, LeavesADamagedFileAlone)
{
    Fail(*m_Job, k_Engine);
    Fail(*m_Job, k_OtherEngine);
    Failures::Flush();
    const std::string archive = test::Content(m_File);
    const std::string truncated = archive.substr(0, archive.size() - 1);
    test::Fill(m_File, truncated);

    Failures::Load();
    Failures::Flush();
    EXPECT_EQ(Failures::JobFailureCount(m_Job->ID()), 0);
    EXPECT_EQ(test::Content(m_File), truncated);
    EXPECT_EQ(test::Content(m_File.parent_path() / "invalid" / m_File.filename()), truncated);

    test::Mutate(archive, [](const std::string& damaged) {
        DynamicBuffer buffer;
        buffer.BeginUsing();
        buffer.Write(reinterpret_cast<const unsigned char*>(damaged.data()),
                     static_cast<int>(damaged.size()));
        Failures::Restore(buffer);
    });
}

TEST_F(FailuresTest, OnlyThePrimaryIgnoresTheArchiveMessage)
{
    Fail(*m_Job, k_Engine);
    const auto message = CreateMessage<FailureArchiveMsg>();
    Failures::Archive(message->m_Archive);
    Fail(*m_Job, k_Engine);

    m_Program.role = test::FakeProgram::k_Master;
    message->CallHandlers();
    EXPECT_EQ(Failures::JobFailureCount(m_Job->ID()), 2);

    m_Program.role = test::FakeProgram::k_Client;
    message->CallHandlers();
    EXPECT_EQ(Failures::JobFailureCount(m_Job->ID()), 1);

    CreateMessage<FailureArchiveMsg>()->CallHandlers();
    EXPECT_EQ(Failures::JobFailureCount(m_Job->ID()), 1) << "an empty body is a damaged archive";

    MessengerDisconnectedEvt().Trigger();
    EXPECT_EQ(Failures::JobFailureCount(m_Job->ID()), 0);
}
