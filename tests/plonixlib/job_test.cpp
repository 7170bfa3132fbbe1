#include <gmock/gmock.h>

#include <thread>

#include <plonix/appevents.h>
#include <plonix/engine.h>
#include <plonix/jobevents.h>
#include <plonix/jobhandlers.h>
#include <plonix/plonixapp.h>
#include <plonix/rendernames.h>
#include <plonix/workmessages.h>
#include <zelk/buffer.h>
#include <zelk/instream.h>

#include "support/application.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"
#include "support/threads.h"
#include "testjobs.h"

namespace {

using namespace plonix;
using namespace test;
using testing::ElementsAre;
using testing::IsSupersetOf;

/// Has a value and a field of its own, and waits for matching work only if told to.
struct MarkedDistributor : IdleDistributor {
    bool GetParameter(const Job&, const String& name, String& value) const override
    {
        if (name != "Mark")
            return false;
        value = mark;
        return true;
    }

    bool SetParameter(Job&, const String& name, const String& value) override
    {
        if (name != "Mark")
            return false;
        mark = value;
        return true;
    }

    void PackObject(const Job&, OutStream& out) const override { out.Put(mark); }
    void UnpackObject(Job&, InStream& in, unsigned int) override { in.Get(mark); }
    void Copy(Job&, const Job& source) override { mark = source.GetParameterString("Mark"); }
    bool MustWaitForJob(const Job&, const Job&) const override { return mark == "wait"; }

