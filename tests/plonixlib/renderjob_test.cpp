#include <deque>
#include <fstream>
#include <future>
#include <thread>

#include <gmock/gmock.h>
#include <plonix/framepattern.h>
#include <plonix/jobmessages.h>
#include <plonix/modules.h>
#include <plonix/newjob.h>
#include <plonix/productevents.h>
#include <plonix/repeatmergejob.h>
#include <plonix/stringhelpers.h>
#include <zelk/format.h>

#include "distributedjobs.h"
#include "process/imageformats.h"
#include "support/application.h"
#include "support/eventually.h"
#include "support/files.h"
#include "support/fullserver.h"
#include "support/opencounter.h"
#include "support/print.h"
#include "support/rememberedfile.h"
#include "testprocess.h"

namespace test {
namespace {

using testing::ElementsAre;

TEST(FramePattern, FillsOnlyIntegerConversions)
{
    const std::pair<const char*, const char*> cases[] = {
        {"a.%04d.exr", "a.0007.exr"}, {"%d/%3i", "7/  7"},      {"100%%.%d", "100%.7"},
        {"%s%n%x%ld%", "%s%n%x%ld%"}, {"%999999d", "%999999d"}, {"%%d", "%d"},
    };
    for (const auto& [pattern, expected] : cases)
        EXPECT_EQ(FramePattern(pattern).Fill(7), expected);
}

TEST(FramePattern, IsDerivedFromTheLastDigitsOfAName)
{
    const std::pair<const char*, const char*> cases[] = {
        {"/out/shot.0001.exr", "/out/shot.%04d.exr"},
        {"shot.1001.exr", "shot.%d.exr"},
        {"shot-0010.exr", "shot%05d.exr"},
        {"0001.exr", "%04d.exr"},
        {"/50%s/a.7.exr", "/50%%s/a.%d.exr"},
        {"beauty.exr", ""},
    };
    for (const auto& [name, expected] : cases)
        EXPECT_EQ(RenderJob::GetSpecifierFromFilename(name), expected);

    int frame = 0;
    EXPECT_TRUE(RenderJob::GetFrameFromFilename("shot-0010.exr", frame));
    EXPECT_FALSE(RenderJob::GetFrameFromFilename("shot.exr", frame));
    EXPECT_EQ(frame, -10);
}

String FakeRendererCommand(const Job& job)
{
    return Path(Program("fakerenderer")).Enquote() + " --script \""
        + job.FormatStringWithParameters(job.Get("Script")) + '"';
}

/// Every output line that starts with "Wrote " names an image.
struct ScriptedRender : RenderJob {
    String CreateCommandLine(Path&) override { return FakeRendererCommand(*this); }
    void ProcessLine(const String& line) override
    {
        if (line.StartsWith("Wrote "))
            ProcessNewFilename(line.Mid(6));
        RenderJob::ProcessLine(line);
    }
};

/// Returns a script that writes and reports the images.
String WriteImages(const std::vector<const char*>& images)
{
    std::string script;
    for (const std::string image : images)
        script += "write " + image + "; out Wrote " + image + ";";
    return script;
}

class Render : public testing::Test {
protected:
    std::shared_ptr<Job> NewRender(OptionMap values) const
    {
        values.insert(
            {{p_StartDirectory, m_Directory}, {p_OutputPath, m_Directory}, {p_Range, "1-3"}});
        return NewJob(m_Type, values);
    }

    static UID Install()
    {
        const auto product = NewProduct<ScriptedRender>();
        RenderJob::FillProduct(*product, RenderJob::SequenceRows::Include);
        for (const char* name : {p_RenumberStart, p_SequenceBy, p_NthFrame})
            AddRow(*product, {.name = name, .flags = Parameter::JobParameter});
        JobFactory::InstallProduct(product);
        return product->GetType();
    }

    void WriteImage(const std::string& name) const
    {
        std::ofstream(m_Directory + "/" + name) << std::string(101, 'x');
    }

    const std::string m_Directory = NewDirectory();
    const UID m_Type = Install();
};

TEST_F(Render, AUnitCompletesOnlyIfItsImagesExist)
{
    const String formats = m_Directory + "/a.%04d.exr;" + m_Directory + "/a.%d.exr";
    const String layers = "a.%04d.exr;fx.%04d.exr";
    const struct {
        const char* script;
        OptionMap values;
        int status;
    } cases[] = {
        {"write b.1.exr 101; out Wrote b.1.exr", {}, JobStatus::Complete},
        {"write short.exr 100; out Wrote short.exr", {}, JobStatus::Unsuccessful},
        {"out Wrote my missing.exr", {}, JobStatus::Unsuccessful},
        {"out Wrote missing.exr", {{p_CheckImages, "no"}}, JobStatus::Complete},
        {"frames 1 2 write a.{frame4}.exr", {{p_ImageFormat, formats}}, JobStatus::Unsuccessful},
        {"write a.0003.exr", {{p_ImageFormat, formats}}, JobStatus::Complete},
        {"write a.0003.exr",
         {{p_ImageFormat, "a.%04d.exr"}, {p_DetectedFormats, ""}},
         JobStatus::Complete},
        {"write a.0003.exr",
         {{p_ImageFormat, "a.%04d.exr"}, {p_DetectedFormats, "a.%04d.exr"}},
         JobStatus::Complete},
        // It has skipped existing images, and only other frames have the second layer.
        {"", {{p_ImageFormat, layers}, {p_DetectedFormats, layers}}, JobStatus::Complete},
        {"", {{p_ImageFormat, formats}, {p_RenumberStart, "2"}}, JobStatus::Unsuccessful},
        {"write a.0004.exr",
         {{p_ImageFormat, formats}, {p_RenumberStart, "2"}},
         JobStatus::Complete},
    };
    for (const auto& c : cases) {
        const auto unit = NewUnit(*NewRender(c.values));
        const WorkReports reports(*unit);
        unit->Set("Script", c.script);
        EXPECT_EQ(unit->Execute(), c.status) << c.script << ": " << reports.Last(p_LastError);
    }
}

TEST_F(Render, AUnitFailsIfItsOwnImagesShowThatAFrameIsMissing)
{
    const struct {
        const char* range;
        std::vector<const char*> images;
        int status;
        const char* detects = "on";
    } cases[] = {
        {"1-4", {"v2.1.exr", "v2.3.exr", "v2.4.exr"}, JobStatus::Unsuccessful},
        {"1-4", {"v2.1.exr", "v2.3.exr", "v2.4.exr"}, JobStatus::Complete, "no"},
        {"1-4", {"v2.1.exr", "v2.2.exr", "v2.3.exr", "v2.4.exr"}, JobStatus::Complete},
        {"1-5", {"v2.1.exr", "v2.3.exr", "v2.5.exr"}, JobStatus::Complete},
        {"1-4", {"v2.1.exr", "v2.2.exr", "v2.3.exr"}, JobStatus::Complete},
        {"998-1001", {"a.0998.exr", "a.0999.exr", "a.1001.exr"}, JobStatus::Unsuccessful},
        {"-1-1", {"a--001.exr", "a-0000.exr", "a-0001.exr"}, JobStatus::Complete},
        {"1-4", {"1.1.exr", "3.1.exr", "4.1.exr", "1.3.exr"}, JobStatus::Complete},
        {"1-4", {"a.0001.exr", "a.0002.exr"}, JobStatus::Unsuccessful},
        {"1-4", {"cam1.0001.exr", "cam2.0001.exr", "cam1.0002.exr"}, JobStatus::Unsuccessful},
        {"1-4", {"a.0003.exr", "a.0004.exr", "a.0005.exr", "a.0006.exr"}, JobStatus::Complete},
        {"1-3", {"hall.0001.exr", "hall.0002.exr", "bath.0003.exr"}, JobStatus::Complete},
        {"1-3", {"sh0001_0001.exr", "sh0002_0001.exr", "sh0003_0001.exr"}, JobStatus::Complete},
        {"1-3", {"cam1.1.exr", "cam1.2.exr", "cam1.3.exr"}, JobStatus::Complete},
        // Only some frames may have the second layer.
        {"1-3", {"L.0001.exr", "L.0002.exr", "L.0003.exr", "R.0001.exr"}, JobStatus::Complete},
        // An image without a number can be that of a frame.
        {"1-3", {"floor_0001.png", "floor_0002.png", "roof.png"}, JobStatus::Complete},
        {"1-4", {"floor_0001.png", "floor_0002.png", "thumb.png"}, JobStatus::Unsuccessful},
    };
    for (const auto& [range, images, status, detects] : cases) {
        const String script = WriteImages(images);
        const auto unit = NewUnit(*NewRender({{p_StartDirectory, NewDirectory()},
                                              {p_Range, range},
                                              {p_DetectFormat, detects},
                                              {"Script", script}}));
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), status) << script << reports.Last(p_LastError);
    }
}

