// Runs each job type through a real master and worker, with the fake renderer as its program.

#include <filesystem>
#include <regex>

#include <plonix/filemessages.h>
#include <plonix/jobfactory.h>
#include <plonix/productjson.h>
#include <plonix/productmessages.h>
#include <plonix/repeatmergejob.h>
#include <zelk/socket.h>
#include <zelk/tokenizer.h>

#include "farm/fixture/localfarm.h"
#include "plonixlib/testmodules.h"
#include "support/bytes.h"
#include "support/files.h"
#include "support/sandbox.h"

namespace {

using namespace test;

/// In every string, '@' stands for the job's directory, whose name contains a space and a '%'. The
/// scene is "@/scene", and the renderer runs in that directory. In `runs`, "PASS" stands for a
/// partial image on the worker, "LIST" for a list of them and "ID" for the start of the job's.
struct JobTypeCase {
    const char* name;
    const char* product;
    OptionMap values;
    const char* module = nullptr; // the ".ppx" file that defines the product
    String script = {};
    String mergeScript = {};
    vector<String> runs = {}; // the arguments of each, in any order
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
     .runs = {"-nthFrame:2 -rfw:0 -start:1 -end:3 -v:5 @/scene"},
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
                {"RegionName", "Slice_$(RegionStart.X)-$(RegionStart.Y)"}, // the default
                {"CompositeCommand", "\"@/renderer\" -im whole $(RegionName:1) $(RegionName:2)"}},
     .script = "write {after:-im}.iff; out Finished Rendering @/{after:-im}.iff.",
     .runs = {"-reg 0 369 0 479 -im Slice_ID_0-0 @/scene",
              "-reg 320 639 0 479 -im Slice_ID_320-0 @/scene",
              "-im whole Slice_ID_0-0 Slice_ID_320-0"},
     .files = {"whole.iff"}},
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
     .values = {{"SliceImage", "1 2"}},
     .script = "input commands app.quit",
     .runs = {"-dbon:noconfig", "-dbon:noconfig"},
     .files = {"commands"}},
    {.name = "MentalRay",
     .product = "MR",
     .values = {{p_Range, "5"}},
     .script = "write a.5.tif; out PHEN 0.2  progr: writing image file (rgba) 00 a.5.tif (frame 5)",
     .runs = {"-verbose on -threads 1 -render 5 5 1 @/scene"},
     .files = {"a.5.tif"}},
    {.name = "FryPasses",
     .product = "Fry",
     .values = {{p_Repeat, "2"}},
     .script = "write {rest:-dsi:}",
     .mergeScript = "write {last}",
     .runs = {"-threads:1 -scene:@/scene -dsi:PASS", "-threads:1 -scene:@/scene -dsi:PASS",
              "-merge:PASS PASS @/scene.dsi"},
     .files = {"scene.dsi"}},
    {.name = "IndigoPasses",
     .product = "Indigo",
     .values = {{p_Repeat, "2"}},
     .script = "write {after:-igio}",
     .mergeScript = "write {last}",
     .runs = {"@/scene -t 1 -seed 0 -igio PASS --settings <save_igi>true</save_igi>",
              "@/scene -t 1 -seed 1 -igio PASS --settings <save_igi>true</save_igi>",
              "--merge_igi LIST @/scene.igi"},
     .files = {"scene.igi"}},
    {.name = "MaxwellPasses",
     .product = "mx",
     .values = {{p_Repeat, "3"}, {p_CPUs, "0"}, {"ImageOutput", "@/a.png"}},
     .script = "write {rest:-mxi:}",
     .mergeScript = "write {rest:-target:}",
     .runs = {"-nowait -v:3 -mxs:@/scene -th:0 -node -mxi:PASS -idcpu:0",
              "-nowait -v:3 -mxs:@/scene -th:0 -node -mxi:PASS -idcpu:1",
              "-nowait -v:3 -mxs:@/scene -th:0 -node -mxi:PASS -idcpu:2",
              "-source:PASS -source:PASS -target:PASS",
              "-source:PASS -source:PASS -target:@/scene.mxi -image:@/a.png"},
     .files = {"scene.mxi"}},
    {.name = "TheaPassesOfTwoFrames",
     .product = "Thea",
     .values = {{p_Range, "7-8"},
                {p_Repeat, "2"},
                {"RenderCommand", "-frame $(Frame) -save $(RealOutput.Enquote)"},
                {p_Output, "@/a.$(Frame.Pad:4).img.thea"}},
     .script = "write {after:-save}",
     .mergeScript = "write {after:-save}",
     .runs = {"-frame 7 -save PASS", "-frame 7 -save PASS", "-frame 8 -save PASS",
              "-frame 8 -save PASS",
              "-load PASS -merge PASS -save @/a.0007.img.thea -console -exit -nosplash -silent",
              "-load PASS -merge PASS -save @/a.0008.img.thea -console -exit -nosplash -silent"},
     .files = {"a.0007.img.thea", "a.0008.img.thea"}},
    {.name = "ModuleFile",
     .product = "Tracer",
     .values = {{p_Range, "1-4"}, {p_PacketSize, "2"}},
     .module = "[Module]\nID=5d0c1f0e-6a53-4d0b-9d0e-3f2b7c1a9e44\nName=Tracer\n"
               "Command=-s $(SubRange.Start) -e $(SubRange.End) $(Scene.Enquote)\n",
     .script = "frames {after:-s} {after:-e} write a.{frame}.exr",
     .runs = {"-s 1 -e 2 @/scene", "-s 3 -e 4 @/scene"},
     .files = {"a.1.exr", "a.4.exr"}},
    {.name = "GenericScriptForFrames",
     .product = "Script",
     .values = {{p_Range, "1-3"},
                {p_PacketSize, "2"},
                {"Command", "\"@/renderer\" $(SubRange.End)"}},
     .runs = {"2", "3"}},
    {.name = "GenericScriptOnEachEngine",
     .product = "Script",
     .values = {{"Command", "\"@/renderer\" \"@/a b\""}},
     .script = "write {1}",
     .runs = {"@/a b"},
     .files = {"a b"}},
    {.name = "TestSequence",
     .product = "Test Sequence",
     .values = {{p_Range, "-2-2"}, {"Delay", "0"}, {"Variety", "0"}}},
    {.name = "TestSlices", .product = "Test Slices", .values = {{p_Slices, "3"}}},
    {.name = "TestRepeatAndMerge",
     .product = "Test Repeat + Merge",
     .values = {{p_Repeat, "3"}},
     .files = {"scene.mxi"}},
    {.name = "LocalFileTransfer",
     .product = "lft",
     .values = {{p_Source, "@/scene"}, {p_Target, "@/copies/"}},
     .files = {"scene", "copies/scene"}},
};