    String mark;
};

std::shared_ptr<Job> NewMarkedJob(const OptionMap& values = {})
{
    return NewJob(InstallProduct<JobWith<MarkedDistributor>>(), values);
}

std::string PackedJob(const Job& job)
{
    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    job.PackObject(out);
    out.Put(42);
    out.Close();
    return {reinterpret_cast<const char*>(buffer.Address()), size_t(buffer.Position())};
}

/// Returns the number that follows the job in the stream.
int UnpackJob(std::string bytes, Job& job)
{
    RAMBlock block(bytes.data(), bytes.size());
    InStream in(-1, /*binaryString=*/true);
    in.Attach(&block);
    job.UnpackObject(in, k_PlonixVersion);
    int next = 0;
    in.Get(next);
    return next;
}

TEST(Job, ClassifiesEveryStatus)
{
    const auto job = NewJob();
    const auto codesWhere = [&](bool (Job::*test)(int) const) {
        vector<int> codes;
        for (int status = -3; status <= 17; ++status) {
            if ((*job.*test)(status))
                codes.push_back(status);
        }
        return codes;
    };

    EXPECT_THAT(codesWhere(&Job::IsPaused), ElementsAre(-3, -2, -1));
    EXPECT_THAT(codesWhere(&Job::IsStarted), ElementsAre(1, 2, 3));
    EXPECT_THAT(codesWhere(&Job::IsFinished), ElementsAre(7, 8, 9, 12, 14));
    EXPECT_THAT(codesWhere(&Job::IsFailed), ElementsAre(5, 6, 9, 10, 11, 12));
    EXPECT_THAT(codesWhere(&Job::IsCanceled), ElementsAre(4, 8, 13, 14));

    EXPECT_EQ(job->StatusAsString(), "Pending");
    EXPECT_EQ(job->StatusAsString(14), "Administrator Cancel");
    EXPECT_EQ(job->StatusAsString(15), "Extended: 15");
    EXPECT_EQ(job->StatusAsString(-2), "Extended: -2");
}

TEST(Job, KeepsItsFirstFinishTime)
{
    const auto job = NewJob();
    const Time before = Time::CurrentTime();
    job->SetFinished();
    EXPECT_EQ(job->Status(), JobStatus::Complete);
    EXPECT_GE(job->FinishedTime(), before);

    job->SetFinishedTime(Time(1234));
    job->SetFinished();
    EXPECT_EQ(job->FinishedTime(), Time(1234));

    job->SetFinishedTime(Time());
    EXPECT_FALSE(job->Has(p_FinishedTime));
}

TEST(Job, ReadsDefaultsWithoutStoringThem)
{
    const auto job = NewJob();
    job->SetPriority(7);
    job->SetPool(UID::Full);
    job->SetOvertimeKill(2.5);
    EXPECT_EQ(job->Priority(), 7);
    EXPECT_EQ(job->Pool(), UID::Full);
    EXPECT_EQ(job->Get(p_OvertimeKill), "2.5");

    job->SetPriority(50);
    job->SetPool(UID::Null);
    job->SetOvertimeKill(15);
    EXPECT_THAT(job->GetNames(), ElementsAre("Created", "ID", "Parent", "Type"));

    const OptionMap defaults = {{"Priority", "50"},   {"FailureLimit", "-1"},
                                {"RAM", "-1"},        {"GPUs", "-1"},
                                {"CPUs", "0"},        {"FinishDisposition", "-1"},
                                {"StaggerCount", ""}, {"WaitForWholeJob", "1"}};
    for (const auto& [name, value] : defaults)
        EXPECT_EQ(job->GetParameterString(name), value) << name;
}

TEST(Job, AsksTheDistributorAndRefusesUnknownNames)
{
    const auto job = NewMarkedJob();
    const UID type = job->Type();

    EXPECT_TRUE(job->SetParameter("Mark", "x"));
    EXPECT_EQ(job->GetParameterString("Mark"), "x");

    EXPECT_FALSE(job->SetParameter("tYPE", UID::Full.ToString()));
    EXPECT_EQ(job->Type(), type);

    String value = "unchanged";
    EXPECT_FALSE(job->SetParameter("Unknown", "1"));
    EXPECT_FALSE(job->GetParameter("Unknown", value));
    EXPECT_EQ(value, "unchanged");
}

TEST(Job, ComputesValues)
{
    FakeProgram program;
    const auto job = NewJob({}, {{"Name", "Shot 1"}, {"Status", "7"}});
    const auto unit = NewUnit(*job);

    EXPECT_EQ(unit->GetParameterString("parentname"), "Unknown Job");
    program.Add(job);
    EXPECT_EQ(unit->GetParameterString("parentname"), "Shot 1");
    EXPECT_EQ(unit->GetParameterString(p_StatusAsString), "Assigned");
    EXPECT_EQ(job->GetParameterString(p_PercentDone), "100");
    EXPECT_EQ(job->GetParameterString(p_TypeString), "Test Product");

    job->SetType(UID::Full);
    EXPECT_EQ(job->TypeString(), "Unknown Product");
}

TEST(Job, InheritsNothingFromTheObjectRegistry)
{
    PlonixObject registered;
    registered.SetNote("registered");
    PlonixObject::Insert(registered);

    const auto job = NewJob();
    job->SetParent(registered.ID());
    EXPECT_EQ(job->Note(), "");
    job->SetNote("registered");
    EXPECT_TRUE(job->Has(p_Note));
}

TEST(Job, ReadsTheThreeStatesOfAnOverride)
{
    const auto job = NewJob({{.name = "Check", .type = Parameter::BoolOverride}});
    for (const auto& [text, state] : {std::pair{"yes", 1}, {"no", 0}, {"Engine Default", -1}}) {
        job->Set("Check", text);
        EXPECT_EQ(job->GetBoolOverride("Check"), state) << text;
    }
    EXPECT_EQ(job->GetBoolOverride("Unknown"), -1);
}

TEST(Job, PrefersTheOptionsFileToTheDefault)
{
    const auto job = NewJob({{.name = "Executable", .defaultValue = "render"}});
    const auto option = [&](const char* name) {
        bool found = false;
        const String value = job->_DoGetOption(name, found);
        return found ? value : "not found";
    };
    EXPECT_EQ(option("Executable"), "render");
    EXPECT_EQ(option("Other"), "not found");
    EXPECT_EQ(SGetProductOption(job->Type(), "Other", "fallback"), "fallback");

    PlonixApp::GetOptions().SetValue(job->Type().ToString(), "Executable", String("/opt/render"));
    PlonixApp::GetOptions().SetValue(job->Type().ToString(), "Other", String());
    EXPECT_EQ(option("Executable"), "/opt/render");
    EXPECT_EQ(option("Other"), "");
    EXPECT_EQ(SGetProductOption(job->Type(), "Executable"), "/opt/render");
}

TEST(Job, DisablesTransformsOnOneThreadOnly)
{
    {
        const Job::RawValuesScope outer;
        NewJob()->Copy(*NewJob(), /*withDistributor=*/true);
        EXPECT_TRUE(Job::AutoTransformsAreDisabled());
        EXPECT_FALSE(Elsewhere(Job::AutoTransformsAreDisabled));
    }
    EXPECT_FALSE(Job::AutoTransformsAreDisabled());
}

TEST(Job, LosesNoConcurrentWrite)
{
    constexpr int k_Last = 500;
    const auto job = NewJob();
    {
        vector<std::jthread> writers;
        for (const auto set : {&Job::SetCPUs, &Job::SetRAM, &Job::SetUsageLimit}) {
            writers.emplace_back([&, set] {
                for (int i = 1; i <= k_Last; ++i)
                    (*job.*set)(i);
            });
        }
        for (int i = 1; i <= k_Last; ++i) {
            job->SetFailureLimit(i);
            ASSERT_EQ(SDuplicateJob(*job, /*copyDistributor=*/true)->FailureLimit(), i);
        }
    }
    EXPECT_THAT((vector<int>{job->CPUs(), job->RAM(), job->UsageLimit()}), testing::Each(k_Last));
}

TEST(Job, CopyKeepsItsProductInstalled)
{
    auto job = NewJob();
    const UID type = job->Type();
    const uint64 liveJobs = Job::LiveInstances();
    auto copy = std::make_unique<TestJob>(static_cast<TestJob&>(*job));
    EXPECT_EQ(Job::LiveInstances(), liveJobs + 1);

    ProductManager::RemoveProduct(type);
    job.reset();
    EXPECT_EQ(copy->Priority(), 50);
    copy.reset();
    EXPECT_FALSE(JobFactory::GetProduct(type));
}

TEST(Job, UpdatesAUnitWithWhatItsParentHolds)
{
    const auto job = NewJob({}, {{"Name", "Job"}, {"Creator", "before"}, {"CPUs", "2"}});
    const auto unit = NewUnit(*job);
    const UID unitID = unit->ID();

    job->SetPriority(9);
    job->SetCPUs(8);
    job->SetStatus(JobStatus::Paused);
    job->Clear(p_Creator);
    job->Set("Undescribed", "1");
    unit->UpdateFromParent(*job);

    EXPECT_EQ(unit->Priority(), 9);
    EXPECT_EQ(unit->Creator(), "before");
    EXPECT_EQ(unit->CPUs(), 2);
    EXPECT_EQ(unit->Status(), JobStatus::Assigned);
    EXPECT_EQ(unit->Name(), "Unit");
    EXPECT_FALSE(unit->Has("Undescribed"));
    EXPECT_EQ(unit->ID(), unitID);
    EXPECT_EQ(unit->Parent(), job->ID());
}

TEST(Job, TurnsAUnitIntoAJob)
{
    const auto job = NewMarkedJob();
    job->SetParameter("Mark", "of the job");
    const auto unit = NewUnit(*job);
    EXPECT_EQ(unit->GetParameterString("Mark"), "");
    unit->SetParameter("Mark", "of the unit");

    const auto converted = NewJob(job->Type());
    EXPECT_TRUE(converted->ConvertWorkToParent(*unit));
    EXPECT_EQ(converted->GetValues().ToMap(), unit->GetValues().ToMap());
    EXPECT_EQ(converted->GetParameterString("Mark"), "of the unit");
    EXPECT_THAT(converted->ID(), testing::Not(testing::AnyOf(UID::Null, unit->ID())));
    EXPECT_EQ(converted->Parent(), UID::Null);
}

TEST(Job, ReportsAChangeAsItsHandlersLeaveIt)
{
    const FakeProgram master(FakeProgram::k_Master);
    const auto unit = NewUnit(*NewJob());
    vector<String> reports;
    Receiver receiver;
    WorkParameterChangedEvt::AddHandler(&receiver, [](WorkParameterChangedEvt& event) {
        event.allow = event.value != "veto";
        event.value += "!";
    });
    MessageReceivedEvt::AddHandler(&receiver, [&](MessageReceivedEvt& event) {
        const auto& message = dynamic_cast<WorkParameterChangedMsg&>(*event.message);
        EXPECT_EQ(message.m_JobID, unit->ID());
        reports.push_back(message.m_Name + "=" + message.m_Value);
    });

    EXPECT_TRUE(unit->DoWorkParameterChange(p_Note, "done"));
    EXPECT_FALSE(unit->DoWorkParameterChange(p_Note, "veto"));
    EXPECT_THAT(reports, ElementsAre("Note=done!"));
    EXPECT_EQ(unit->Note(), "");
}

TEST(JobBinaryForm, ReadsBackAnyValue)
{
    std::string everyByte;
    for (int byte = 0; byte < 256; ++byte)
        everyByte += static_cast<char>(byte);

    for (const String& value : {String(everyByte), String(" a\r\nb "), String("\\\",\"x\":\"}\\"),
                                String("{}"), String('x', 70'000)}) {
        const auto unit = NewUnit(*NewMarkedJob({{"Note", value}, {"zz", value}}));
        unit->SetParameter("Mark", "own field");

        const auto read = NewJob(unit->Type(), {{"Stale", "1"}});
        EXPECT_EQ(UnpackJob(PackedJob(*unit), *read), 42);
        EXPECT_EQ(read->GetValues().ToMap(), unit->GetValues().ToMap());
        EXPECT_EQ(read->ID(), unit->ID());
        EXPECT_EQ(read->Parent(), unit->Parent());
        EXPECT_EQ(read->GetParameterString("Mark"), "own field");
    }
}

TEST(JobBinaryForm, LeavesOutTheImagesOfAUnitThatHasTooMany)
{
    Log::s_GlobalLog->SetFile(Folder() + "/job.log", LogLevel::Warning);
    const String tooLong('x', 1'100'000);
    const auto job = NewMarkedJob({{p_Note, "kept"}, {p_ImageFileList, tooLong}});
    EXPECT_THROW(PackedJob(*job), Exception) << "a job must not lose a value";

    const auto unit = NewUnit(*job);
    const auto read = NewJob(unit->Type());
    EXPECT_EQ(UnpackJob(PackedJob(*unit), *read), 42);
    PackedJob(*unit);
    const std::string log = Logged(), warning = "Work 'Unit' {" + unit->ID().ToString();
    EXPECT_NE(log.find(warning), log.npos);
    EXPECT_EQ(log.find(warning), log.rfind(warning)) << "one warning is enough";

    OptionMap rest = unit->GetValues().ToMap();
    rest.erase(p_ImageFileList);
    rest[p_ImagesLeftOut] = "yes";
    EXPECT_EQ(read->GetValues().ToMap(), rest);

    unit->SetNote(tooLong);
    EXPECT_THROW(PackedJob(*unit), Exception);
}

TEST(JobBinaryForm, SkipsFieldsOfANewerWriterAndDropsTheNullDependency)
{
    const auto job = NewMarkedJob({{"WaitForJobID", UID::Null.ToString()}});
    const auto read = NewJob();
    EXPECT_EQ(UnpackJob(PackedJob(*job), *read), 42);
    EXPECT_EQ(read->Get(p_WaitForJobID), "");
}

TEST(JobBinaryForm, FailedReadChangesNothing)
{
    const auto job = NewMarkedJob({{"Name", "written"}});
    const auto target = NewJob(job->Type(), {{"Name", "kept"}});
    const String before = target->ToString();

    std::string oldRevision = PackedJob(*job);
    oldRevision[0] = 1;
    EXPECT_THAT([&] { UnpackJob(oldRevision, *target); },
                testing::Throws<Exception>(testing::Property(&Exception::Error, 0x21000001)));

    std::string withoutMark = PackedJob(*job);
    withoutMark.resize(withoutMark.size() - 6);
    EXPECT_THROW(UnpackJob(withoutMark, *target), Exception);

    EXPECT_EQ(target->ToString(), before);
    EXPECT_FALSE(Job::AutoTransformsAreDisabled());
}

TEST(JobBinaryForm, SurvivesDamage)
{
    const auto job = NewMarkedJob({{"WaitForJobID", UID::Full.ToString()}, {"Note", "a\"b"}});
    Mutate(PackedJob(*job), [&](const std::string& bytes) {
        UnpackJob(bytes, *job);
        job->MustWaitForJob();
    });
}

TEST(StandardParameters, AreAddedOnceOnEveryThread)
{
    const auto build = [] {
        Product product("Class", UID::Full);
        product.NewParam(Parameter::Text).SetName("Own");
        Job::FillEventCommandInfo(product);
        Job::FillEventCommandInfo(product);
        return product;
    };
    auto other = std::async(std::launch::async, build);

    for (const Product& product : {build(), other.get()}) {
        vector<String> names;
        for (const Parameter& parameter : product.GetParams())
            names.push_back(parameter.GetName());
        EXPECT_EQ(set<String>(names.begin(), names.end()).size(), names.size());
        EXPECT_EQ(names.front(), "Basic Info");
        EXPECT_THAT(names, IsSupersetOf({p_Name, "Own", p_DeleteJobEvt}));
        EXPECT_EQ(product.FindParam(p_StaggerMode)->GetFlags(), 0x10e06);
        EXPECT_EQ(product.FindParam(p_DeleteJobEvt)->GetFlags(), 0x20402);
    }
}

const UID k_JobA("aaaaaaaa-0000-0000-0000-000000000000");
const UID k_JobB("bbbbbbbb-0000-0000-0000-000000000000");
const UID k_JobC("cccccccc-0000-0000-0000-000000000000");

TEST(JobDependencies, PairEachIDWithItsKind)
{
    const struct {
        String ids, kinds, expected;
    } cases[] = {
        {"A;B;C", "", "A1 B1 C1 "}, {"A;B;C", "0", "A0 B0 C0 "},    {"C;B;A", "0;1", "A1 B1 C0 "},
        {"A;A", "1;0", "A0 "},      {"A;xyz;B", "1;1;0", "A1 B0 "}, {"", "0", ""},
    };
    const auto job = NewJob();
    for (auto [ids, kinds, expected] : cases) {
        SCOPED_TRACE(ids + " with " + kinds);
        ids.Replace("A", k_JobA.ToString()).Replace("B", k_JobB.ToString());
        job->Set(p_WaitForJobID, ids.Replace("C", k_JobC.ToString()));
        job->Set(p_WaitForWholeJob, kinds);

        String found;
        for (const auto& [id, kind] : job->GetDependencies())
            found += id.ToString().Left(1).MakeUpper().AppendSigned(kind) + ' ';
        EXPECT_EQ(found, expected);
    }
}

TEST(JobDependencies, NameTheUnfinishedJobs)
{
    FakeProgram program;
    const String ids = k_JobA.ToString() + ';' + k_JobB.ToString() + ';' + k_JobC.ToString();
    const auto job = NewMarkedJob({{"WaitForJobID", ids}, {"WaitForWholeJob", "1;0;1"}});
    program.Add(NewJob(job->Type(), {{"ID", k_JobA.ToString()}, {"Name", "a,1"}}));
    program.Add(NewJob(job->Type(), {{"ID", k_JobB.ToString()}, {"Name", "b"}}));

    EXPECT_EQ(job->MustWaitForJob(), " waiting for: a\\,1");
    job->SetParameter("Mark", "wait");
    EXPECT_EQ(job->MustWaitForJob(), " waiting for: a\\,1, waiting for frames from: b");

    program.jobs[k_JobA]->SetFinished();
    program.jobs[k_JobB]->SetStatus(JobStatus::PermanentlyCanceled);
    EXPECT_EQ(job->MustWaitForJob(), "");
}

TEST(JobDependencies, AreListsWhateverTheProductSaid)
{
    const auto product = NewProduct();
    product->GetMutableParam(p_WaitForJobID).SetType(Parameter::ID);
    JobFactory::InstallProduct(product);
    EXPECT_EQ(JobFactory::GetTypeParameterInfo(product->GetType(), p_WaitForJobID)->GetType(),
              Parameter::TextList);
}

TEST(JobHandlers, ShowValuesInTheNote)
{
    const auto job = NewJob({{.name = "Count", .niceName = "Frames", .setHandler = set_Note},
                             {.name = "Left", .setHandler = set_NoteAsTime}});
    job->SetParameter("Count", "12");
    job->SetParameter("Left", "3723000");
    EXPECT_EQ(job->Get("Count"), "12");
    EXPECT_EQ(job->Get("Left"), "3723000");
    EXPECT_EQ(job->Note(), "Frames: 12");

    const auto unit = NewUnit(*job);
    unit->SetParameter("Left", "3723000");
    EXPECT_EQ(unit->Note(), "Left: " + Time(3723000).FormatSpan("%H:%m:%s"));
}

TEST(JobHandlers, AppendWholeItemsToLists)
{
    const auto job = NewJob({
        {.name = "Images", .type = Parameter::FileList, .setHandler = set_AddStringToList},
        {.name = "Warnings", .type = Parameter::TextList, .settings = {{Setting::Separator, "|"}}},
        {.name = "Warning",
         .settings = {{set_AddStringToList_ListName, "Warnings"},
                      {set_AddStringToList_AllowDuplicates, "yes"}},
         .setHandler = set_AddStringToList},
        {.name = "Stray",
         .settings = {{set_AddStringToList_ListName, "Missing"}},
         .setHandler = set_AddStringToList},
    });

    for (const char* image : {"b_a.exr", "a.exr", "c d.exr", "a.exr", "\"c d.exr\"", "c d.exr"})
        job->SetParameter("Images", image);
    EXPECT_EQ(job->Get("Images"), "b_a.exr;a.exr;\"c d.exr\"");

    job->SetParameter("Warning", "x");
    job->SetParameter("Warning", "x");
    EXPECT_EQ(job->Get("Warnings"), "x|x");
    EXPECT_EQ(job->Note(), "x");

    job->SetParameter("Stray", "y");
    EXPECT_EQ(job->Get("Missing"), "y");
}

TEST(JobHandlers, DescribeTheWorkEngine)
{
    struct OneEngine : FakeProgram {
        Engine GetEngineByID(const UID&) const override { return engine; }
        Engine engine;
    } program;
    const auto unit = NewJob();
    const auto described = [&] {
        return unit->GetParameterString(p_WorkEngineName) + '@'
            + unit->GetParameterString(p_WorkEngineAddress);
    };

    EXPECT_EQ(described(), "@");
    unit->SetWorkEngine(k_JobA);
    EXPECT_EQ(described(), k_JobA.ToString() + '@' + k_JobA.ToString());
    program.engine.SetName("node1");
    program.engine.SetHostname("node1.example");
    EXPECT_EQ(described(), "node1@node1.example");
    program.engine.Set(p_LastIP, "10.1.2.3:5000");
    EXPECT_EQ(described(), "node1@10.1.2.3");
    program.engine.Set(p_LastIP, "not..a..name:5000");
    EXPECT_EQ(described(), "node1@node1.example");
}

TEST(JobEnvironment, LastsAsLongAsTheProcessObject)
{
    FakeProgram program;
    const auto job =
        NewJob({{.name = p_EnvironmentOverrides}},
               {{"Name", "Shot"},
                {p_EnvironmentOverrides,
                 "JOB_A=$(Priority);alone;=nameless;JOB_B=1=2;PLONIX_WORK_ID=mine; "
                 R"(JOB_C = "x;=\"y\"" ;JOB_D=c\;d;JOB_E=\\host\share;JOB_F="a;b" "c";)"
                 R"(JOB_G=24" x;JOB_H=2" x;JOB_I=-x "a;b";JOB_J=say "hi;JOB_K=k)"}});
    program.Add(job);
    const auto unit = NewUnit(*job, "Frame 1");
    const OptionMap expected = {{"PLONIX_WORK_NAME", "Frame 1"},
                                {"PLONIX_WORK_ID", "mine"},
                                {"PLONIX_JOB_NAME", "Shot"},
                                {"PLONIX_JOB_ID", job->ID().ToString()},
                                {"JOB_A", "50"},
                                {"JOB_B", "1=2"},
                                {"JOB_C", R"(x;="y")"},
                                {"JOB_D", "c;d"},
                                {"JOB_E", R"(\\host\share)"},
                                {"JOB_F", R"("a;b" "c")"},
                                {"JOB_G", R"(24" x)"},
                                {"JOB_H", R"(2" x)"},
                                {"JOB_I", R"(-x "a;b")"},
                                {"JOB_J", R"(say "hi)"},
                                {"JOB_K", "k"}};

    auto process = unit->CreateProcessObject();
    for (const auto& [name, value] : expected)
        EXPECT_EQ(Platform::GetEnv(name), value) << name;
    EXPECT_EQ(Platform::GetLiveEnv().count(""), 0u);

    process.reset();
    Platform::TempEnvMap prepared;
    unit->SetEnvironmentMap(&prepared);
    process = unit->CreateProcessObject();
    for (const auto& [name, value] : expected)
        EXPECT_EQ(Platform::GetEnv(name), "") << name;
}

}
