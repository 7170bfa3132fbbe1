#include "watchedjob.h"

#include <plonix/jobnames.h>
#include <plonix/processnames.h>
#include <plonix/query.h>
#include <plonix/rendernames.h>

#include "plonixlib/distributedjobs.h"

namespace plonix {
namespace {

std::shared_ptr<Job> NewSequence(const String& range)
{
    return test::NewJobWith<SequenceDistributor>({{p_Range, range}});
}

/// Returns a job that can have a scene and image formats.
std::shared_ptr<Job> NewRender(const OptionMap& values)
{
    static const UID type = [] {
        const auto product = test::NewProduct<test::JobWith<SequenceDistributor>>();
        SequenceDistributor::FillProduct(*product);
        for (const char* name : {p_ImageFormat, p_Scene, p_StartDirectory})
            AddRow(*product, {.name = name, .flags = Parameter::JobParameter});
        JobFactory::InstallProduct(product);
        return product->GetType();
    }();
    return test::NewJob(type, values);
}

String NumbersIn(const UnfinishedFiles& files)
{
    String numbers;
    for (int number = 1; number <= 9; ++number)
        numbers += files.Has(number) ? '1' : '0';
    return numbers;
}

std::shared_ptr<JobMsg> ReportOf(const Job& job, bool withStatus)
{
    const auto message = JobMsg::Create(SDuplicateJob(job, withStatus));
    message->m_WithStatus = withStatus;
    return message;
}

TEST(WatchedJob, KeepsTheProgressUntilAReportHasIt)
{
    const auto job = NewSequence("1-9");
    job->SetParameter(p_WorkFinished, "1-5");
    WatchedJob watched(job->ID());
    EXPECT_FALSE(watched);
    EXPECT_TRUE(watched.Update(*ReportOf(*job, /*withStatus=*/true)).frames);
    EXPECT_FALSE(watched.Unfinished(Purpose::Delete).Has(5));
    EXPECT_TRUE(watched.Unfinished(Purpose::Delete).Has(6));

    job->SetParameter(p_WorkFinished, "6");
    const WatchedJob::Change change = watched.Update(*ReportOf(*job, /*withStatus=*/false));
    EXPECT_FALSE(change.frames || change.formats);
    EXPECT_FALSE(watched.Unfinished(Purpose::Delete).Has(5));
    EXPECT_TRUE(watched.Unfinished(Purpose::Delete).Has(6));
    watched.Update(*ReportOf(*job, /*withStatus=*/true));
    EXPECT_FALSE(watched.Unfinished(Purpose::Delete).Has(6));
}

TEST(WatchedJob, TellsWhenOtherFilesAreExpected)
{
    const auto job = NewSequence("1-9");
    WatchedJob watched(job->ID());
    watched.Update(*ReportOf(*job, /*withStatus=*/true));

    const auto change = [&](const char* name, const char* value) {
        return watched.Update(*JobParameterMsg::Create(job->ID(), name, value)).frames;
    };
    EXPECT_TRUE(change(p_Range, "1-10"));
    EXPECT_FALSE(change(p_Range, "1-10"));
    EXPECT_TRUE(change("customrange", "3"));
    EXPECT_TRUE(change(p_RenumberStart, "3"));
    EXPECT_FALSE(change(p_Priority, "3"));
    EXPECT_FALSE(change("Unknown", "3"));
    EXPECT_FALSE(watched.Update(*JobParameterMsg::Create(UID(true), p_Range, "7")).frames);
    EXPECT_FALSE(watched.Update(*ReportOf(*NewSequence("7"), true)).frames);
    EXPECT_EQ(watched.Get()->ID(), job->ID());
}

TEST(WatchedJob, KnowsWhichFramesWillBeRenderedAgain)
{
    const auto job = NewSequence("1-9");
    job->SetStatus(JobStatus::Complete);
    WatchedJob watched(job->ID());
    watched.Update(*ReportOf(*job, /*withStatus=*/true));
    EXPECT_FALSE(watched.Unfinished(Purpose::Delete).Has(4));

    const auto repeated = watched.Repeat(FrameSet({4, 5}));
    ASSERT_TRUE(repeated);
    EXPECT_TRUE(watched.Unfinished(Purpose::Render).Has(4));
    EXPECT_FALSE(watched.Unfinished(Purpose::Render).Has(6));
    EXPECT_FALSE(watched.Unfinished(Purpose::Delete).Has(4)) << "nobody is writing it yet";

    const auto progressed = SDuplicateJob(*repeated, /*copyDistributor=*/false);
    progressed->SetParameter(p_WorkFinished, "4");
    watched.Update(*ReportOf(*progressed, /*withStatus=*/true));
    EXPECT_FALSE(watched.Unfinished(Purpose::Render).Has(4));
    EXPECT_TRUE(watched.Unfinished(Purpose::Render).Has(5));
    EXPECT_TRUE(watched.Unfinished(Purpose::Delete).Has(5)) << "its image can be of another size";
    EXPECT_EQ(watched.Get()->ID(), job->ID());

    progressed->SetStatus(JobStatus::Paused);
    watched.Update(*ReportOf(*progressed, /*withStatus=*/true));
    EXPECT_FALSE(watched.Unfinished(Purpose::Render).Has(5)) << "nobody will render it";

    progressed->SetStatus(JobStatus::Complete);
    watched.Update(*ReportOf(*progressed, /*withStatus=*/true));
    EXPECT_FALSE(watched.Unfinished(Purpose::Render).Has(5));

    EXPECT_TRUE(watched.Delete(job->ID()));
    EXPECT_TRUE(watched.IsDeleted());
}

TEST(WatchedJob, SendsOnlyLostJobsAgain)
{
    const auto job = NewSequence("1-9");
    job->SetStatus(JobStatus::Complete);
    WatchedJob watched(job->ID());
    watched.Update(*ReportOf(*job, /*withStatus=*/true));
    const auto reported = watched.Repeat(FrameSet({4, 4}));
    watched.Update(*ReportOf(*reported, /*withStatus=*/true));
    const auto lost = watched.Repeat(FrameSet({5, 5}));

    watched.Disconnect();
    EXPECT_FALSE(watched);
    const WatchedJob::Change change = watched.Update(*ReportOf(*job, /*withStatus=*/true));
    EXPECT_FALSE(change.frames || change.formats) << "the list would lose its selection";
    // The master had the first job, so somebody has deleted it.
    EXPECT_FALSE(watched.Delete(reported->ID()));
    EXPECT_FALSE(watched.Unfinished(Purpose::Render).Has(4));
    // The other one is sent again.
    EXPECT_FALSE(watched.Delete(lost->ID()));
    EXPECT_TRUE(watched.Unfinished(Purpose::Render).Has(5));
    EXPECT_FALSE(watched.Delete(lost->ID()));
    EXPECT_FALSE(watched.Unfinished(Purpose::Render).Has(5));
}

TEST(WatchedJob, AsksForTheUnitsOfJobsThatWriteTheSameFiles)
{
    const auto job = NewRender(
        {{p_Range, "1-9"}, {p_Scene, "/a.ma"}, {p_ImageFormat, "/a/%04d.exr;/b/%04d.exr"}});
    const OptionMap relative = {
        {p_StartDirectory, "/b/scenes"}, {p_Scene, "../../a.ma"}, {p_ImageFormat, "../%04d.exr"}};

    const struct {
        const char* what;
        OptionMap values;
        bool isFound, sharesFiles;
        bool mayShareFiles = false; // counts only before a deletion
    } cases[] = {
        {"the same format", {{p_ImageFormat, "/c/%04d.exr;/b/%04d.exr"}}, true, true},
        {"the same format, learned from frame 1000", {{p_ImageFormat, "/b/%d.exr"}}, true, true},
        {"the same format, relative to a directory", relative, true, true},
        {"another layer", {{p_Scene, "/a.ma"}, {p_ImageFormat, "/c/%04d.exr"}}, true, false},
        {"a copy without an image yet", {{p_Scene, "/a.ma"}}, false, false, true},
        {"the same with a quoted scene", {{p_Scene, "\"/a.ma\""}}, false, false, true},
        {"the same with a relative scene",
         {{p_StartDirectory, "/"}, {p_Scene, "a.ma"}},
         false,
         false,
         true},
        {"another scene without an image yet", {{p_Scene, "/b.ma"}}, false, false},
        {"a finished job", {{p_ImageFormat, "/b/%04d.exr"}, {p_Status, "7"}}, false, true},
    };
    for (const auto& c : cases) {
        const auto other = NewRender(c.values);
        for (const Purpose purpose : {Purpose::Render, Purpose::Delete}) {
            const bool counts = purpose == Purpose::Delete && c.mayShareFiles;
            EXPECT_EQ(other->Found(QueryForSharedFiles(*job, purpose)), c.isFound || counts)
                << c.what;

            WatchedJob watched(job->ID());
            watched.Update(*ReportOf(*job, /*withStatus=*/true));
            watched.RequestProgress(purpose, "/b/%04d.exr");
            watched.EndAnswer(); // to the query
            watched.EndAnswer(); // about the job
            watched.Update(*ReportOf(*other, /*withStatus=*/true));
            const bool awaitsUnits = !watched.EndAnswer();
            EXPECT_EQ(awaitsUnits, c.sharesFiles || counts) << c.what;
        }
    }
}

TEST(WatchedJob, LeavesOutOnlyWhatOtherJobsAreRendering)
{
    const auto job = NewSequence("1-9");
    job->SetStatus(JobStatus::Complete);
    WatchedJob watched(job->ID());
    watched.Update(*ReportOf(*job, /*withStatus=*/true));

    const auto other = test::NewJobWith<SequenceDistributor>(
        {{p_Range, "1-9"}, {p_PacketSize, "2"}, {p_RenumberStart, "4"}});
    watched.Update(*StartedWorkMsg::Create(test::TakeUnit(*other)));
    EXPECT_EQ(NumbersIn(watched.Unfinished(Purpose::Delete)), "000110000");

    watched.RequestProgress(Purpose::Render, {});
    EXPECT_FALSE(watched.Unfinished(Purpose::Delete).Has(4));
}

TEST(WatchedJob, LeavesOutWhatAJobThatReplacesTheFilesHasYetToWrite)
{
    constexpr const char* k_Format = "/a/%04d.exr";
    constexpr const char* k_OtherLayer = "/b/%04d.exr";
    const struct {
        const char* what;
        const char *scene, *format, *finished;
        int status;
        const char *toDelete, *toRender;
    } cases[] = {
        {"running", "/a.ma", k_Format, "1-3", JobStatus::Pending, "000111111", "000111111"},
        {"paused", "/a.ma", k_Format, "1-3", JobStatus::Paused, "000111111", "000000000"},
        {"another layer", "/a.ma", k_OtherLayer, "1-3", JobStatus::Pending, "000000000",
         "000000000"},
        {"not begun", "/a.ma", k_Format, "", JobStatus::Pending, "000000000", "000000000"},
        {"names no images", "/a.max", "", "1-3", JobStatus::Pending, "000111111", "000000000"},
        {"has no scene either", "", "", "1-3", JobStatus::Pending, "000000000", "000000000"},
    };
    for (const auto& c : cases) {
        const auto job = NewRender({{p_Range, "1-9"},
                                    {p_Scene, c.scene},
                                    {p_ImageFormat, String(k_Format) + ";" + k_OtherLayer}});
        job->SetStatus(JobStatus::Complete);
        const auto other =
            NewRender({{p_Range, "1-9"}, {p_Scene, c.scene}, {p_ImageFormat, c.format}});
        other->SetParameter(p_WorkFinished, c.finished);
        other->SetStatus(c.status);

        WatchedJob watched(job->ID());
        watched.Update(*ReportOf(*job, /*withStatus=*/true));
        for (const auto& [purpose, expected] :
             {std::pair(Purpose::Delete, c.toDelete), std::pair(Purpose::Render, c.toRender)}) {
            watched.RequestProgress(purpose, k_Format);
            watched.Update(*ReportOf(*other, /*withStatus=*/true));
            EXPECT_EQ(NumbersIn(watched.Unfinished(purpose)), expected) << c.what;
        }
    }
}

}
}
