// Runs each job type through a real master and worker, with the fake renderer as its program.

#include <filesystem>

#include <plonix/jobfactory.h>
#include <plonix/rendernames.h>
#include <zelk/tokenizer.h>

#include "farm/fixture/localfarm.h"
#include "support/files.h"
#include "support/sandbox.h"

namespace {

using namespace test;

/// In every string, '@' stands for the job's directory, whose name contains a space and a '%'. The
/// scene is "@/scene", and the renderer runs in that directory.
struct JobTypeCase {
    const char* name;
    const char* product;
    OptionMap values;
    String script;
    vector<String> runs; // the arguments of each, in any order
    vector<String> files = {};
};

const JobTypeCase k_JobTypeCases[] = {
    {.name = "AfterEffects",
     .product = "AE",
     .values = {{p_Range, "11-14"}, {p_PacketSize, "2"}, {"Comp", "Main"}},
     .script = "out Starting composition; out PROGRESS:  Output To: @/a.[####].exr;"
               "frames {after:-s} {after:-e} write a.{frame4}.exr;"
               "out PROGRESS:  0:00:00:00 (1): 1 Seconds; out PROGRESS:  0:00:00:01 (2): 1 Seconds",
     .runs = {"-project @/scene -comp Main -s 11 -e 12 -v ERRORS_AND_PROGRESS",
              "-project @/scene -comp Main -s 13 -e 14 -v ERRORS_AND_PROGRESS"},
     .files = {"a.0011.exr", "a.0014.exr"}},
    {.name = "Nuke",
     .product = "Nuke",
     .values = {{p_Range, "7"}, {"WriteNode", "Write1"}},
     .script = "write a.0007.exr; out Writing @/a.0007.exr took 1 seconds",
     .runs = {"-X Write1 -m 1 -V -- @/scene 7,7"},
     .files = {"a.0007.exr"}},
    {.name = "MaxSequence",
     .product = "max",
     .values =
         {{p_Range, "1-4"}, {p_PacketSize, "4"}, {"NthFrame", "2"}, {p_ImageFormat, "a%d.tga"}},
     .script = "write a1.tga; out Frame 1 assigned; write a3.tga; out Frame 3 assigned",
     .runs = {"-nthFrame:2 -rfw:0 -start:1 -end:4 -v:5 @/scene"},
     .files = {"a1.tga", "a3.tga"}},
    {.name = "MaxStrips",
     .product = "max1",
     .values = {{p_Slices, "2"}},
     .script = "if {2} -stitch:2,10 write stitched.tga",
     .runs = {"-rfw:0 -strip:2,10,1 -v:5 @/scene", "-rfw:0 -strip:2,10,2 -v:5 @/scene",
              "-rfw:0 -stitch:2,10 -v:5 @/scene"},
     .files = {"stitched.tga"}},
    {.name = "MayaSequence",
     .product = "Maya",
     .values = {{p_Range, "1-4"}, {p_PacketSize, "2"}, {"Project", "@"}},
     .script = "frames {after:-s} {after:-e} write a.{frame}.iff;"
               "frames {after:-s} {after:-e} out Finished Rendering @/a.{frame}.iff.",
     .runs = {"-proj @ -s 1 -e 2 @/scene", "-proj @ -s 3 -e 4 @/scene"},
     .files = {"a.1.iff", "a.4.iff"}},
    {.name = "MayaSlices",
     .product = "MayaSingle",
     .values = {{"RenderRegion", "0 0 640 480"},
                {"SliceImage", "2 1"},
                {p_Slices, "2"},
                {"CompositeCommand", "\"@/renderer\" -im whole $(RegionName:1) $(RegionName:2)"}},
     .script = "write {after:-im}.iff; out Finished Rendering @/{after:-im}.iff.",
     .runs = {"-reg 0 369 0 479 -im Slice_0-0 @/scene",
              "-reg 320 639 0 479 -im Slice_320-0 @/scene", "-im whole Slice_0-0 Slice_320-0"},
     .files = {"Slice_0-0.iff", "Slice_320-0.iff", "whole.iff"}},
    {.name = "ImageConverter",
     .product = "imgcvt",
     .values = {{p_Range, "3"}, {"InSequence", "\"@/a.#.tif\""}, {"OutSequence", "b.#.png"}},
     .script = "",
     .runs = {"-r 3 @/a.#.tif b.#.png"}},
    {.name = "ModoSequence",
     .product = "Modo",
     .values = {{p_Range, "1"}},
     .script = "input commands app.quit",
     .runs = {"-dbon:noconfig"},
     .files = {"commands"}},
    {.name = "ModoSlicesWithoutStitchCommand",
     .product = "Modo (Single Frame)",
     .values = {{"SliceImage", "1 2"}, {p_Slices, "2"}},
     .script = "input commands app.quit",
     .runs = {"-dbon:noconfig", "-dbon:noconfig"},
     .files = {"commands"}},
    {.name = "MentalRay",
     .product = "MR",
     .values = {{p_Range, "5"}},
     .script = "write a.5.tif; out PHEN 0.2  progr: writing image file (rgba) 00 a.5.tif (frame 5)",
     .runs = {"-verbose on -threads 1 -render 5 5 1 @/scene"},
     .files = {"a.5.tif"}},
};

class JobTypes : public testing::TestWithParam<JobTypeCase> {
protected:
    JobTypes()
    {
        m_Directory.MakeDir();
        Fill(Expand("@/scene").c_str(), "");
        std::filesystem::create_symlink(Program("fakerenderer"), Expand("@/renderer").c_str());
        m_Farm.StartMaster();
        m_Farm.StartWorker();
    }

    String Expand(String text) const { return text.Replace("@", m_Directory); }

    UID Submit(const JobTypeCase& c)
    {
        Fill(Expand("@/renderer.script").c_str(), Expand("append \"@/runs\" {args};" + c.script));

        OptionMap values = c.values;
        values.insert({{p_Executable, "@/renderer"},
                       {p_Scene, "@/scene"},
                       {p_StartDirectory, "@"},
                       {p_CPUs, "1"}});
        for (auto& [name, value] : values)
            value = Expand(value);

        UID type;
        EXPECT_TRUE(JobFactory::FindType(c.product, type));
        const auto job = LocalFarm::NewJob(type, values);
        EXPECT_TRUE(m_Farm.Client().Submit(job));
        return job->ID();
    }

    vector<String> Runs() const
    {
        String runs = Content(Expand("@/runs").c_str());
        return StringTokenizer(runs.Replace(m_Directory, "@"), '\n').GetAll();
    }

    LocalFarm m_Farm;
    const Path m_Directory = m_Farm.Directory() / "100%s done";
};

TEST_P(JobTypes, RunTheirRendererToTheEnd)
{
    const JobTypeCase& c = GetParam();
    EXPECT_EQ(m_Farm.Client().AwaitEnd(Submit(c)), JobStatus::Complete);
    EXPECT_THAT(Runs(), testing::UnorderedElementsAreArray(c.runs));
    for (const String& file : c.files)
        EXPECT_TRUE(File::Exists(m_Directory / file)) << file;
}

INSTANTIATE_TEST_SUITE_P(All, JobTypes, testing::ValuesIn(k_JobTypeCases),
                         [](const auto& info) { return info.param.name; });

}