class JobFarm : public testing::Test {
protected:
    JobFarm()
    {
        m_Directory.MakeDir();
        Fill(Expand("@/scene").c_str(), "");
        for (const char* program : {"@/renderer", "@/merger"})
            std::filesystem::create_symlink(Program("fakerenderer"), Expand(program).c_str());
        m_Farm.StartMaster();
        m_Farm.StartWorker(m_Worker);
    }

    String Expand(String text) const { return text.Replace("@", m_Directory); }

    /// Builds the product here, since the master's "Modules" directory is shared by all tests.
    void InstallModule(const JobTypeCase& c)
    {
        const ModulesDirectory modules;
        modules.Write("test.ppx", c.module);
        modules.InstallProducts();
        m_Farm.Client().Send(ProductMsg::Create(JobFactory::GetProduct(TypeOf(c))));
        m_Farm.Client().Await<ProductMsg>(
            [&](const ProductMsg& message) { return message.m_Product->Name() == c.product; });
    }

    static UID TypeOf(const JobTypeCase& c)
    {
        UID type;
        EXPECT_TRUE(JobFactory::FindType(c.product, type));
        return type;
    }

    UID Submit(const JobTypeCase& c)
    {
        if (c.module)
            InstallModule(c);
        Fill(Expand("@/renderer.script").c_str(), Expand("append \"@/runs\" {args};" + c.script));
        Fill(Expand("@/merger.script").c_str(),
             Expand("append \"@/runs\" {args};" + c.mergeScript));

        OptionMap values = c.values;
        values.insert({{p_Executable, "@/renderer"},
                       {p_MergeExecutable, "@/merger"},
                       {p_Scene, "@/scene"},
                       {p_StartDirectory, "@"},
                       {p_CPUs, "1"}});
        for (auto& [name, value] : values)
            value = Expand(value);

        const auto job = LocalFarm::NewJob(TypeOf(c), values);
        EXPECT_TRUE(m_Farm.Client().Submit(job));
        return job->ID();
    }

