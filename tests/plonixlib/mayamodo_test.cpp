#include <gmock/gmock.h>
#include <plonix/commonvalues.h>
#include <plonix/engine.h>
#include <plonix/jobfile.h>
#include <plonix/modules.h>
#include <plonix/rendernames.h>

#include "modules/mayajob.h"
#include "modules/moduleloader.h"
#include "support/application.h"
#include "support/files.h"
#include "support/print.h"
#include "testmodules.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

constexpr const char* k_MayaSlices = "Maya (Single Frame)";
constexpr const char* k_ModoSlices = "Modo (Single Frame)";

/// Has the products of the shipped module file, and a program directory of its own.
class MayaAndModo : public testing::Test {
protected:
    MayaAndModo()
    {
        InstallJobClasses();
        LoadMaya(Content(Path(Program("fakerenderer")).Branch().c_str()
                         + std::string("/../../bin/Modules/Maya.ini")));
        ModoLoader.Load();
    }

    void LoadMaya(const std::string& moduleFile) const
    {
        m_Modules.Write("Maya.ini", moduleFile);
        ProductManager::ResetProducts();
        MayaLoader.Load();
    }

    static UID TypeOf(const String& product)
    {
        UID type;
        EXPECT_TRUE(JobFactory::FindType(product, type)) << product;
        return type;
    }

    /// Sets the values as a submission does. The renderer runs `script`.
    std::shared_ptr<Job> Submit(const String& product, OptionMap values,
                                const std::string& script = "") const
    {
        Fill(m_Renderer + ".script", script);
        if (!std::filesystem::exists(m_Renderer))
            std::filesystem::create_symlink(Program("fakerenderer"), m_Renderer);

        values.insert({{p_StartDirectory, m_Directory}, {p_OutputPath, m_Directory}});
        const auto job = JobFactory::CreateJob(TypeOf(product));
        job->SetID(UID("12345678-0000-0000-0000-000000000000"));
        job->Set(p_Executable, m_Renderer);
        for (const auto& [name, value] : values)
            EXPECT_TRUE(job->SetParameter(name, value)) << name.c_str();
        NameSlices(*job);
        return job;
    }

    static std::shared_ptr<Job> NextUnit(Job& job)
    {
        return job.GetDistributor().GetNextChildJob(job, Engine());
    }

    OptionMap Detect(const String& product, const String& name, const String& value) const
    {
        OptionMap values = {{name, value}};
        JobFactory::AutoDetect(TypeOf(product), name, values);
        return values;
    }

    /// Runs a Modo unit, and returns the commands that it sent after the first four.
    std::vector<std::string> ModoCommands(const String& product, OptionMap values) const
    {
        std::filesystem::remove(m_Directory + "/input");
        values.insert({{p_Scene, "\"/my scenes/100%d.lxo\""}, {p_CPUs, "3"}});
        const auto unit = NextUnit(*Submit(product, values, "input input app.quit"));
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), JobStatus::Complete);

        std::vector<std::string> commands;
        std::istringstream input(String(Content(m_Directory + "/input")).Replace("\r", "").c_str());
        for (std::string echo, line; getline(input, echo) && getline(input, line);) {
            EXPECT_EQ(echo, "@" + m_Directory + "/Utilities/ModoEvalEcho.pl " + line);
            commands.push_back(line);
        }

        commands.resize(std::max<size_t>(commands.size(), 4));
        EXPECT_THAT(std::span(commands).first(4),
                    ElementsAre("log.toConsole true", "log.toConsoleRolling true",
                                "scene.open {/my scenes/100%d.lxo}",
                                "pref.value render.threads 3"));
        return {commands.begin() + 4, commands.end()};
    }

    const ModulesDirectory m_Modules;
    const std::string m_Directory = File::GetAppDir();
    const std::string m_Renderer = m_Directory + "/my renderer";
};

