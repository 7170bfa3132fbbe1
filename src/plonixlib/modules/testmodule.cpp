// Job types that exercise the farm without rendering anything.

#include <plonix/modules.h>
#include <plonix/repeatmergejob.h>
#include <plonix/sequencedistributor.h>
#include <plonix/slicedistributor.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/trigger.h>

#include "modules/moduleloader.h"

namespace plonix {
namespace {

constexpr const char* k_TestClass = "Test";
constexpr const char* p_Delay = "Delay";
constexpr const char* p_Variety = "Variety";
constexpr const char* p_FailRatio = "FailRatio";
constexpr const char* p_TimeoutRatio = "TimeoutRatio";

/// A job whose units only wait.
class TestModule : public Job {
public:
    void Interrupt(int status) override
    {
        SetStatus(status);
        m_Interrupted.Signal();
    }

protected:
    /// In seconds.
    float DrawDelay() const
    {
        const float delay = Platform::Rand() * Number(p_Variety) + Number(p_Delay);
        return Platform::Randomly(Number(p_TimeoutRatio)) ? 100 * delay : delay;
    }

    /// Returns false if the unit was interrupted.
    bool Work(float seconds) const { return !m_Interrupted.Wait(seconds); }

    int DrawResult(bool completed) const
    {
        if (!completed)
            return IsStarted() ? JobStatus::UserAborted : Status();
        return Platform::Randomly(Number(p_FailRatio)) ? JobStatus::Unsuccessful
                                                       : JobStatus::Complete;
    }

    void SetMessage(const String& text)
    {
        SetNote(text);
        SetNoteAndLog(text, LogLevel::Status);
    }

private:
    virtual float Number(const char* name) const = 0;

    Trigger m_Interrupted;
};

class TestSequenceJob : public TestModule {
public:
    int Execute() override
    {
        const float delay = DrawDelay();
        const String subRange = GetParameterString(p_SubRange);
        const FrameRange frames = FrameRange::Parse(subRange);
        SetMessage(SFormat("*** Starting Test %s (%s), will sleep %.1f per unit for %lld units",
                           Name().c_str(), subRange.c_str(), delay, frames.Size()));

        bool completed = true;
        for (int64 frame = frames.first; frame <= frames.last && completed; ++frame) {
            SetMessage(SFormat("Starting Unit %lld", frame));
            completed = Work(delay);
            SetMessage(SFormat("Finished Unit %lld %s", frame, completed ? "" : "ABORTED"));
        }

        const int result = DrawResult(completed);
        SetMessage("*** Finished Test: " + StatusAsString(result));
        return result;
    }

private:
    float Number(const char* name) const override { return GetParameterString(name).Float32(); }
    Distributor& DoGetDistributor() override { return m_Distributor; }

    SequenceDistributor m_Distributor;
};

class TestSlicesJob : public TestModule {
public:
    int Execute() override
    {
        const float delay = DrawDelay();
        SetMessage(SFormat("*** Starting Test %s (Slice %d), will sleep %.1f", Name().c_str(),
                           m_Distributor.Slice(), delay));

        const bool completed = Work(delay);
        const int result = DrawResult(completed);
        SetMessage("*** Finished Test: " + StatusAsString(result)
                   + (completed ? "" : " (ABORTED)"));
        return result;
    }

private:
    /// Ignores the product's defaults, so by default a slice takes no time.
    float Number(const char* name) const override { return Get(name).Float32(); }
    Distributor& DoGetDistributor() override { return m_Distributor; }

    SliceDistributor m_Distributor{this};
};

class TestMergeJob : public RepeatMerge::Job {
private:
    String CreateRenderCommand(Path&) override
    {
        return (File::GetAppDir() / "Utilities/FakeRender.sh").Enquote()
            + FormatCommand(" \"-mxi:$(RealOutput)\"");
    }
    String CreateMergeCommand(Path& executable) override { return CreateRenderCommand(executable); }
    String GetOutputExtension() const override { return ".mxi"; }
};

constexpr int k_TestSetting = Parameter::JobParameter | Parameter::NoParentUpdate;

constexpr ParameterRow k_TestRows[] = {
    {.name = "Test Configuration", .type = Parameter::Separator, .flags = Parameter::JobParameter},
    {.name = p_Delay,
     .niceName = "Work Delay Duration",
     .type = Parameter::Float,
     .flags = k_TestSetting,
     .defaultValue = "5.0",
     .help = "How long an Engine will \"work\" on each frame"},
    {.name = p_Variety,
     .niceName = "Work Delay Variety",
     .type = Parameter::Float,
     .flags = k_TestSetting,
     .defaultValue = "1.5",
     .help = "Random variation in how long an Engine will \"work\" on each frame"},
    {.name = p_FailRatio,
     .niceName = "Fail Ratio",
     .type = Parameter::Float,
     .flags = Parameter::JobParameter,
     .defaultValue = "0",
     .help = "The percentage of executions that will randomly fail. (0 is never, 100 is always)"},
    {.name = p_TimeoutRatio,
     .niceName = "Timeout Ratio",
     .type = Parameter::Float,
     .flags = k_TestSetting,
     .defaultValue = "0",
     .help =
         "The percentage of executions that will randomly timeout. (0 is never, 100 is always)"},
};

[[noreturn]] void ThrowUnknownTestType(const char* method, const UID& type)
{
    Exception::Throw("TestModule", method, Err::BadArgument,
                     "TestModule.px does not know about type: " + type.ToString());
}

std::shared_ptr<Job> CreateTestJob(const UID& type)
{
    if (type == k_TestSequenceType)
        return std::make_shared<TestSequenceJob>();
    if (type == k_TestSlicesType)
        return std::make_shared<TestSlicesJob>();
    if (type == k_TestMergeType)
        return std::make_shared<TestMergeJob>();
    ThrowUnknownTestType("CreateJob", type);
}

std::shared_ptr<Product> CreateWaitingProduct(const ProductSection& section, const char* name,
                                              void (*addDistribution)(Product&))
{
    const std::shared_ptr<Product> product = section.NewProduct({
        .className = k_TestClass,
        .name = name,
        .aliases = "test",
        .shortHelp = "Fake job for testing purposes",
        .longHelp = "This job doesn't actually do anything, but behaves like a normal job. It is "
                    "used for testing the distribution engine.",
    });
    addDistribution(*product);
    AddRows(*product, k_TestRows);
    return product;
}

std::shared_ptr<Product> CreateTestProduct(const ProductSection& section)
{
    if (section.type == k_TestSequenceType)
        return CreateWaitingProduct(section, "Test Sequence", SequenceDistributor::FillProduct);
    if (section.type == k_TestSlicesType)
        return CreateWaitingProduct(section, "Test Slices", SliceDistributor::FillProduct);
    if (section.type != k_TestMergeType)
        ThrowUnknownTestType("GetTypeInfo", section.type);

    const auto product =
        section.NewProduct({.className = k_TestClass, .name = "Test Repeat + Merge"});
    RepeatMerge::FillProduct(*product);
    return product;
}

}

constexpr ModuleLoader TestLoader = {
    .classes = {{k_TestClass, CreateTestJob}},
    .products = {{k_TestSequenceType}, {k_TestSlicesType}, {k_TestMergeType}},
    .createProduct = CreateTestProduct,
};

}