    /// Returns a merge program that joins two files of one directory.
    Path CreateMergeProgram() const
    {
        const Path program = Expand("@/concatenate");
        Fill(program.c_str(), R"sh(#!/bin/sh
            left=${1#-source:} right=${2#-source:}
            [ "${left%/*}" = "${right%/*}" ] && cat "$left" "$right" >"${3#-target:}")sh");
        std::filesystem::permissions(program.c_str(), std::filesystem::perms::owner_all);
        return program;
    }

    vector<String> Runs() const
    {
        String runs = Content(Expand("@/runs").c_str());
        std::string text =
            runs.Replace(m_Directory, "@").Replace(m_Worker.Directory(), "~").c_str();
        text = std::regex_replace(text, std::regex(R"(~\S+/[RM][-\d]+_\S+)"), "PASS");
        text = std::regex_replace(text, std::regex(R"(~\S+\.txt)"), "LIST");
        text = std::regex_replace(text, std::regex("Slice_[0-9a-f]{8}_"), "Slice_ID_");
        return StringTokenizer(text, '\n').GetAll();
    }

    LocalFarm m_Farm;
    FarmProgram& m_Worker = m_Farm.AddProgram("PlonixEngine");
    const Path m_Directory = m_Farm.Directory() / "100%s done";
};

class JobTypes : public JobFarm, public testing::WithParamInterface<JobTypeCase> {};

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

TEST_F(JobFarm, AMergeFetchesThePassesOfAnotherWorker)
{
    const FarmProgram& other = m_Farm.StartWorker();
    const Path merge = CreateMergeProgram();

    // A pass takes a whole worker, and the first one lasts until the other worker has run one.
    const UID job = Submit({
        .name = "",
        .product = "Maxwell",
        .values =
            {{p_Repeat, "4"}, {p_CPUs, "0"}, {p_CheckImages, "0"}, {p_MergeExecutable, merge}},
        .script = "append {rest:-mxi:} {rest:-idcpu:} {env:PLONIX_UNIQUE_ID};"
                  "once first wait second; write second",
    });
    ASSERT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);

    vector<int> seeds;
    set<UID> workers;
    for (const String& pass : StringTokenizer(ContentsOf(Expand("@/scene.mxi")), '\n').GetAll()) {
        seeds.push_back(pass.Int());
        workers.emplace(pass.Mid(2));
    }
    EXPECT_THAT(seeds, testing::UnorderedElementsAre(0, 1, 2, 3));
    EXPECT_THAT(workers, testing::UnorderedElementsAre(m_Worker.ID(), other.ID()));
}