TEST_F(Render, ReportsTheImagesThatItsRendererSkips)
{
    for (const char* image : {"a.0001.exr", "a.0002.exr", "fx.0002.exr"})
        WriteImage(image);
    const String layers = "a.%04d.exr;fx.%04d.exr";
    const auto unit = NewUnit(
        *NewRender({{p_Range, "1-2"}, {p_ImageFormat, layers}, {p_DetectedFormats, layers}}));
    const WorkReports reports(*unit);
    EXPECT_EQ(unit->Execute(), JobStatus::Complete);
    EXPECT_THAT(reports.Of(p_ImageFile),
                ElementsAre(m_Directory + "/a.0001.exr", m_Directory + "/a.0002.exr",
                            m_Directory + "/fx.0002.exr"));
}

TEST_F(Render, DeletesEveryBadImageWhenAsked)
{
    const auto unit = NewUnit(
        *NewRender({{p_DeleteBadImages, "yes"},
                    {"Script", "frames 1 2 write {frame} 9; frames 1 2 out Wrote {frame}"}}));
    const WorkReports reports(*unit);
    EXPECT_EQ(unit->Execute(), JobStatus::Unsuccessful);
    EXPECT_THAT(reports.Of(p_ImageFile), ElementsAre(m_Directory + "/1", m_Directory + "/2"));
    EXPECT_EQ(reports.Last(p_LastError),
              "Deleted '" + m_Directory + "/2' size 9 below minimum required size: 100 bytes");
    EXPECT_FALSE(File::Exists(m_Directory + "/1"));
}

/// Ends a unit of these frames that has reported the images. Returns false if they are rendered again.
bool Review(Job& job, const char* frames, const std::vector<const char*>& images)
{
    const auto unit = NewUnit(job);
    unit->Set(p_SubRange, frames);
    unit->SetStatus(JobStatus::Complete);
    for (const char* image : images)
        unit->SetParameter(p_ImageFile, image);
    return static_cast<RenderJob&>(job).ReviewCompletedUnit(*unit).empty();
}

TEST_F(Render, LearnsAPatternOnlyFromDigitsThatAreTheFrame)
{
    using Unit = std::pair<const char*, std::vector<const char*>>; // the frames and their images
    const std::pair<std::vector<Unit>, const char*> cases[] = {
        {{{"10", {"/o/shot-0010.exr"}}}, "/o/shot-%04d.exr"},
        {{{"1001", {"/o/shot_v1001/a.1001.exr"}}}, "/o/shot_v1001/a.%d.exr"},
        {{{"-2--1", {"/o/shot.-002.exr", "/o/shot.-001.exr"}}}, "/o/shot.%04d.exr"},
        {{{"-1-1", {"/o/a--001.exr", "/o/a-0000.exr", "/o/a-0001.exr"}}}, "/o/a-%04d.exr"},
        {{{"-1-1", {"/o/a.-0001.exr", "/o/a.0000.exr", "/o/a.0001.exr"}}}, "/o/a.%04d.exr"},
        {{{"2", {"/o/a.exr.0002"}}}, "/o/a.exr.%04d"},
        {{{"2", {"/o/a.00002.exr"}}}, "/o/a.%05d.exr"},
        {{{"5-9", {"/o/beauty.exr"}}}, ""},
        {{{"10", {"/shot010/comp.mov"}}}, ""},
        {{{"4", {"/o/out.mp4"}}}, ""},
        {{{"100", {"/o/comp.0100.MOV"}}}, ""}, // the movie of a unit that has only one frame
        {{{"100", {"/o/comp.0100.mov", "/o/still.0100.jpg"}}}, ""},
        {{{"100", {"/o/preview.mov", "/o/a.0100.exr"}}}, "/o/a.%04d.exr"},
        {{{"2", {"/o/img.0002.jp2"}}}, "/o/img.%04d.jp2"},
        {{{"1-100", {"/o/comp010.mov"}}}, ""},
        {{{"1", {"/o/cam.0001_cam1.exr"}}}, "/o/cam.%04d_cam1.exr"},
        {{{"2", {"/o/fx_cam2.0002.jp2"}}}, "/o/fx_cam2.%04d.jp2"},
        {{{"10", {"/o/sh0010_0010.jp2"}}}, "/o/sh0010_%04d.jp2"},
        {{{"1", {"/o/cam.0001_cam1.exr"}}, {"2", {"/o/cam.0002_cam1.exr"}}},
         "/o/cam.%04d_cam1.exr"},
        {{{"1-2", {"/o/cam.0001_cam1.exr", "/o/cam.0002_cam1.exr"}}}, "/o/cam.%04d_cam1.exr"},
        {{{"1", {"/o/cam1.0001.exr", "/o/cam2.0001.exr"}}}, "/o/cam1.%04d.exr;/o/cam2.%04d.exr"},
        {{{"1-2", {"/o/cam1.0001.exr", "/o/cam2.0001.exr"}}}, ""}, // frame 2 is missing
        {{{"2", {"/o/cam1_v20002.png"}}}, "/o/cam1_v2%04d.png"},
        {{{"1-2", {"/o/a_v0001.1.exr", "/o/a_v0001.2.exr"}}}, "/o/a_v0001.%d.exr"},
        {{{"10-11", {"/o/sh0010.010.exr", "/o/sh0010.011.exr"}}}, "/o/sh0010.%03d.exr"},
        {{{"1-2", {"/o/1.0001.exr", "/o/2.0001.exr"}}}, ""}, // frame 2 is missing
        {{{"1-2", {"/o/a1.0001.exr", "/o/a2.0001.exr", "/o/b1.0002.exr", "/o/b2.0002.exr"}}}, ""},
        {{{"999-1000", {"/o/a.0999.exr", "/o/a.1000.exr"}}, {"1001", {"/o/a.1001.exr"}}},
         "/o/a.%04d.exr"},
    };
    for (const auto& [units, expected] : cases) {
        const auto job = NewRender({});
        for (const auto& [frames, images] : units)
            EXPECT_TRUE(Review(*job, frames, images));
        EXPECT_EQ(job->Get(p_ImageFormat), expected) << units[0].second[0];
    }
}

