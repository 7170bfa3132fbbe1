// No value in a job, a unit, an engine or the options may stop dispatching or leave a unit behind.

#include <plonix/distributionoptions.h>
#include <plonix/productmessages.h>

#include "lifecyclefarm.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::IsEmpty;

constexpr const char* k_HostileValues[] = {
    "",    "0",     "-2147483648",   "2147483647", "99999999999999999999",
    "nan", "-1e38", "%s%n,(\"{;=\\", "$(",         "FFFFFFFF-FFFF-FFFF-FFFF-FFFFFFFFFFFF"};

class HostileInput : public LifecycleTest {
protected:
    static vector<String> JobParameterNames()
    {
        const auto product = JobFactory::GetProduct(NewSequenceJob("1")->Type());
        vector<String> names = {p_Parent, p_WorkFinished};
        for (size_t i = 0; i < product->GetParamCount(); ++i) {
            if (const auto parameter = product->GetParam(i); !parameter->IsCommand())
                names.push_back(parameter->GetName());
        }
        return names;
    }

    /// A handler may refuse its message with an exception, which the master logs.
    void Offer(const Client& sender, const std::shared_ptr<Message>& message) const
    {
        try {
            farm.Receive(sender, message);
        } catch (const Exception&) {
        }
    }

    /// Runs a watched pass and the checks, and reports the end of every unit.
    void RunTurn(const RemoteEngine& on)
    {
        farm->dispatcher.WatchEngine(on.ID(), user->ID());
        for (const Unit& unit : Dispatch(on))
            on.Start(unit);
        Dispatch(on);
        RunChecksAfter(1h);
        for (const WorkInfo& info : farm->work.GetAll())
            on.Finish(info.unit);
        farm.host.Take(user);
        ExpectNothingRuns(on);
    }

    void ExpectNothingRuns(const RemoteEngine& on) const
    {
        EXPECT_THAT(farm->work.GetAll(), IsEmpty());
        EXPECT_EQ(on.Record()->GetLoad().units, 0);
    }

    void DeleteAllJobs()
    {
        for (const UID& id : farm->jobs.GetAllJobs())
            Delete(id, /*immediately=*/true);
    }

    /// `apply` sends the value. Afterwards an ordinary job must still run.
    void ForEachValue(const vector<String>& names, auto apply)
    {
        for (const char* value : k_HostileValues) {
            for (const String& name : names) {
                SCOPED_TRACE(name + " = " + value);
                EXPECT_NO_THROW(apply(name, value));
            }
            DeleteAllJobs();
            const UID job = Submit(NewSequenceJob("1", {{p_FinishDisposition, "0"}}));
            engine.Finish(RunUnit(engine));
            EXPECT_EQ(StatusOf(job), JobStatus::Complete) << value;
        }
    }
};

TEST_F(HostileInput, InASubmittedJob)
{
    ForEachValue(JobParameterNames(), [&](const String& name, const String& value) {
        Offer(user, JobMsg::Create(NewSequenceJob("1-2", {{name, value}})));
        RunTurn(engine);
        DeleteAllJobs();
    });
}

TEST_F(HostileInput, InARunningJobAndItsUnit)
{
    ForEachValue(JobParameterNames(), [&](const String& name, const String& value) {
        const UID job = Submit(NewSequenceJob("1-2"));
        const Unit unit = RunUnit(engine);
        Offer(user, JobParameterMsg::Create(job, name, value));
        Offer(engine.client, WorkParameterChangedMsg::Create(unit->ID(), name, value));
        RunTurn(engine);
        Delete(job, /*immediately=*/true);
        EXPECT_EQ(StatusOf(job), std::nullopt);
    });
}

TEST_F(HostileInput, InAnEngine)
{
    ForEachValue(Engine::CommonParameterNames(), [&](const String& name, const String& value) {
        if (name == p_ID)
            return;
        engine.Disconnect();
        RemoteEngine other(farm, "Other");
        other.settings.Set(name, value);
        other.Connect();
        const UID job = Submit(NewSequenceJob("1-2", {{p_GPUs, "0"}, {p_RAM, "0"}}));
        RunTurn(other);
        Delete(job, /*immediately=*/true);
        other.Disconnect();
        RemoveEngine(*farm, other.ID());
        engine.Connect();
    });
}

TEST_F(HostileInput, InTheOptions)
{
    vector<String> names = {"GlobalPriorityBoost", "MaxEngineHistoryItems"};
    for (const auto& [name, value] : DistributionOptions().ForClients()) {
        if (!name.StartsWith("Archive") && name != "LogDispatch") // these create files
            names.push_back(name);
    }
    ForEachValue(names, [&](const String& name, const String& value) {
        SetOption(name, value);
        Submit(NewSequenceJob("1-2"));
        RunTurn(engine);
        DeleteAllJobs();
        PlonixApp::GetOptions().ClearAll();
    });
}

TEST_F(HostileInput, AJobOutlivesAResetOfTheProducts)
{
    const UID job = Submit(NewSequenceJob("1-2"));
    const Unit unit = RunUnit(engine);
    farm.Receive(user, RemoveProductMsg::Create(UID::Null));

    engine.Finish(unit);
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    JobFactory::InstallProduct(JobFactory::GetProduct(unit->Type())); // other tests share it
}

TEST_F(HostileInput, AUnitEndsEvenIfItsProductHasBecomeUnusable)
{
    const UID type = InstallProduct<JobWith<SingleDistributor>>();
    Submit(NewJob(type));
    const Unit unit = RunUnit(engine);
    const auto original = JobFactory::GetProduct(type);
    ProductManager::InstallProduct(std::make_shared<Product>("NoSuchClass", type));

    engine.Finish(unit);
    ExpectNothingRuns(engine);
    ProductManager::InstallProduct(original);
}

}
}