TEST_F(MayaAndModo, CommandLinesKeepSpacesAndPercentSigns)
{
    const struct {
        const char* product;
        OptionMap values;
        const char* arguments;
    } cases[] = {
        {"Maya", {{p_Scene, "/a b/50%s.mb"}, {p_Range, "-2--2"}}, R"(-s -2 -e -2 "/a b/50%s.mb")"},
        {"Maya",
         {{p_Scene, "a.mb"},
          {p_Range, "1-3"},
          {p_PacketSize, "3"},
          {"Project", "/my project"},
          {p_SequenceBy, "0.25"},
          {"Extra", "-cam top"}},
         R"(-proj "/my project" -s 1.000 -e 3.755 -b 0.25 -rfs 1 -cam top a.mb)"},
        {"Maya",
         {{p_Scene, "a.mb"}, {p_Range, "1-2"}, {p_PacketSize, "3"}, {p_SequenceBy, "1.5"}},
         "-s 1.000 -e 2.505 -b 1.5 -rfs 1 a.mb"},
        {k_MayaSlices,
         {{p_Scene, "a.mb"},
          {"RenderRegion", "0 0 640 480"},
          {p_SliceImage, "2 2"},
          {"Extra", "-im shot"}}, // entered for another product
         "-im shot -reg 0 369 0 289 -im Slice_12345678_0-0 a.mb"},
        {"imgcvt",
         {{"InSequence", "a.#.tif"}, {"OutSequence", "b.@.png"}, {"Options", "-m"}, {p_Range, "7"}},
         "-m -r 7 a.#.tif b.@.png"},
        {"imgcvt",
         {{"InSequence", "/a b/a.#.tif"}, {"OutSequence", "\"/a b/b.#.png\""}, {p_Range, "7"}},
         R"( -r 7 "/a b/a.#.tif" "/a b/b.#.png")"},
        {"imgcvt",
         {{"InSequence", "/a b/a.#.tif"},
          {"OutSequence", "/a b/b.#.png"},
          {p_Range, "7"},
          {p_CommandString, "\"$(InSequence)\" $(outsequence)"}},
         R"("/a b/a.#.tif" "/a b/b.#.png")"},
        {"Modo", {{p_Scene, "a.lxo"}, {p_Range, "1"}}, "-dbon:noconfig"},
    };
    for (const auto& c : cases) {
        const auto unit = NextUnit(*Submit(c.product, c.values));
        Path executable;
        EXPECT_EQ(static_cast<ProcessJob&>(*unit).CreateCommandLine(executable),
                  String('"' + m_Renderer + "\" " + c.arguments));
        EXPECT_EQ(executable, m_Renderer.c_str());
    }
}

TEST_F(MayaAndModo, RefuseAnOptionThatWouldTakeInTheScene)
{
    const auto unit = NextUnit(*Submit("Maya", {{p_Range, "1"}, {"Extra", "-cam \"top view"}}));
    Path executable;
    EXPECT_THROW(static_cast<ProcessJob&>(*unit).CreateCommandLine(executable), Exception);
}

TEST_F(MayaAndModo, FractionalStepsExtendOnlyTheRenderersRange)
{
    const struct {
        const char* frames;
        const char* step;
        const char* expected;
    } cases[] = {
        {"1-3", "2", "1-3"},           {"1-3", "0", "1-3"},
        {"0", "0.1", "0.000-0.905"},   {"-5--3", "0.5", "-5.000--2.495"},
        {"1", "1e-30", "1.000-2.005"},
    };
    for (const auto& c : cases) {
        const auto job =
            Submit("Maya", {{p_Range, c.frames}, {p_PacketSize, "9"}, {p_SequenceBy, c.step}});
        EXPECT_EQ(job->GetParameterString(p_SubRange), c.frames);

        const auto unit = NextUnit(*job);
        EXPECT_EQ(unit->GetParameterString(p_SubRange), c.expected);
        unit->SetFinished();
        EXPECT_EQ(job->GetDistributor().ChildJobFinished(*job, *unit), c.frames);
    }
}

TEST_F(MayaAndModo, MayaTurnsCrashReportsOffUnlessTheEngineDecides)
{
    const auto job = Submit("Maya", {{p_CPUs, "4"}});
    const auto variables = [&] {
        Platform::TempEnvMap environment;
        job->PrepareEnvironment(environment);
        return Platform::GetEnv("MI_MAYA_BATCH_OPTIONS") + '|' + Platform::GetEnv("REPORTERROR")
            + '|' + Platform::GetEnv("MAYA_DEBUG_ENABLE_CRASH_REPORTING");
    };
    EXPECT_EQ(variables(), "NumThread=4;LogVerbosity=5|0|0");
    {
        Platform::TempEnvMap engine;
        engine.Set("REPORTERROR", "1");
        EXPECT_EQ(variables(), "NumThread=4;LogVerbosity=5|1|");
    }

    const String section = job->Type().ToString();
    PlonixApp::GetOptions().SetValue(section, p_ReportCrash, String("yes"));
    PlonixApp::GetOptions().SetValue(section, p_mrVerbosity, String());
    EXPECT_EQ(variables(), "NumThread=4||");
    PlonixApp::GetOptions().ClearSection(section);
}

TEST_F(MayaAndModo, MayaFindsImageNamesByTheProductsRules)
{
    LoadMaya("[11111111-0000-0000-0000-000000000000]\nName=Own\nCommandLine=x\n"
             "ImageCheck= Saved / (a/b); Wrote;\nImageNotStart=Debug\nImageNotEnd=failed\n");
    const MayaImageInfo rules(TypeOf("Own"));

    const std::pair<const char*, const char*> cases[] = {
        {"Saved x (a/b).iff (a/b) at last", "x (a/b).iff"},
        {"> Wrote \"/my out/x.iff\" ", "/my out/x.iff"},
        {" (a/b) Saved and Wrote x.iff", "x.iff"},
        {"Wrote", ""},
        {"Wrote scene.mb", ""},
        {"Debug: Wrote x.iff", ""},
        {"Wrote x.iff failed", ""},
    };
    for (const auto& [line, image] : cases)
        EXPECT_EQ(rules.FindImage(line), image) << line;
}

TEST_F(MayaAndModo, AMayaUnitCompletesOnlyIfItsImagesExist)
{
    const OptionMap frame = {{p_Range, "1"}};
    const OptionMap slice = {{p_SliceImage, "1 1"}};
    const struct {
        const char* script;
        bool completes;
        const char* product = "Maya";
    } cases[] = {
        {"write a.iff; out Finished Rendering a.iff.", true},
        {"out Finished Rendering b.iff.", false},
        {"out Maya: license was not obtained", false},
        {"write c.iff; out Finished Rendering c.iffe.; out Finished Rendering c.iffo.", true},
        {"write d.iffe; out Finished Rendering d.iffe.", false},
        {"out Error: UI commands can't be run in batch mode; exit 211", true},
        {"out Error: UI commands can't be run in batch mode; exit 211", false, k_MayaSlices},
        {"write e.iff; out Finished Rendering e.iff.; out Error: UI commands; exit 211", true,
         k_MayaSlices},
    };
    for (const auto& [script, completes, product] : cases) {
        const auto unit =
            NextUnit(*Submit(product, product == k_MayaSlices ? slice : frame, script));
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), completes ? JobStatus::Complete : JobStatus::Unsuccessful)
            << script;
        EXPECT_EQ(reports.Last(p_LastError).empty(), completes) << script;
    }
}