TEST_F(Render, LearnsAPatternOnceWhicheverRootTheRenderersName)
{
    // Earlier versions have added it for each unit.
    const String copies = JoinStrings(vector<String>(200, "/Volumes/show/a.%04d.exr"), ";");
    const std::pair<String, String> cases[] = {{"", "/mnt/show/a.%04d.exr"}, {copies, copies}};
    Path::SetAllTranslations({{{1, "/mnt/show"}, {2, "/Volumes/show"}}});
    for (const auto& [before, after] : cases) {
        const auto job = NewRender({{p_ImageFormat, before}, {p_DetectedFormats, before}});
        EXPECT_TRUE(Review(*job, "1", {"/Volumes/show/a.0001.exr"}));
        EXPECT_TRUE(Review(*job, "2", {"/mnt/show/a.0002.exr"}));
        EXPECT_TRUE(Review(*job, "3", {"/Volumes/show/a.0003.exr"}));
        EXPECT_EQ(job->Get(p_ImageFormat), after);
    }
    Path::RemoveAllTranslations();
}

TEST_F(Render, LearnsNothingFromTheSingleFrameOfAShortPacket)
{
    const auto job = NewRender({{p_Range, "1-5"}, {p_PacketSize, "2"}});
    EXPECT_TRUE(Review(*job, "5", {"/o/sheet.0005.png"}));
    EXPECT_EQ(job->Get(p_ImageFormat), "") << "the next packet has no sheet for its second frame";

    const auto apart = NewRender({{p_Range, "1,5,9"}, {p_PacketSize, "2"}});
    EXPECT_TRUE(Review(*apart, "5", {"/o/a.0005.png"}));
    EXPECT_EQ(apart->Get(p_ImageFormat), "/o/a.%04d.png") << "each packet has a single frame";
}

TEST_F(Render, ForgetsPatternsThatChangeWithEachFrame)
{
    const auto job = NewRender({{p_Range, "1-200"}});
    const auto render = [&](int frame) {
        const String image = SFormat("/o/%04d/a.%04d.exr", frame, frame);
        EXPECT_TRUE(Review(*job, SFormat("%d", frame).c_str(), {image.c_str()}));
        return job->Get(p_ImageFormat);
    };
    for (int frame = 1; frame <= 100; ++frame)
        render(frame);
    EXPECT_EQ(static_cast<RenderJob&>(*job).CheckExpectedFiles(100), "1-200");
    const String last = render(101);
    EXPECT_EQ(static_cast<RenderJob&>(*job).CheckExpectedFiles(100), "");
    EXPECT_EQ(render(102), last);

    const auto unit = NewUnit(*job);
    unit->Set(p_SubRange, "103");
    EXPECT_EQ(unit->Execute(), JobStatus::Unsuccessful) << "it has named no image";
}

/// Ends a unit whose renderer has exited with 0.
void EndWithImages(Job& job, Job& unit, const std::vector<const char*>& images)
{
    unit.SetStatus(JobStatus::Complete);
    for (const char* image : images)
        unit.SetParameter(p_ImageFile, image);
    const FrameSet repeated = static_cast<RenderJob&>(job).ReviewCompletedUnit(unit);
    const bool accepted = !repeated.has(FrameRange::Parse(unit.Get(p_SubRange)).first);
    EndUnit(job, unit, accepted ? JobStatus::Complete : JobStatus::Lost);
}

void EndWithImages(Job& job, Job& unit, int count)
{
    std::vector<const char*> images = {"/o/a.exr", "/o/b.exr", "/o/c.exr", "/o/d.exr", "/o/e.exr"};
    images.resize(count);
    EndWithImages(job, unit, images);
}

/// Renders the job on several workers. The units end in the order in which they have begun, with these
/// numbers of images, and the master is restarted after each if it `restarts`. Returns their frames.
String RenderWithImages(std::shared_ptr<Job> job, const std::vector<int>& counts, size_t workers,
                        bool restarts = false)
{
    String ended;
    std::deque<std::shared_ptr<Job>> running;
    for (const int count : counts) {
        while (running.size() < workers && job->WorkAvailable())
            running.push_back(TakeUnit(*job));
        if (running.empty())
            return ended + "(no unit is left)";
        ended += running.front()->Get(p_SubRange) + " ";
        EndWithImages(*job, *running.front(), count);
        running.pop_front();
        if (restarts) {
            job = Reloaded(*job);
            for (const auto& unit : running)
                EXPECT_TRUE(Resume(*job, *unit));
        }
    }
    return running.empty() && !job->WorkAvailable() ? ended.Trim() : ended + "(units are left)";
}

