// The worker's application object, without a master.

#include "plonixengine.h"
#include "testworker.h"

namespace test {
namespace {

TEST(WorkerProgram, KnowsTheJobOfItsUnitUntilTheEnd)
{
    const PlonixEngine program;
    const auto job = NewJob(InstallProduct<ScriptedJob>());
    const auto message = StartWorkMsg::Create(job);
    message->m_Work = NewUnit(*job); // runs until the program ends
    message->CallHandlers();
    FinishedJobMsg::Create(job)->CallHandlers();

    EXPECT_EQ(AppQueries::Current().GetJobByID(job->ID()), job);
}

}
}