TEST_F(MayaAndModo, AnInterlacedMayaJobExpectsNoFieldsOfItsLaterFrames)
{
    const auto job = Submit("Maya", {{p_Range, "1-2"}, {p_PacketSize, "1"}});
    for (const std::string frame : {"1", "2"}) {
        const std::string image = "f." + frame + ".iff";
        Fill(m_Renderer + ".script",
             "out Finished Rendering " + image + "e.; out Finished Rendering " + image
                 + "o.; write " + image);
        const auto unit = NextUnit(*job);
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), JobStatus::Complete) << reports.Last(p_LastError);
        unit->SetStatus(JobStatus::Complete);
        EXPECT_TRUE(static_cast<RenderJob&>(*job).ReviewCompletedUnit(*unit).empty());
        EXPECT_EQ(job->Get(p_ImageFormat), m_Directory + "/f.%d.iff");
    }
}

TEST_F(MayaAndModo, SliceParametersDescribeAnySlice)
{
    const auto maya = [&](const char* region, const char* grid, const char* overlap) {
        return Submit(k_MayaSlices,
                      {{"RenderRegion", region}, {p_SliceImage, grid}, {p_Overlap, overlap}});
    };
    const auto even = maya("0 0 640 480", "2 2", "10");
    const auto uneven = maya("10 20 110 70", "3 1", "0");
    const auto modo = Submit(k_ModoSlices, {{p_SliceImage, "3 2"}});
    const auto withoutGrid =
        Submit(k_MayaSlices, {{"RenderRegion", "0 0 640 480"}, {p_Slices, "3"}});
    const auto modoWithoutGrid = Submit(k_ModoSlices, {{p_Slices, "4"}});
    const auto numbered = maya("0 0 640 480", "2 2", "10");
    numbered->Set(p_RegionName, "n_$(Slice)_$(slice.Pad:3)_$(Slices)");
    const auto ofEarlierVersion = maya("0 0 640 480", "2 2", "10");
    ofEarlierVersion->Clear(p_RegionName);

    const struct {
        const Job& job;
        const char* text;
        const char* expected;
    } cases[] = {
        {*even, "$(RegionStart:1), $(RegionEnd:1), $(RegionSize:1)", "0 x 0, 330 x 250, 330 x 250"},
        {*even, "$(regionstart:4), $(RegionEnd:4), $(RegionSize:4.Width)",
         "320 x 240, 640 x 480, 320"},
        {*even, "$(RegionStartPercent:2), $(RegionEndPercent:2), $(RegionSizePercent:2)",
         "0.5 x 0, 1 x 0.520833, 0.5 x 0.520833"},
        {*even, "$(RegionName:3) $(Slices) $(ImageSize)", "Slice_12345678_0-240 4 640 480"},
        {*ofEarlierVersion, "$(RegionName:3)", "Slice_0-240"},
        {*uneven, "$(RegionStart:3), $(RegionEnd:3), $(RegionSize:3)",
         "76 x 20, 110 x 70, 34 x 50"},
        {*uneven, "$(RegionStart:4), $(RegionEnd), $(RegionEndPercent)",
         "10 x 20, 110 x 70, 1 x 1"},
        {*numbered, "$(RegionName:1) $(RegionName:4)", "n_1_001_4 n_4_004_4"},
        {*withoutGrid, "$(RegionStart:1), $(RegionEnd:1)", "0 x 0, 640 x 210"},
        {*withoutGrid, "$(RegionStart:3), $(RegionEnd:3)", "0 x 320, 640 x 480"},
        {*modoWithoutGrid, "$(SliceStart:4), $(SliceEnd:4)", "0 x 0.75, 1 x 1"},
        {*modo, "$(SliceStart:1), $(SliceEnd:1)", "0 x 0, 0.343333 x 0.51"},
        {*modo, "$(SliceName:6), $(SliceEnd:6)", "Slice_12345678_0.666667-0.5, 1 x 1"},
        {*modo, "$(SliceStart:9), $(SliceEnd:-1)", "0 x 0, 1 x 1"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.job.FormatStringWithParameters(c.text), c.expected);
}

TEST_F(MayaAndModo, TheGridOfAJobFileDecidesTheNumberOfSlices)
{
    for (const String storedCount : {"", "Slices=2\n"}) {
        const Path path = m_Directory + "/job.ini";
        WriteFile(path,
                  "[" + UID(/*generate=*/true).ToString()
                      + "]\nType=Modo (Single Frame)\nSliceImage=3 1\n" + storedCount);
        const JobFile file(path, /*readNow=*/true, /*keepIDs=*/false);
        for (const char* start : {"0", "0.333333", "0.666667"}) {
            const auto unit = NextUnit(*file.front());
            ASSERT_TRUE(unit) << start << " with " << storedCount;
            EXPECT_EQ(unit->FormatStringWithParameters("$(SliceStart.X)"), start);
        }
    }
}

TEST_F(MayaAndModo, TheGridIsFixedOnceASliceHasStarted)
{
    const auto job = Submit(k_ModoSlices, {{p_SliceImage, "2 2"}});
    NextUnit(*job);
    job->SetParameter(p_SliceImage, "4 4");
    EXPECT_EQ(job->FormatStringWithParameters("$(SliceImage): $(Slices)"), "2 2: 4");
}

TEST_F(MayaAndModo, TheStitchRunsOnlyTheCompositeCommand)
{
    const auto job = Submit(k_ModoSlices, {{p_SliceImage, "2 1"}}, "input input app.quit");
    for (const char* note : {"Starting section [ 1, 1 ]: 0 x 0 - 0.51 x 1",
                             "Starting section [ 2, 1 ]: 0.5 x 0 - 1 x 1"}) {
        const auto slice = NextUnit(*job);
        const WorkReports reports(*slice);
        slice->SetStatus(slice->Execute());
        EXPECT_THAT(reports.Of(p_Note), testing::Contains(note));
        job->GetDistributor().ChildJobFinished(*job, *slice);
    }

    const auto stitch = NextUnit(*job);
    ASSERT_TRUE(stitch);
    const WorkReports reports(*stitch);
    EXPECT_EQ(stitch->Execute(), JobStatus::Complete);
    EXPECT_THAT(reports.Of(p_Note), ElementsAre("Stitching...", "No stitch command supplied"));

    Fill(m_Renderer + ".script", "append stitched {args}; exit 3");
    stitch->SetParameter(p_CompositeCommand, '"' + m_Renderer + "\" $(SliceName:1) $(SliceName:2)");
    EXPECT_EQ(stitch->Execute(), JobStatus::Unsuccessful);
    EXPECT_EQ(Content(m_Directory + "/stitched"), "Slice_12345678_0-0 Slice_12345678_0.5-0\n");
}

TEST_F(MayaAndModo, TheStitchedImageIsNotBesideATranslatedCopyOfTheScene)
{
    const Path scene = m_Directory + "/a.ma";
    WriteFile(scene, "Z:/show");
    Path::AddTranslation({{0, "Z:/show"}, {1, "/mnt/show"}});
    const FakeProgram engine(FakeProgram::k_Engine);
    const auto unit = NextUnit(*Submit(k_MayaSlices,
                                       {{p_Scene, scene},
                                        {p_TranslateSceneContents, "1"},
                                        {p_SliceImage, "1 1"},
                                        {"CompositeCommand", "join $(Scene.CutExtension).tif"}}));
    Path executable;
    const auto commandLine = [&] {
        return static_cast<ProcessJob&>(*unit).CreateCommandLine(executable);
    };
    EXPECT_THAT(commandLine().c_str(), HasSubstr((unit->GetJobLocalFolder() / "a.ma").c_str()));
    unit->Set("Slice", "0");
    EXPECT_EQ(commandLine(), "join " + m_Directory + "/a.tif");
    Path::RemoveAllTranslations();
}

TEST_F(MayaAndModo, ModoSendsItsCommandsInOrder)
{
    EXPECT_THAT(ModoCommands("Modo",
                             {{p_Range, "11-20"},
                              {p_PacketSize, "10"},
                              {"RenderOutputPath", "/my out"},
                              {"Extra", "extra $(Range)"},
                              {"PassGroup", "G"}}),
                ElementsAre("@ChangeRenderOutputPaths.pl \"/my out/\"", "extra 11-20",
                            "@ChangeRenderFrameRange.pl 11 20", "render.animation {*} group:{G}",
                            "app.quit"));
    EXPECT_THAT(
        ModoCommands(k_ModoSlices, {{p_SliceImage, "2 1"}, {"RenderOutputPath", "D:\\out"}}),
        ElementsAre("@ChangeRenderOutputPaths.pl D:\\out\\",
                    "@" + m_Directory + "/Utilities/ModoSliceFilename.pl Slice_12345678_0-0",
                    "select.item Render", "item.channel polyRender$region true",
                    "item.channel polyRender$regX0 0", "item.channel polyRender$regY0 0",
                    "item.channel polyRender$regX1 0.51", "item.channel polyRender$regY1 1",
                    "render.visible {*}", "app.quit"));
}

TEST_F(MayaAndModo, NoNameAddsAModoCommand)
{
    for (const char* name : {p_Scene, "PassGroup", "RenderOutputPath"}) {
        const auto unit = NextUnit(*Submit("Modo", {{p_Range, "1"}, {name, "a\napp.quit"}}));
        Path executable;
        EXPECT_THROW(static_cast<ProcessJob&>(*unit).CreateCommandLine(executable), Exception)
            << name;
    }
}

TEST_F(MayaAndModo, ModoTakesRenderCommandsFromAListOrAFile)
{
    Fill(m_Directory + "/commands", "one $(Range)\r\n\r\ntwo\r\n");
    Fill(m_Directory + "/empty", "");
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"a,b\\,c", {"a", "b,c"}},
        {m_Directory + "/commands", {"one 5", "", "two"}},
        {m_Directory + "/empty", {"render.animation {*}"}},
        {m_Directory, {"render.animation {*}"}},
    };
    for (auto [request, expected] : cases) {
        expected.insert(expected.begin(), "@ChangeRenderFrameRange.pl 5 5");
        expected.push_back("app.quit");
        EXPECT_THAT(ModoCommands("Modo", {{p_Range, "5"}, {"RenderCommands", request}}),
                    ElementsAreArray(expected));
    }
}