TEST_F(Render, RepeatsUnitsThatHaveProbablyOmittedImages)
{
    const OptionMap pairs = {{p_PacketSize, "2"}};
    const struct {
        const char* reason;
        const char* range;
        std::vector<int> counts;
        const char* ended;
        OptionMap values = {};
    } cases[] = {
        {"all are alike", "1-4", {2, 2, 2, 2}, "1 2 3 4"},
        {"the unit that ends first has none", "1-4", {0, 1, 1, 1, 1}, "1 2 3 4 1"},
        {"the others without any follow",
         "1-7",
         {1, 1, 0, 0, 0, 1, 1, 1, 1, 1},
         "1 2 3 4 5 3 6 7 4 5"},
        {"they need none", "1-7", {1, 1, 0, 0, 0, 0, 1, 1}, "1 2 3 4 5 3 6 7"},
        {"the last unit has none", "1-2", {1, 0, 1}, "1 2 2"},
        {"one image was missing", "1-5", {2, 1, 2, 2, 2, 2}, "1 2 3 4 5 2"},
        {"a frame has no second light", "1-5", {2, 1, 2, 2, 2, 1}, "1 2 3 4 5 2"},
        {"the repeat has failed earlier", "1-5", {2, 1, 2, 2, 2, 0}, "1 2 3 4 5 2"},
        {"the second light begins later", "1-5", {1, 1, 1, 2, 2}, "1 2 3 4 5"},
        {"two of twenty lack an image",
         "1-20",
         {2, 1, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2},
         "1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 2 7"},
        {"either of two can be right", "1-2", {2, 1}, "1 2"},
        {"a packet has an image for only one frame", "1-4", {4, 3, 4}, "1-2 3-4 3-4", pairs},
        {"the last packet is short", "1-5", {4, 4, 2}, "1-2 3-4 5", pairs},
        {"the last packet is short and lacks one", "1-5", {4, 4, 1, 2}, "1-2 3-4 5 5", pairs},
        {"a packet has ended early, and the other is short",
         "1-6",
         {3, 2, 4},
         "1-4 5-6 1-4",
         {{p_PacketSize, "4"}}},
        {"each packet also has a thumbnail", "1-5", {3, 3, 2}, "1-2 3-4 5", pairs},
        {"each packet is a sheet", "1-5", {1, 1, 1}, "1-2 3-4 5", pairs},
        {"each second frame is rendered",
         "1-9",
         {4, 4, 1, 2},
         "1-3 5-7 9 9",
         {{p_PacketSize, "4"}, {p_NthFrame, "2"}}},
        {"two of three frames have an image of their own",
         "1-7",
         {2, 2, 1},
         "1-3 4-6 7",
         {{p_PacketSize, "3"}, {p_SequenceBy, "1.5"}}},
        {"they are not checked", "1-3", {2, 0, 2}, "1 2 3", {{p_CheckImages, "no"}}},
        {"they are not detected", "1-3", {2, 0, 2}, "1 2 3", {{p_DetectFormat, "no"}}},
        {"their names were typed",
         "1-3",
         {2, 0, 2},
         "1 2 3",
         {{p_ImageFormat, "/o/a.exr"}, {p_DetectedFormats, ""}}},
    };
    for (const auto& c : cases) {
        OptionMap values = c.values;
        values.insert({{p_Range, c.range}, {p_DistributeMode, "1"}});
        for (const bool restarts : {false, true}) {
            EXPECT_EQ(RenderWithImages(NewRender(values), c.counts, 3, restarts), c.ended)
                << c.reason << ", restarts: " << restarts;
        }
    }
}

TEST_F(Render, OtherVersionsKnowWhichUnitsHaveNoImages)
{
    const auto job = NewRender({{p_Range, "1-4"}, {p_DistributeMode, "1"}});
    for (int i = 0; i < 2; ++i)
        EndWithImages(*job, *TakeUnit(*job), 0);
    std::string status = StatusOf(*job);
    status[0] = 6; // the revision of earlier versions, which skip what follows their fields

    const auto loaded = SDuplicateJob(*job, /*copyDistributor=*/false);
    EXPECT_TRUE(ReadStatus(*loaded, status));
    EXPECT_EQ(RenderWithImages(loaded, {1, 1, 1, 1}, 1), "3 1 2 4");
}

TEST_F(Render, RepeatsNoFramesBecauseTheCameraHasChanged)
{
    const auto job = NewRender({{p_Range, "1-3"}, {p_PacketSize, "2"}, {p_DistributeMode, "1"}});
    EndWithImages(*job, *TakeUnit(*job), {"/o/hall.0001.exr", "/o/bath.0002.exr"});
    EndWithImages(*job, *TakeUnit(*job), {"/o/bath.0003.exr"});
    EXPECT_EQ(TakeNames(*job), "");
}

TEST_F(Render, ComparesAnewIfACompleteJobIsRenderedAgain)
{
    const auto job = NewRender({{p_Range, "1-3"}, {p_DistributeMode, "1"}});
    EXPECT_EQ(RenderWithImages(job, {0, 1, 1, 1}, 1), "1 2 1 3");
    job->Set(p_Range, "1-4");
    EXPECT_EQ(RenderWithImages(job, {0, 1, 1, 1, 1}, 1), "1 2 1 3 4");
}

TEST_F(Render, ComparesAnewIfARepeatedUnitIsNotRenderedAsItWas)
{
    const struct {
        const char *name, *value;
        std::vector<int> counts;
        const char* ended;
    } cases[] = {
        {p_PacketSize, "1", {1, 1, 1, 1, 1, 1}, "3 4 5 6 7 8"},
        {p_Range, "1-2,5-8", {1, 2, 2}, "5-6 5-6 7-8"},
    };
    for (const auto& c : cases) {
        const auto job =
            NewRender({{p_Range, "1-8"}, {p_PacketSize, "2"}, {p_DistributeMode, "1"}});
        EndWithImages(*job, *TakeUnit(*job), 2);
        EndWithImages(*job, *TakeUnit(*job), 1);
        job->Set(c.name, c.value);
        EXPECT_EQ(RenderWithImages(job, c.counts, 1), c.ended) << c.name;
    }
}

TEST_F(Render, ANewJobInheritsOnlyThePatternsThatWereNotDetected)
{
    const auto job = NewRender({{p_ImageFormat, "/o/typed.%d.exr"}, {p_DetectedFormats, ""}});
    EXPECT_TRUE(Review(*job, "1", {"/o/typed.1.exr", "/o/a.0001.exr", "/o/b;c.0001.exr"}));
    const String all = "/o/typed.%d.exr;/o/a.%04d.exr;\"/o/b;c.%04d.exr\"";
    EXPECT_EQ(job->Get(p_ImageFormat), all);

    const auto copy = SDuplicateJob(*job, /*copyDistributor=*/false);
    EXPECT_EQ(copy->Get(p_ImageFormat), all);
    BeginAnew(*copy, *job);
    EXPECT_EQ(copy->Get(p_ImageFormat), "/o/typed.%d.exr");
    EXPECT_FALSE(copy->Has(p_DetectedFormats));
}

