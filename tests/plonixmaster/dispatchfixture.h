#pragma once

#include <plonix/dispatchmessages.h>
#include <plonix/distributionoptions.h>
#include <plonix/failures.h>
#include <plonix/workmessages.h>

#include "lifecycle/lifecycle.h"
#include "settings/settings.h"
#include "testfarm.h"

namespace test {

/// A farm whose engines and jobs are placed directly into its collections.
class DispatchFixture : public testing::Test {
protected:
    using EnginePtr = std::shared_ptr<ClientEngine>;
    using Names = vector<std::string>;

    /// By default the engine is online, with 8 cores and 8,000 MB. Engines are visited in the order
    /// in which they were added.
    EnginePtr AddEngine(const String& name, OptionMap values = {})
    {
        values.insert({{p_Name, name},
                       {p_MaxCores, "8"},
                       {p_RAM, "8000"},
                       {p_Status, "1"},
                       {p_Priority, std::to_string(100 - m_Engines.size())}});
        Engine blank;
        blank.SetID(UID(true));
        const EnginePtr engine = farm->engines.FindOrInsert(blank).first;
        for (const auto& [key, value] : values)
            engine->Set(key, value);
        farm->engines.Save(engine);
        farm.host.AddClient(name, k_EngineClient, engine->ID());
        m_Engines.push_back(engine);
        return engine;
    }

    /// By default the job has 100 units of one core. Each job is younger than the one before.
    UID AddJob(const String& name, OptionMap values = {}, const UID& type = UID::Null)
    {
        values.insert({{p_Name, name}, {p_CPUs, "1"}, {p_Range, "1-100"}, {p_PacketSize, "1"}});
        const auto job = type ? NewJob(type, values) : NewSequenceJob(values[p_Range], values);
        job->SetCreated(now.date + Time(++m_JobCount));
        EXPECT_TRUE(farm->jobs.InsertNew(job));
        return job->ID();
    }

    static UID InstallSequenceProduct(Product::DispatchQueue queue = Product::GeneralPurpose)
    {
        const auto product = NewProduct<JobWith<SequenceDistributor>>("Other");
        SequenceDistributor::FillProduct(*product);
        AddRow(*product, {.name = p_NthFrame, .flags = Parameter::JobParameter});
        product->SetQueue(queue);
        JobFactory::InstallProduct(product);
        return product->GetType();
    }

    static void SetOption(const String& name, const String& value,
                          const String& section = o_Distribution)
    {
        PlonixApp::GetOptions().SetValue(section, name, value);
    }

    void Edit(const UID& job, const String& name, String value)
    {
        ASSERT_TRUE(farm->jobs.FindAndLock(job).ModifyParameter(name, value));
    }

    /// Runs a pass, and returns for each engine in turn the jobs that it was sent, as "job@engine".
    Names Dispatch()
    {
        farm->dispatcher.ProcessJobs(now);

        Names sent;
        units.clear();
        for (const EnginePtr& engine : m_Engines) {
            const Client client = farm.host.FindClient(engine->ID());
            for (const auto& message : farm.host.Take<StartWorkMsg>(client)) {
                sent.push_back(message->m_Job->Name() + "@" + engine->Name());
                units.push_back(message->m_Work);
            }
        }
        return sent;
    }

    /// Runs a pass, and returns the answer to a watch of the job or the engine.
    template <class WatchMsg = WatchJobDispatchMsg>
    std::string Explain(const UID& id)
    {
        farm.Receive(watcher, WatchMsg::Create(id));
        Dispatch();
        const auto answers = farm.host.Take<DispatchResultMsg>(watcher);
        return answers.size() == 1 ? answers[0]->m_Text : String("not exactly one answer");
    }

    void Finish(const UID& unit, int status = JobStatus::Complete)
    {
        EndUnit(*farm, unit, status, AddHistory::Yes);
    }

    void FinishAll()
    {
        for (const WorkInfo& info : farm->work.GetAll())
            Finish(info.unit->ID());
    }

    /// Starts again without engines, jobs and options.
    void Reset()
    {
        farm->ClearData();
        farm->defaultEngine.Load();
        m_Engines.clear();
        PlonixApp::GetOptions().ClearAll();
    }

    TestFarm farm;
    const Client watcher = farm.host.AddClient("Watcher");
    Moment now = Moment::Now();
    vector<std::shared_ptr<Job>> units; ///< Of the latest pass, as the engines received them.
    Receiver receiver;

private:
    vector<EnginePtr> m_Engines;
    int m_JobCount = 0;
};

}