TEST_F(MayaAndModo, ASceneNamesItsJobAndProject)
{
    Fill(m_Directory + "/workspace.mel", "");
    Fill(m_Directory + "/my shots/workspace.mel", "");

    OptionMap values = Detect("Maya", "scene", '"' + m_Directory + "/my shots/scenes/a.mb\"");
    EXPECT_EQ(values[p_Name], "my shots: a");
    EXPECT_EQ(values["Project"], String(m_Directory + "/my shots"));

    for (const char* scene : {"b.ma", "C:\\x\\b.ma", "\\\\server\\share\\b.ma", "/none//x/b.ma"})
        EXPECT_EQ(Detect("Maya", p_Scene, scene), (OptionMap{{p_Name, "b"}, {p_Scene, scene}}));
    EXPECT_EQ(Detect("Modo", p_Scene, "\"/a b/my robot.lxo\"")[p_Name], "my robot");
}

TEST_F(MayaAndModo, AnImageBecomesTheConvertersSequence)
{
    for (const char* file : {"a.0010", "a.0011", "a.0012", "a.0013", "a.0015", "a.0999", "a.1000",
                             "a.1001", "b.999", "b.1000", "d.099", "d.100", "e-0999", "e-1000"})
        Fill(m_Directory + "/" + file + ".tif", "");

    const struct {
        const char* parameter;
        const char* image;
        const char* sequence;
        const char* range;
    } cases[] = {
        {"InSequence", "/a.0012.tif", "/a.#.tif", "10-13"},
        {"InSequence", "/a.1001.tif", "/a.#.tif", "999-1001"},
        {"InSequence", "/b.1000.tif", "/b.@.tif", "999-1000"},
        {"InSequence", "/b.007.tif", "/b.@@@.tif", "7"},
        {"InSequence", "/d.100.tif", "/d.@@@.tif", "99-100"},
        {"InSequence", "/e-1000.tif", "/e-#.tif", "999-1000"},
        {"OutSequence", "/a.12.tif", "/a.@.tif", ""},
        {"OutSequence", "/c.1001.tif", "/c.#.tif", ""},
        {"InSequence", "/v2.#.tif", "/v2.#.tif", ""},
        {"InSequence", "/100%/c.0007.tif", "/100%/c.#.tif", "7"},
        {"InSequence", "/v2/still.tif", "/v2/still.tif", "1"},
        {"InSequence", "/a_v002.tif", "/a_v002.tif", "1"},
        {"InSequence", "/a_20260110123000.tif", "/a_20260110123000.tif", "1"},
        {"OutSequence", "/still.tif", "/still.tif", ""},
    };
    for (const auto& c : cases) {
        OptionMap values = Detect("imgcvt", c.parameter, m_Directory + c.image);
        EXPECT_EQ(values[c.parameter], String(m_Directory + c.sequence));
        EXPECT_EQ(values[p_Range], c.range) << c.image;
    }
}