TEST_F(Render, DemandsLearnedPatternsOnlyFromUnitsThatNameNoImage)
{
    const struct {
        const char *format, *learned; // null in jobs of earlier versions
        const char* frames;
        std::vector<const char*> images;
        int status;
    } cases[] = {
        {"a.%04d.exr", "a.%04d.exr", "1-2", {"b.0001.exr", "b.0002.exr"}, JobStatus::Complete},
        {"a.%04d.exr", "", "1-2", {"b.0001.exr", "b.0002.exr"}, JobStatus::Unsuccessful},
        {"a.%04d.exr", "a.%04d.exr", "1-2", {"a.0001.exr"}, JobStatus::Unsuccessful},
        {"a.%04d.exr", "a.%04d.exr", "1-2", {}, JobStatus::Unsuccessful},
        {"a.%04d.exr", "a.%04d.exr", "1", {"thumb.jpg"}, JobStatus::Complete},
        {"a.%d.exr", "a.%d.exr", "999", {"a.0999.exr"}, JobStatus::Complete},
        {"comp%03d.mov", nullptr, "11", {"comp010.mov"}, JobStatus::Complete},
        {"a.%04d.mov", "a.%04d.mov", "0-9", {"a.0000.mov"}, JobStatus::Complete},
        {"a.%04d.exr", "a.%04d.exr", "-1-0", {"a.-0001.exr", "a.0000.exr"}, JobStatus::Complete},
        {"a.%05d.exr", "a.%05d.exr", "-1-0", {"a.-0001.exr", "a.0000.exr"}, JobStatus::Complete},
        // The names have changed, and the new ones are not known yet.
        {"a.%04d.exr", "a.%04d.exr", "1-3", {"b.0001.exr", "b.0002.exr"}, JobStatus::Unsuccessful},
        // These may be numbers of something else, so the master compares how many images there are.
        {"a.%04d.exr", "a.%04d.exr", "1-3", {"b.0001.exr"}, JobStatus::Complete},
        {"a.%d.exr", "a.%d.exr", "7-9", {"b.7.exr", "b.8.exr"}, JobStatus::Complete},
        {"a.%04d.exr", "a.%04d.exr", "1-3", {"sh0002.exr", "b1.exr"}, JobStatus::Complete},
        // Each frame shows another camera.
        {"a.%04d.exr", "a.%04d.exr", "1-2", {"b.0001.exr", "c.0002.exr"}, JobStatus::Complete},
        {"a.%04d.exr", "a.%04d.exr", "1-2", {"a.0001.exr", "b.0002.exr"}, JobStatus::Complete},
        {"a.%04d.exr", "", "1-2", {"a.0001.exr", "b.0002.exr"}, JobStatus::Unsuccessful},
        // Only some frames have the first layer.
        {"a.%04d.exr",
         "a.%04d.exr",
         "1-2",
         {"a.0001.exr", "b.0001.exr", "b.0002.exr"},
         JobStatus::Complete},
        // A unit of one frame has taught the names of thumbnails.
        {"t.%04d.exr",
         "t.%04d.exr",
         "1-3",
         {"t.0001.exr", "a.0001.exr", "a.0002.exr", "a.0003.exr"},
         JobStatus::Complete},
        {"t.%04d.jpg",
         "t.%04d.jpg",
         "1-2",
         {"t.0001.jpg", "a.0001.exr", "a.0002.exr"},
         JobStatus::Complete},
        // The numbers of frame -1 are not those of frame 1.
        {"a.%04d.exr",
         "a.%04d.exr",
         "-1-1",
         {"a.-001.exr", "b.-001.exr", "a.0000.exr", "b.0000.exr"},
         JobStatus::Unsuccessful},
    };
    for (const auto& c : cases) {
        const String directory = NewDirectory();
        const auto job =
            NewRender({{p_StartDirectory, directory}, {p_ImageFormat, directory + "/" + c.format}});
        if (c.learned)
            job->Set(p_DetectedFormats, *c.learned ? directory + "/" + c.learned : String());
        const auto unit = NewUnit(*job);
        const WorkReports reports(*unit);
        unit->Set(p_SubRange, c.frames);
        unit->Set("Script", WriteImages(c.images));
        EXPECT_EQ(unit->Execute(), c.status)
            << c.format << " of " << c.frames << ": " << reports.Last(p_LastError);
    }
}

TEST_F(Render, ARunningUnitTakesNoNewPatternForATypedOne)
{
    const auto job = NewRender({{p_DetectedFormats, ""}});
    const auto unit = NewUnit(*job);
    std::atomic<bool> hasAll = false;
    std::jthread master([&] {
        for (int i = 0; i < 300; ++i) {
            const String formats = job->Get(p_ImageFormat) + SFormat(";/o/%d.%%04d.exr", i);
            job->Set(p_DetectedFormats, formats);
            job->Set(p_ImageFormat, formats);
            unit->UpdateFromParent(*job);
        }
        hasAll = true;
    });
    while (!hasAll)
        ASSERT_TRUE(ImageFormats::Of(*unit).typed.empty());
}

TEST_F(Render, AUnitThatIsKilledAfterItsSuccessMessageNeedsItsImages)
{
    for (const auto& [image, status] : {std::pair{"a.exr", JobStatus::Complete},
                                        std::pair{"missing.exr", JobStatus::Unsuccessful}}) {
        const auto unit = NewUnit(*NewRender(
            {{p_SuccessMessage, "done"},
             {p_SuccessMessageTimeout, "0"},
             {"Script", String("write a.exr 101; out Wrote ") + image + "; out done; hang"}}));
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), status) << image;
    }
}

TEST_F(Render, AUnitDeletesTheBadImagesThatItsRendererSkips)
{
    const std::string image = m_Directory + "/a.0001.exr";
    Fill(image, "short");
    const auto job =
        NewRender({{p_DeleteBadImages, "yes"}, {p_ImageFormat, m_Directory + "/a.%04d.exr"}});
    const auto deletes = [&](Job& checked) {
        const WorkReports reports(checked);
        EXPECT_EQ(static_cast<RenderJob&>(checked).CheckExpectedFiles(100), "1-3");
        return !File::Exists(image);
    };
    EXPECT_FALSE(deletes(*NewUnit(*job))) << "an earlier version may have learned a wrong pattern";
    job->Set(p_DetectedFormats, "");
    EXPECT_FALSE(deletes(*job)) << "the master only validates";
    EXPECT_TRUE(deletes(*NewUnit(*job)));
}