TEST_F(JobFarm, StoppedPassesAreMergedIntoTheOutput)
{
    const Path merge = CreateMergeProgram();
    const std::pair<const char*, const char*> cases[] = {
        {"", "pass\n"},
        {"once first exit 0;", "pass\npass\n"},
    };
    for (const auto& [complete, output] : cases) {
        std::filesystem::remove(Expand("@/hanging").c_str());
        const UID job = Submit({
            .name = "",
            .product = "Maxwell",
            .values =
                {{p_Repeat, "4"}, {p_CPUs, "0"}, {p_CheckImages, "0"}, {p_MergeExecutable, merge}},
            .script = "append {rest:-mxi:} pass;" + String(complete) + "write hanging; hang",
        });
        ASSERT_TRUE(WaitFor([&] { return File::Exists(Expand("@/hanging")); }));
        m_Farm.Client().SetParameter(job, p_Status, std::to_string(RepeatMerge::k_Merging));
        m_Farm.Client().Send(StopAllWorkMsg::Create(job, RepeatMerge::k_Stopped, String()));
        EXPECT_EQ(m_Farm.Client().AwaitEnd(job), RepeatMerge::k_Stopped);
        EXPECT_EQ(ContentsOf(Expand("@/scene.mxi")), output);
    }
}

TEST(PostJobValidation, ResubmitsMissingFramesUntilTheSameOnesAreMissingAgain)
{
    LocalFarm farm;
    farm.StartMaster();
    UID type;
    ASSERT_TRUE(JobFactory::FindType("Nuke", type));
    farm.Master().Stop();
    farm.Master().SetOption(type.ToString(), p_PostJobValidation, "on");
    farm.StartMaster();

    SimulatedEngine engine(farm.Address(), SimulatedEngine::Describe("node"));
    const auto writeImage = [&](const char* name) {
        Fill((farm.Directory() / name).c_str(), std::string(101, 'x'));
    };
    const auto finishNext = [&](const char* range) {
        const std::shared_ptr<Job> unit = engine.StartNext();
        EXPECT_EQ(unit->Get(p_SubRange), range);
        engine.Finish(*unit);
        EXPECT_EQ(farm.Client().AwaitEnd(unit->Parent()), JobStatus::PermanentlyFailed);
        return farm.Client().GetJob(unit->Parent())->Name();
    };

    writeImage("1.exr");
    farm.Client().Submit(LocalFarm::NewJob(type,
                                           {{p_Scene, "scene"},
                                            {p_Range, "1-3"},
                                            {p_PacketSize, "3"},
                                            {p_InitImageFormat, farm.Directory() / "%d.exr"}}));
    EXPECT_EQ(finishNext("1-3"), "Job");
    writeImage("2.exr");
    EXPECT_EQ(finishNext("2-3"), "Job - fix missing");
    EXPECT_EQ(finishNext("3"), "Job - fix missing - fix missing");
    EXPECT_TRUE(farm.Master().WaitForLog("Post-validation resubmit already failed"));
}

class Download : public JobFarm {
protected:
    UID SubmitDownload(const UID& server)
    {
        return Submit({
            .name = "",
            .product = "lft",
            .values = {{p_ServerID, server.ToString()}, {p_Source, m_Source}, {p_Target, m_Target}},
        });
    }

    /// Answers the next request to the test's client with the first `count` bytes of the content.
    std::unique_ptr<TCPSocket> Serve(size_t count)
    {
        auto socket = std::make_unique<TCPSocket>(m_Farm.Client().Await<FileRequestMsg>()->m_Peer);
        socket->BeginUsing();
        const std::string answer =
            Fields(0, m_Source, static_cast<int64>(m_Content.size())) + m_Content.substr(0, count);
        socket->Write(Bytes(answer.data()), static_cast<int>(answer.size()));
        return socket;
    }

    const Path m_Source = Expand("@/remote/image.exr");
    const Path m_Target = Expand("@/local/image.exr");
    const std::string m_Content = std::string(3'000'000, 'x') + "end";
};

TEST_F(Download, FetchesAFileThatAnotherWorkerShares)
{
    WriteFile(m_Source, m_Content);
    FarmProgram& owner = m_Farm.AddProgram("PlonixEngine");
    WriteFile(owner.Directory() / "user/PlonixEngine/FileServer.ini",
              "[File Server]\n" + UID(/*generate=*/true).ToString() + "=" + m_Source + "\n");
    m_Farm.StartWorker(owner);

    EXPECT_EQ(m_Farm.Client().AwaitEnd(SubmitDownload(owner.ID())), JobStatus::Complete);
    EXPECT_TRUE(ContentsOf(m_Target) == m_Content);
    EXPECT_TRUE(owner.WaitForLog("Serving '" + m_Source));
}

