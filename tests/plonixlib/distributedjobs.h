#pragma once

#include <gmock/gmock.h>

#include <plonix/engine.h>
#include <plonix/genericdistributor.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/singledistributor.h>
#include <plonix/slicedistributor.h>
#include <support/print.h>
#include <zelk/buffer.h>
#include <zelk/instream.h>

#include "testjobs.h"

/// Drives distributors the way the master does.
namespace test {

struct SliceJob : TestJob {
    Distributor& DoGetDistributor() override { return slices; }

    SliceDistributor slices{this};
};

template <class JobType, class Distributor>
std::shared_ptr<Job> NewDistributedJob(const OptionMap& values)
{
    static const UID type = [] {
        const auto product = NewProduct<JobType>();
        Distributor::FillProduct(*product);
        AddRow(*product, {.name = p_RenumberStart, .flags = Parameter::JobParameter});
        AddRow(*product, {.name = p_RenumberBy, .flags = Parameter::JobParameter});
        AddRow(*product, {.name = p_SequenceBy, .flags = Parameter::JobParameter});
        AddRow(*product, {.name = p_NthFrame, .flags = Parameter::JobParameter});
        JobFactory::InstallProduct(product);
        return product->GetType();
    }();
    return NewJob(type, values);
}

template <class Distributor>
std::shared_ptr<Job> NewJobWith(const OptionMap& values)
{
    return NewDistributedJob<JobWith<Distributor>, Distributor>(values);
}

inline Engine NewEngine(const String& name = "Node")
{
    Engine engine;
    engine.SetID(UID(/*generate=*/true));
    engine.SetName(name);
    return engine;
}

/// Returns null if the job has nothing for the engine.
inline std::shared_ptr<Job> TakeUnit(Job& job, const Engine& engine = NewEngine())
{
    if (!job.WorkAvailable() || !job.IsReadyToSendWork(engine))
        return nullptr;
    return job.GetDistributor().GetNextChildJob(job, engine);
}

/// Returns the names of the next units, separated by spaces.
inline String TakeNames(Job& job, int limit = 100, const Engine& engine = NewEngine())
{
    String names;
    for (std::shared_ptr<Job> unit; limit-- > 0 && (unit = TakeUnit(job, engine));)
        names += unit->Name() + " ";
    return names.Trim();
}

/// Returns the value that is published as "WorkFinished".
inline String EndUnit(Job& job, Job& unit, int status = JobStatus::Complete)
{
    unit.SetStatus(status);
    const String finished = job.GetDistributor().ChildJobFinished(job, unit);
    if (!finished.Empty())
        job.SetParameter(p_WorkFinished, finished);
    return finished;
}

inline bool Resume(Job& job, const Job& unit, const Engine& engine = NewEngine())
{
    return job.GetDistributor().ChildJobStarted(job, unit, engine);
}

inline String ReportOf(const Job& job)
{
    return job.GetDistributor().ReportStatus(job);
}

inline std::string StatusOf(const Job& job)
{
    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    job.GetDistributor().PackStatus(job, out);
    out.Close();
    return {reinterpret_cast<const char*>(buffer.Address()),
            static_cast<size_t>(buffer.Position())};
}

/// Reads a status block, and returns whether exactly its bytes were consumed.
inline bool ReadStatus(Job& job, std::string status)
{
    RAMBlock memory(status.data(), status.size());
    InStream in(-1, /*binaryString=*/true);
    in.Attach(&memory);
    job.GetDistributor().UnpackStatus(job, in, 0);
    return in.Position() == std::ssize(status);
}

/// Returns the job as a restarted master would load it.
inline std::shared_ptr<Job> Reloaded(const Job& job)
{
    const std::shared_ptr<Job> loaded = SDuplicateJob(job, /*copyDistributor=*/false);
    EXPECT_TRUE(ReadStatus(*loaded, StatusOf(job)));
    return loaded;
}

}