TEST_F(Render, AUnitFailsIfAFullServerHasLostItsImages)
{
    const String images = WriteImages({"a.1.exr", "a.2.exr", "a.3.exr"});
    const String quiet = "frames 1 3 write a.{frame}.exr";
    const String format = "a.%d.exr";
    const struct {
        String script;
        OptionMap values;
    } cases[] = {
        {images, {}},
        {images + "out Wrote a.1.exr; out Wrote missing.exr", {}},
        {images + "exit 1", {}},
        {images, {{p_MinimumTime, "100"}}},
        {images + "out Error: disk full; hang",
         {{p_DetectErrors, "yes"}, {p_ErrorStarts, "Error"}}},
        {quiet, {{p_ImageFormat, format}, {p_DetectedFormats, ""}}},
        {quiet, {{p_ImageFormat, format}, {p_DetectedFormats, format}}},
        // It names only a thumbnail.
        {quiet + ";" + WriteImages({"a.jpg"}), {{p_ImageFormat, format}, {p_DetectedFormats, ""}}},
    };
    const std::string first = m_Directory + "/a.1.exr", last = m_Directory + "/a.3.exr";
    for (const auto& [script, values] : cases) {
        const auto job = NewRender(values);
        job->Set("Script", script);
        const auto unit = NewUnit(*job);
        const WorkReports reports(*unit);
        const FullServer server({{first, ENOSPC}, {last, EDQUOT}});
        EXPECT_EQ(unit->Execute(), JobStatus::Unsuccessful) << script;
        EXPECT_EQ(reports.Last(p_LastError),
                  "File '" + last + "' could not be stored: Disk quota exceeded")
            << script;
        EXPECT_EQ(server.Errors().size(), 0) << "the next unit would fail after " << script;
    }
}

TEST_F(Render, DeletesImagesThatAFullServerHasLost)
{
    const auto unit = NewUnit(
        *NewRender({{p_DeleteBadImages, "yes"}, {"Script", WriteImages({"a.1.exr", "a.2.exr"})}}));
    const WorkReports reports(*unit);
    const std::string image = m_Directory + "/a.1.exr";
    const FullServer server({{image, ENOSPC}});
    EXPECT_EQ(unit->Execute(), JobStatus::Unsuccessful);
    EXPECT_EQ(reports.Last(p_LastError),
              "Deleted '" + image + "' because it could not be stored: No space left on device");
    EXPECT_THAT(Entries(m_Directory), testing::Contains("a.2.exr"));
    EXPECT_FALSE(File::Exists(image));
}

TEST_F(Render, AStoppedUnitDoesNotWaitForItsOtherImages)
{
    const auto unit = NewUnit(*NewRender({{"Script", WriteImages({"a.1.exr", "a.2.exr"})}}));
    const WorkReports reports(*unit);
    FullServer server({{m_Directory + "/a.1.exr", EIO}, {m_Directory + "/a.2.exr", EIO}});
    server.onFirstQuestion = [&] { unit->Interrupt(JobStatus::UserAborted); };
    EXPECT_EQ(unit->Execute(), JobStatus::UserAborted);
    EXPECT_EQ(server.Errors().size(), 1);
}

TEST_F(Render, AUnitThatIsStoppedWhileItRendersDoesNotWaitForItsImages)
{
    // An option chooses between these.
    for (const int status : {JobStatus::UserAborted, JobStatus::Unsuccessful}) {
        const auto unit = NewUnit(*NewRender({{"Script", WriteImages({"a.1.exr"}) + "hang"}}));
        const WorkReports reports(*unit);
        const FullServer server({{m_Directory + "/a.1.exr", EIO}});
        std::jthread stopper([&] {
            EXPECT_TRUE(Eventually([&] { return !unit->Get(p_ImageFile).Empty(); }));
            unit->Interrupt(status);
        });
        EXPECT_EQ(unit->Execute(), status);
        EXPECT_EQ(server.Errors().size(), 1) << status;
    }
}

TEST_F(Render, TheMasterValidatesTheFramesOfTheRange)
{
    const FakeProgram master(FakeProgram::k_Master);
    const auto job =
        NewRender({{p_Range, "1,5,9-10"}, {p_InitImageFormat, m_Directory + "/%d.exr"}});
    NewJobEvt created;
    created.job = job;
    created.Trigger();
    EXPECT_FALSE(job->Has(p_InitImageFormat));

    WriteImage("1.exr");
    WriteImage("9.exr");
    const WorkReports reports(*job);
    EXPECT_EQ(static_cast<RenderJob&>(*job).CheckExpectedFiles(100), "5,10");
    job->Set(p_StartDirectory, "P:\\");
    Path::SetAllTranslations({{{0, "P:"}, {1, m_Directory}}});
    for (const char* format : {"P:\\%d.exr", "%d.exr"}) {
        job->Set(p_ImageFormat, format);
        EXPECT_EQ(static_cast<RenderJob&>(*job).CheckExpectedFiles(100), "5,10") << format;
    }
    Path::RemoveAllTranslations();
    const auto renumbered =
        NewRender({{p_RenumberStart, "8"}, {p_ImageFormat, m_Directory + "/%d.exr"}});
    EXPECT_EQ(static_cast<RenderJob&>(*renumbered).CheckExpectedFiles(100), "1,3")
        << "the frames have the numbers 8-10";

    const auto isValid = [&] {
        ValidateJobEvt event(job);
        event.Trigger();
        return event.valid;
    };
    job->SetName("Shot - fix missing");
    job->Set(p_Range, "5,10");
    EXPECT_TRUE(isValid()) << "Validation is off by default";
    PlonixApp::GetOptions().SetValue(m_Type.ToString(), p_PostJobValidation, true);
    EXPECT_FALSE(isValid());
}

TEST_F(Render, OpensTheDirectoryOfItsImagesOnceBeforeItLooksForThem)
{
    const std::string layers = NewDirectory();
    const auto job =
        NewRender({{p_ImageFormat,
                    m_Directory + "/%d.exr;" + m_Directory + "/%d.png;" + layers + "/%d.exr"}});
    const WorkReports reports(*job);
    OpenCounter counter(m_Directory), layerCounter(layers);
    EXPECT_EQ(static_cast<RenderJob&>(*job).CheckExpectedFiles(100), "1-3");
    EXPECT_EQ(counter.Count(), 1);
    EXPECT_EQ(layerCounter.Count(), 1);
}