TEST_F(Download, WithoutATargetStaysInIncoming)
{
    const UID job = Submit({
        .name = "",
        .product = "lft",
        .values = {{p_ServerID, m_Farm.Client().ID().ToString()}, {p_Source, m_Source}},
    });
    Serve(m_Content.size()).reset();
    EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);

    std::vector<std::string> kept;
    using Entries = std::filesystem::recursive_directory_iterator;
    for (const auto& entry : Entries(m_Worker.Directory().c_str())) {
        if (entry.path().parent_path().filename() == "incoming")
            kept.push_back(Content(entry.path()));
    }
    EXPECT_EQ(kept, std::vector{m_Content});
}

TEST_F(Download, LeavesItsTargetAloneWhenStoppedOrCutOff)
{
    WriteFile(m_Target, "old");
    const UID job = SubmitDownload(m_Farm.Client().ID());

    const auto stalled = Serve(1000);
    ASSERT_TRUE(m_Worker.WaitForLog("Handling FileRequest from "));
    m_Farm.Client().Send(StopAllWorkMsg::Create(job, JobStatus::UserAborted, "Test"));
    EXPECT_TRUE(stalled->Poll(std::chrono::minutes(2))) << "the worker keeps the connection open";

    // The unit is started again after a stop, and after a failure.
    Serve(1000).reset();
    auto whole = Serve(m_Content.size());
    EXPECT_EQ(ContentsOf(m_Target), "old");
    whole.reset();

    EXPECT_EQ(m_Farm.Client().AwaitEnd(job), JobStatus::Complete);
    EXPECT_TRUE(ContentsOf(m_Target) == m_Content);
}

Product WithItsHelp(Product product)
{
    product.ExpandHelp();
    return product;
}

std::string BinaryForm(const Product& product)
{
    return Written([&](OutStream& out) { SSaveProduct(WithItsHelp(product), out); });
}

std::string Sorted(std::string bytes)
{
    std::ranges::sort(bytes);
    return bytes;
}

TEST(BuiltInProducts, SurviveTheirJSONFileAMessageAndTheDatabase)
{
    LocalFarm farm;
    ProductManager::ResetProducts();
    {
        const ModulesDirectory modules;
        std::filesystem::copy((farm.Master().ProgramFile().Branch() / "Modules").c_str(),
                              (File::GetAppDir() / "Modules").c_str());
        modules.InstallProducts();
    }
    map<UID, std::string> built;
    for (const UID& type : JobFactory::ListProducts()) {
        const Product product = WithItsHelp(*JobFactory::GetProduct(type));
        built[type] = BinaryForm(product);

        // Choices are the members of a JSON object, and so come back in another order.
        const auto loaded = SLoadProduct(SSaveProduct(product, /*readable=*/true));
        EXPECT_TRUE(Sorted(BinaryForm(*loaded)) == Sorted(built[type]))
            << product.Name() << " from JSON";
    }
    ASSERT_GE(built.size(), 19u);

    for (const char* source : {"a new master", "the database"}) {
        ProductManager::ResetProducts();
        FarmProgram& master = farm.StartMaster();
        ASSERT_THAT(JobFactory::ListProducts(), testing::SizeIs(built.size()));
        for (const auto& [type, form] : built) {
            const auto product = JobFactory::GetProduct(type);
            EXPECT_TRUE(BinaryForm(*product) == form) << product->Name() << " from " << source;
        }

        // The master saves its products only after a change.
        farm.Client().Send(ProductMsg::Create(JobFactory::GetProduct(k_GenericScriptType)));
        ASSERT_TRUE(master.WaitForLog("Saved products to: "));
        EXPECT_EQ(master.Stop(), 0);
    }
    EXPECT_THAT(farm.Master().Log(),
                testing::Not(testing::HasSubstr("Installing default products")));
}

}
