#pragma once

#include <plonix/engine.h>
#include <plonix/jobmessages.h>
#include <support/files.h>

#include "testfarm.h"

namespace test {

/// Drives the job collection directly, without the message handlers.
class JobStoreTest : public testing::Test {
protected:
    UID Insert(const std::shared_ptr<Job>& job)
    {
        EXPECT_TRUE(farm->jobs.InsertNew(job));
        return job->ID();
    }

    bool Modify(const UID& job, const String& name, String value)
    {
        return farm->jobs.FindAndLock(job).ModifyParameter(name, value);
    }

    String ValueOf(const UID& job, const String& name)
    {
        const auto held = farm->jobs.FindPublished(job);
        return held ? held->GetParameterString(name) : "(not held)";
    }

    std::shared_ptr<Job> TakeUnit(const UID& job)
    {
        return farm->jobs.FindAndLock(job).GetNextChildJob(engine);
    }

    /// Returns once the job's files are gone.
    void Erase(const UID& job)
    {
        farm->jobs.FindAndLock(job).Erase();
        farm->jobs.Flush();
    }

    /// Each record is one second later than the one before.
    void Record(const Job& unit, int status)
    {
        recordTime += std::chrono::seconds(1);
        farm->jobs.Histories().PushHistoryElement(unit, engine.ID(), {status, recordTime});
    }

    /// The statuses in the history that a client receives.
    vector<int> RecordsOf(const UID& job)
    {
        farm->jobs.Histories().SendTo(job, client);
        farm->jobs.Histories().Flush();
        const auto answers = farm.host.Take<JobHistoryMsg>(client);
        EXPECT_EQ(answers.size(), 1u);

        vector<int> statuses;
        for (const auto& answer : answers) {
            for (const auto& [name, unit] : answer->m_History) {
                for (const WorkRun& run : unit)
                    std::ranges::transform(run, back_inserter(statuses),
                                           &WorkHistoryElement::Status);
            }
        }
        return statuses;
    }

    std::filesystem::path FileOf(const UID& job, const char* extension, const char* directory = "")
    {
        return std::filesystem::path(farm.directory.c_str()) / directory
            / (job.ToString() + extension).c_str();
    }

    static void SetOption(const String& name, const String& value)
    {
        PlonixApp::GetOptions().SetValue("Distribution", name, value);
    }

    static Engine NewEngine()
    {
        Engine engine;
        engine.SetID(UID(true));
        return engine;
    }

    TestFarm farm;
    const Client client = farm.host.AddClient("Client");
    const Engine engine = NewEngine();
    Time recordTime{2024, 1, 31, 12, 0, 0, 0};
};

}