TEST_F(Render, AcceptsAnImageThatWasTooSmallBeforeAnotherMachineHasFinishedIt)
{
    const auto job = NewRender({{p_Range, "1"}, {p_ImageFormat, m_Directory + "/%d.exr"}});
    const WorkReports reports(*job);
    std::ofstream(m_Directory + "/1.exr") << "header";
    const RememberedFile remembered(m_Directory + "/1.exr");
    EXPECT_EQ(static_cast<RenderJob&>(*job).CheckExpectedFiles(100), "1");
    WriteImage("1.exr");
    EXPECT_EQ(static_cast<RenderJob&>(*job).CheckExpectedFiles(100), "");
}

TEST_F(Render, OffersItsSequencesToTheViewer)
{
    const auto job =
        NewRender({{p_StartDirectory, "/50%"}, {p_ImageFormat, "a.%04d.exr;/100%%/%d.exr"}});
    const auto offered = [&] {
        return JobFactory::GetProduct(m_Type)->GetCommand(1)->Itemize(*job);
    };
    EXPECT_EQ(offered(), "/50%%/a.%04d.exr;/100%%/%d.exr");
    OptionsFile& options = PlonixApp::GetOptions();
    options.SetValue(m_Type.ToString(), p_FormatSpecifier, "#");
    options.SetValue(m_Type.ToString(), p_RepeatSpecifier, true);
    EXPECT_EQ(offered(), "/50%/a.####.exr;/100%/#.exr");
    options.SetValue(m_Type.ToString(), p_FormatSpecifier, "%V");
    EXPECT_EQ(offered(), "/50%%/a.%V.exr;/100%%/%V.exr");

    char chosen[] = "-a";
    EXPECT_THROW(job->ProcessCommand(c_ViewSequence, chosen), Exception) << "there is no viewer";
    options.SetValue(m_Type.ToString(), p_ViewSequence, "missingviewer $(SequenceName)");
    EXPECT_THAT([&] { job->ProcessCommand(c_ViewSequence, chosen); },
                testing::ThrowsMessage<Exception>(testing::HasSubstr("'missingviewer'")));

    const std::string seen = m_Directory + "/seen";
    options.SetValue(m_Type.ToString(), p_ViewSequence,
                     Program("fakerenderer") + " --script \"write " + seen
                         + ".{last}\" $(SequenceName)");
    EXPECT_TRUE(job->ProcessCommand(c_ViewSequence, chosen));
    EXPECT_TRUE(Eventually([&] { return File::Exists(seen + ".-a"); }));
}

TEST_F(Render, PassesAnImageToTheViewerAsOneArgument)
{
    const std::string seen = m_Directory + "/seen";
    const struct {
        const char* image;
        const char* arguments;
        const char* last;
    } cases[] = {
        {"my shot.exr", "$(Note)", "my shot.exr"},
        {"my shot.exr", "\"$(note)\"", "my shot.exr"},
        {"my shot.exr", "[-f $(Note)]", "my shot.exr"},
        {"my shot.exr", "$(Note.Enquote)", "my shot.exr"},
        {"\"my shot.exr\"", "$(Note)", "my shot.exr"},
        {"/o/shot.exr", "$(Note.File)", "shot.exr"},
        {"", "none [-f $(Note)]", "none"},
    };
    for (const auto& c : cases) {
        const auto unit = NewRender({{p_Note, c.image}});
        PlonixApp::GetOptions().SetValue(m_Type.ToString(), p_ViewFrame,
                                         Program("fakerenderer") + " --script \"write " + seen
                                             + "/{last}\" " + c.arguments);
        EXPECT_TRUE(unit->ProcessCommand(c_ViewCommand, nullptr));
        EXPECT_TRUE(Eventually([&] { return File::Exists(seen + "/" + c.last); })) << c.arguments;
        std::filesystem::remove_all(seen);
    }
}

TEST_F(Render, OffersThePatternsOfAllReportedImages)
{
    const struct {
        const char* frames;
        std::vector<const char*> images;
        const char* offered;
    } cases[] = {
        {"1", {"/o/still_v002.png"}, "/o/still_v%03d.png"},
        {"1", {"/show010/beauty.png"}, "/show010/beauty.png"},
        {"7", {"/o/a;b.0007.exr"}, "\"/o/a;b.%04d.exr\""},
        {"999-1000", {"/o/a.0999.exr", "/o/a.1000.exr"}, "/o/a.%04d.exr"},
        {"1-2", {"/o/sh-0001.exr", "/o/sh-0002.exr"}, "/o/sh-%04d.exr"},
        {"1-2", {"/o/v001.1.exr", "/o/v001.2.exr"}, "/o/v001.%d.exr"},
        {"1-2", {"/o/a.0001.cam1.exr", "/o/a.0002.cam1.exr"}, "/o/a.%04d.cam1.exr"},
        {"1", {"/o/a.0001.exr", "/o/z/a.0001.exr"}, "/o/a.%04d.exr;/o/z/a.%04d.exr"},
        {"1-2", {"/o/a.1001.exr", "/o/a.1002.exr"}, "/o/a.%d.exr"}, // the scene has its own numbers
    };
    FakeProgram client;
    const auto offered = [this](const Job& job) {
        return JobFactory::GetProduct(m_Type)->GetCommand(1)->Itemize(job);
    };
    for (const auto& c : cases) {
        const auto job = NewRender({{p_Range, "1-1000"}});
        const auto unit = NewUnit(*job);
        unit->Set(p_SubRange, c.frames);
        for (const char* image : c.images)
            job->OnChildChange(*unit, p_ImageFile, image);
        EXPECT_EQ(offered(*job), c.offered);
        const auto [typed, learned] = ImageFormats::Of(*job);
        EXPECT_TRUE(typed.empty() && learned.empty()) << "no check may demand them";

        client.Add(job);
        EXPECT_EQ(offered(*unit), c.offered);
        const auto copy = SDuplicateJob(*job, /*copyDistributor=*/false);
        BeginAnew(*copy, *job);
        EXPECT_EQ(offered(*copy), "DISABLED:No image formats found");
    }
    const auto job = NewRender({{p_ImageFormat, "/o/a.%04d.exr"}});
    for (const char* image : {"/o/a.1001.exr", "/o/b.0001.exr"})
        job->OnChildChange(*NewUnit(*job), p_ImageFile, image);
    EXPECT_EQ(offered(*job), "/o/a.%04d.exr;/o/b.%04d.exr");
}