TEST_F(MayaAndModo, TheModuleFileDefinesTheMayaProducts)
{
    LoadMaya("[11111111-0000-0000-0000-000000000000]\nName=Own\nShortcuts=a, b\nCommandLine=x\n"
             "SingleImage=yes\nErrorStarts=Oops\nExtra=-cam, missing\nOverrideDefault=Overlap=7\n"
             "[22222222-0000-0000-0000-000000000000]\nCommandLine=x\n"
             "[33333333-0000-0000-0000-000000000000]\nName=Idle\n"
             "[FDAE3386-7A20-460D-9795-A1ADF0F8A841]\nName=Other\nOverrideDefault=Executable=x\n"
             "[-cam]\nType=Text\n");
    EXPECT_THAT(JobFactory::ListProducts(), testing::SizeIs(2));
    EXPECT_THAT(Logged(), HasSubstr("} has no name... ignoring"));
    EXPECT_THAT(Logged(), HasSubstr("} has no command line... ignoring"));
    EXPECT_EQ(SGetProductOption(TypeOf("imgcvt"), p_Executable), "imgcvt");

    const auto own = JobFactory::GetProduct(TypeOf("b"));
    EXPECT_EQ(own->Class(), "Maya (Single)");
    EXPECT_EQ(own->FindParam(p_ErrorStarts)->GetDefault(), "Oops");
    EXPECT_EQ(own->FindParam(p_Overlap)->GetDefault(), "7");
    EXPECT_EQ(own->FindParam("Extra")->GetSubParamCount(), 1u);
    EXPECT_FALSE(own->FindParam(p_Range));

    std::filesystem::remove(m_Directory + "/Modules/Maya.ini");
    ProductManager::ResetProducts();
    MayaLoader.Load();
    EXPECT_THAT(JobFactory::ListProducts(), testing::IsEmpty());
    EXPECT_THAT(Logged(), HasSubstr("Unable to load Maya module initialization file"));
}

TEST_F(MayaAndModo, ANewProductHasTheRequestedClass)
{
    for (const ModuleLoader* loader : {&MayaLoader, &ModoLoader}) {
        for (const ModuleLoader::JobClass& jobClass : loader->classes)
            EXPECT_EQ(loader->Create(jobClass.name)->Class(), jobClass.name);
    }
}

}
}