TEST_F(Render, InstallsTheFontsOfTheJobAndThenThoseOfTheEngine)
{
    Fill(m_Directory + "/job fonts/Bold/FONT.TTF", "the job's");
    Fill(m_Directory + "/job fonts/readme.txt", "");
    Fill(m_Directory + "/engine/FONT.TTF", "the engine's");
    Fill(m_Directory + "/engine/other.otf", "");
    std::filesystem::create_symlink("/bin/true", m_Directory + "/fc-cache");
    Platform::TempEnvMap environment;
    environment.Set("PATH", m_Directory);
    environment.Set("XDG_DATA_HOME", m_Directory);

    PlonixApp::GetOptions().SetValue(m_Type.ToString(), p_FontSyncFolder,
                                     String(m_Directory + "/engine"));
    const auto unit = NewUnit(*NewRender({{p_FontSyncFolder, m_Directory + "/job fonts"}}));
    EXPECT_TRUE(static_cast<RenderJob&>(*unit).PreExecute());

    EXPECT_THAT(Entries(m_Directory + "/fonts"),
                testing::UnorderedElementsAre("FONT.TTF", "other.otf"));
    EXPECT_EQ(Content(m_Directory + "/fonts/FONT.TTF"), "the job's");
}

struct ScriptedMerge : RepeatMerge::Job {
    String CreateRenderCommand(Path&) override { return FakeRendererCommand(*this); }
    String CreateMergeCommand(Path&) override { return FakeRendererCommand(*this); }
    String GetOutputExtension() const override { return ".mxi"; }
};

struct MergeUnit {
    explicit MergeUnit(const String& script, const OptionMap& values = {})
    {
        const auto product = NewProduct<ScriptedMerge>();
        RepeatMerge::FillProduct(*product);
        JobFactory::InstallProduct(product);
        const auto job = NewJob(
            product->GetType(),
            {{p_Scene, directory + "/a.scene"}, {p_OutputPath, directory}, {"Script", script}});
        for (const auto& [name, value] : values)
            job->Set(name, value);
        engine.Add(job);
        unit = NewUnit(*job);
        reports.emplace(*unit);
    }

    FakeProgram engine{FakeProgram::k_Engine};
    const std::string directory = NewDirectory();
    std::shared_ptr<plonix::Job> unit;
    std::optional<WorkReports> reports;
};

TEST(RepeatMergeJob, AUnitWithoutItsImageNeverCountsAsFinished)
{
    // This renderer reads its input, which nobody writes to.
    EXPECT_EQ(MergeUnit("input answer; write $(RealOutput)").unit->Execute(), JobStatus::Complete);
    EXPECT_EQ(MergeUnit("exit 0").unit->Execute(), JobStatus::Unsuccessful);

    const MergeUnit early("write $(RealOutput)");
    early.unit->Interrupt(RepeatMerge::k_Stopped);
    EXPECT_FALSE(early.unit->IsFinished(early.unit->Execute()));
}

TEST(RepeatMergeJob, TheRepeatCountCanChangeUntilARenderHasBegun)
{
    const auto job = NewJob(MergeUnit("").unit->Type(), {{p_Repeat, "2"}});
    EXPECT_TRUE(job->WorkAvailable());
    EXPECT_TRUE(job->SetParameter(p_Repeat, "3"));

    job->SetParameter(p_WorkFinished, "R0:1");
    EXPECT_TRUE(job->SetParameter(p_Repeat, "3"));
    for (const char* other : {"1", "4"})
        EXPECT_FALSE(job->SetParameter(p_Repeat, other));
    EXPECT_EQ(job->GetParameterString(p_Repeat), "3");
}

TEST(RepeatMergeJob, AStopKeepsThePartialImage)
{
    const MergeUnit merge("write $(RealOutput) 500; hang");
    const Path image = merge.directory + "/a.mxi";
    std::ofstream(image + "_STOP") << "from an earlier run";
    std::jthread stopper([&] {
        EXPECT_TRUE(Eventually([&] { return File::Exists(image) && File::Size(image) == 500; }));
        merge.unit->Interrupt(RepeatMerge::k_Stopped);
    });

    EXPECT_EQ(merge.unit->Execute(), RepeatMerge::k_Stopped);
    EXPECT_EQ(File::Size(image), 500);
    EXPECT_FALSE(File::Exists(image + "_STOP"));
}

TEST(RepeatMergeJob, AUnitFailsIfAFullServerHasLostItsImage)
{
    const struct {
        const char* repeat;
        const char* checksImages;
        int status;
    } cases[] = {
        {"1", "yes", JobStatus::Unsuccessful},
        {"1", "no", JobStatus::Complete},
        {"2", "no", JobStatus::Unsuccessful}, // no merge could use it
    };
    for (const auto& [repeat, checksImages, status] : cases) {
        const MergeUnit merge("write $(RealOutput)",
                              {{p_Repeat, repeat}, {p_CheckImages, checksImages}});
        const Path output = merge.directory + "/a.mxi";
        const Path image = repeat == String("1")
            ? output
            : static_cast<ScriptedMerge&>(*merge.unit).GetRealPath(output);
        const FullServer server({{image, ENOSPC}});
        EXPECT_EQ(merge.unit->Execute(), status) << repeat << checksImages;
    }
}

TEST(RepeatMergeJob, AStopDoesNotWaitUntilTheImageIsStored)
{
    const MergeUnit merge("write $(RealOutput)");
    FullServer server({{merge.directory + "/a.mxi", EIO}});
    std::future<void> stop;
    server.onFirstQuestion = [&] {
        stop =
            std::async(std::launch::async, [&] { merge.unit->Interrupt(JobStatus::UserAborted); });
        EXPECT_EQ(stop.wait_for(std::chrono::minutes(1)), std::future_status::ready);
    };
    EXPECT_EQ(merge.unit->Execute(), JobStatus::UserAborted);
}

TEST(TestJobs, FailAndStopAsConfigured)
{
    InstallJobClasses();
    InstallDefaultProductsEvt().Trigger();
    const auto run = [](const OptionMap& values, int interrupt = 0) {
        const auto unit = NewUnit(*NewJob(k_TestSequenceType, values));
        const WorkReports reports(*unit);
        if (interrupt)
            unit->Interrupt(interrupt);
        const int status = unit->Execute();
        return std::pair(status, reports.Of(p_Note).size());
    };

    const OptionMap instant{{"Delay", "0"}, {"Variety", "0"}, {p_Range, "-5--3"}};
    EXPECT_EQ(run(instant), std::pair(+JobStatus::Complete, size_t{2 + 2 * 3}));
    EXPECT_EQ(run({{"Delay", "0"}, {"Variety", "0"}, {"FailRatio", "100"}}).first,
              JobStatus::Unsuccessful);
    EXPECT_EQ(run({{"Delay", "-9"}}, JobStatus::AdministratorAbort).first,
              JobStatus::AdministratorAbort);
}

}
}
