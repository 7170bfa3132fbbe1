// After Effects, Nuke, 3ds Max and mental ray, and the loader that they share.

#include <gmock/gmock.h>
#include <plonix/framepattern.h>
#include <plonix/rendernames.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

#include "support/application.h"
#include "support/files.h"
#include "support/print.h"
#include "testmodules.h"

namespace test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::StartsWith;

using ApplicationJobs = BuiltInJobs;

TEST_F(ApplicationJobs, BuildTheirRenderersArguments)
{
    const struct {
        const char* product;
        OptionMap values;
        const char* arguments;
    } cases[] = {
        {"AE", {}, "AERender|-project|/a b/%s|-v|ERRORS_AND_PROGRESS"},
        {"AE",
         {{p_Executable, "\"/my bin/ae\""},
          {"Comp", "My Comp"},
          {p_SubRange, "101-110"},
          {"Extra", "-mp"}},
         "/my bin/ae|-project|/a b/%s|-comp|My Comp|-s|101|-e|110|-v|ERRORS_AND_PROGRESS|-mp"},

        {"Nuke", {{"InteractiveLicense", "yes"}, {"Verbose", "no"}}, "nuke|-x|-m|8|--|/a b/%s"},
        {"Nuke",
         {{"WriteNode", "W 1"}, {"Extra", "-c 4G"}, {"argv", "x y"}, {p_SubRange, "-5--3"}},
         "nuke|-X|W 1|-c|4G|-m|8|-V|--|/a b/%s|x|y|-5,-3"},

        {"max", {{"NthFrame", "-1"}}, "3dsmaxcmd|-rfw:0|-v:5|/a b/%s"},
        {"max",
         {{"Extra", "-rfw:1"},
          {"TimeLimits", "-waitLoad:5"},
          {"NthFrame", "3"},
          {"WorkPath", "/w p"},
          {"PathFile", "/p f.mxp"},
          {p_SubRange, "1-9"}},
         "3dsmaxcmd|-rfw:1|-waitLoad:5|-nthFrame:3|-workPath:/w p|-pathFile:/p f.mxp|-start:1|"
         "-end:9|-v:5|/a b/%s"},
        {"max single",
         {{p_Slices, "4"}, {p_Slice, "3"}, {"WorkPath", "/w p"}},
         "3dsmaxcmd|-workPath:/w p|-rfw:0|-strip:4,10,3|-v:5|/a b/%s"},
        {"max1",
         {{p_Slices, "4"}, {p_Slice, "0"}, {"Overlap", "2"}},
         "3dsmaxcmd|-rfw:0|-stitch:4,2|-v:5|/a b/%s"},

        {"MR",
         {{p_SubRange, "5-7"}, {"Extra", "-trace no"}},
         "ray|-verbose|on|-threads|8|-trace|no|-render|5|7|1|/a b/%s"},
        {"MR",
         {{p_SubRange, "-1-1"}, {"SceneNameFormat", "/a b/%s.%02d.mi"}},
         "ray|-verbose|on|-threads|8|/a b/%s.-1.mi|/a b/%s.00.mi|/a b/%s.01.mi"},
    };
    for (auto c : cases) {
        c.values.insert({{p_Scene, "/a b/%s"}, {p_CPUs, "8"}, {p_TranslateSceneContents, "no"}});
        EXPECT_EQ(ArgumentsOf(*UnitOf(c.product, c.values)), c.arguments);
    }
}

TEST_F(ApplicationJobs, NukeSeesTheDirectoriesOfATranslatedScript)
{
    const FakeProgram engine{FakeProgram::k_Engine};
    const Path script = Write("sh 010/comp/a.nk", "Z:/show");
    Path::AddTranslation({{0, "Z:"}, {1, "/mnt"}});
    const auto unit = UnitOf("Nuke", {{p_Scene, script}});
    EXPECT_THAT(ArgumentsOf(*unit), testing::EndsWith(script));
    EXPECT_EQ(unit->GetParameterString(p_Scene), unit->GetJobLocalFolder() / "a.nk");
    Path::RemoveAllTranslations();
}

TEST_F(ApplicationJobs, PassEveryFileNameUnchanged)
{
    const std::pair<const char*, String> k_Names[] = {
        {R"(/5" disks/a.scene)", R"(/5" disks/a.scene)"},
        {R"(/a"b)", R"(/a"b)"},
        {R"(C:\my scenes\)", R"(C:\my scenes\)"},
        {"/a\tb", "/a\tb"},
        {R"("/a b")", "/a b"},
        {R"(/a \"b\")", R"(/a "b")"},
        {R"("C:\my scenes\")", R"(C:\my scenes\)"},
        {R"(C:\my \"scenes\)", R"(C:\my \"scenes\)"},
    };
    for (const char* product : {"AE", "Nuke", "max", "MR"}) {
        for (const auto& [name, argument] : k_Names) {
            Path executable;
            const String line =
                UnitOf(product,
                       {{p_Scene, name}, {p_SubRange, "1-2"}, {p_TranslateSceneContents, "no"}})
                    ->CreateCommandLine(executable);
            EXPECT_THAT(SplitCommand(line), Contains(argument)) << line;
        }
    }
}

TEST_F(ApplicationJobs, RefuseAnOptionWithAnOpenQuote)
{
    const struct {
        const char *product, *option, *label;
    } k_Options[] = {
        {"AE", "Extra", "Render Overrides"},  {"Nuke", "Extra", "Render Overrides"},
        {"Nuke", "argv", "argv Arguments"},   {"max", "Extra", "Render Overrides"},
        {"max", "TimeLimits", "Time Limits"}, {"MR", "Extra", "Render Overrides"},
    };
    for (const auto& [product, option, label] : k_Options) {
        const auto unit = UnitOf(product, {{p_Scene, "s"}, {option, R"(-a "b)"}});
        EXPECT_EQ(ErrorOf(*unit),
                  SFormat("\"%s\" contains a double quote that is not closed", label));
    }
}

TEST_F(ApplicationJobs, AScriptReceivesEachValueUnchanged)
{
    const auto unitOf = [](const String& command, const String& note) {
        return UnitOf("Script", {{"Command", command}, {p_Note, note}});
    };
    const struct {
        const char* note;
        const char* command;
        vector<String> arguments;
    } cases[] = {
        {R"(5" disk)", "sh \"$(Note)\" -f 3", {"sh", R"(5" disk)", "-f", "3"}},
        {R"(5" disk)", "sh $(Note.Enquote) -f 3", {"sh", R"(5" disk)", "-f", "3"}},
        {R"(C:\a b\)", "sh \"$(Note)\" -f 3", {"sh", R"(C:\a b\)", "-f", "3"}},
        {R"("/a b")", "sh \"$(Note)\" $(Note)", {"sh", "/a b", "/a b"}},
        {R"(/a \"b\")", "sh \"$(Note)\" -f 3", {"sh", R"(/a "b")", "-f", "3"}},
        {R"("a b" c)",
         "sh -c \"echo \\\"x y\\\" $(Note)\" $(Note)",
         {"sh", "-c", R"(echo "x y" "a b" c)", "a b", "c"}},
        {"a b", "sh \"$(Note.Enquote)\\\"$(Note.Enquote)\"", {"sh", R"(a b"a b)"}},
        {R"(o["Cube"].hidden=1)",
         "sh -x \"$(Note)\" \"-e=$(Note)\"",
         {"sh", "-x", R"(o["Cube"].hidden=1)", R"(-e=o["Cube"].hidden=1)"}},
        {R"("a" or "b")", "sh \"$(Note)\"", {"sh", R"("a" or "b")"}},
        {R"("/a")", "sh \"-e=$(Note)\"", {"sh", "-e=/a"}},
        {R"("/a b")", "sh -c \"cp $(Note) .\"", {"sh", "-c", R"(cp "/a b" .)"}},
        {"", "sh $$$$1 \"$(Note)\"", {"sh", "$1", ""}},
        {"", "$(Note)", {}},
    };
    for (const auto& c : cases) {
        Path executable;
        EXPECT_EQ(SplitCommand(unitOf(c.command, c.note)->CreateCommandLine(executable)),
                  c.arguments);
    }
    EXPECT_THAT(ErrorOf(*unitOf("sh $(Note) -f 3", "5\" disk")), StartsWith("\"Note\" contains"));
    EXPECT_THAT(ErrorOf(*unitOf("sh \"a b -f 3", "")), StartsWith("The command contains"));
}

TEST_F(ApplicationJobs, NukeTakesItsLicenseFromTheEngine)
{
    const String section = TypeOf("Nuke").ToString();
    PlonixApp::GetOptions().SetValue(section, "InteractiveLicense", true);
    PlonixApp::GetOptions().SetValue(section, "Verbose", false);
    const auto unit =
        UnitOf("Nuke", {{p_Scene, "s"}, {p_CPUs, "1"}, {"Verbose", "Engine Default"}});
    EXPECT_EQ(ArgumentsOf(*unit), "nuke|-x|-i|-m|1|--|s");
    PlonixApp::GetOptions().ClearSection(section);
}

TEST_F(ApplicationJobs, ReadImagesAndErrorsFromTheOutput)
{
    const struct {
        const char* product;
        const char* imageFormat;
        vector<String> lines;
        std::vector<std::string> images;
        bool error = false;
    } cases[] = {
        {"AE",
         "",
         {"PROGRESS:  0:00:00:00 (1): 2 Seconds", "PROGRESS: Output To: /one/[#].exr",
          "PROGRESS:  Output To: /empty/[].exr", "Progress:  OUTPUT to: /5%d/[v1]/Shot_[####].exr",
          "PROGRESS:  Output To: /late/[#].exr", "PROGRESS:  0:00:00:04 (5): 2 Seconds",
          "PROGRESS:  (6): 2 Seconds", "PROGRESS:  0:00:00:06 (7): soon",
          "PROGRESS:  0:00:00:07 (8): 1 Min, 2 Sec"},
         {"/5%d/[v1]/Shot_0105.exr", "/5%d/[v1]/Shot_0108.exr"}},
        {"AE",
         "/o/%d.exr",
         {"PROGRESS:  Output To: /other/[#].exr", "PROGRESS:  0:00:00:04 (5): 2 Seconds"},
         {"/o/105.exr"}},
        {"AE", "", {"aerender ERROR: No comp was found"}, {}, true},

        {"Nuke",
         "",
         {"Writing /o\\it took a.exr took 2.5 seconds", "Writing /o\\it took a.exr took 3 seconds",
          "Writing /o/b.exr 2 seconds", "Writing /o/c.exr took long"},
         {"/o/it took a.exr"}},
        {"Nuke", "", {"Writing /o/a.exr ERROR: disk full took 1 seconds"}, {}, true},

        {"max", "", {"Frame 7 assigned"}, {}},
        {"max",
         "/o/a%04d.tga;/o/a%d.tga;/o/z%d.tga",
         {"12:00  Frame  7  assigned", " assigned Frame 8"},
         {"/o/a0007.tga", "/o/z7.tga"}},
        {"max", "/o/%d", {"Error: Frame 7 assigned"}, {"/o/7"}, true},

        {"MR",
         "",
         {"short", "RC   0.2  progr: begin frame 7",
          "PHEN 0.2  progr: writing image file (rgba) 00 my (1).tif (frame 7)",
          "PHEN 0.2  progr: writing image file (rgba) 00 /o/b.tif",
          "PHEN 0.2  progr: writing image file /out/c.0001.tif (frame 1)",
          "PHEN 0.2  progr: writing image file short (1).tif (frame 1)"},
         {"/start/my (1).tif", "/o/b.tif", "/out/c.0001.tif", "/start/short (1).tif"}},
        {"MR",
         "/o/a.%03d.tif",
         {"RC   0.2  progr: begin intersection preprocessing", "RC   0.2  progr: begin frame 7",
          "RC   0.2  progr: begin scene preprocessing for frame -7"},
         {"/o/a.007.tif", "/o/a.-07.tif"}},
        {"MR", "/o/%d", {"RC   0.2  progr: begin fatal: 7"}, {}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.lines[0].c_str());
        const auto unit = UnitOf(c.product,
                                 {{p_ImageFormat, c.imageFormat},
                                  {p_DetectedFormats, ""},
                                  {p_SubRange, "101-110"},
                                  {p_ImageDir, "/images"},
                                  {p_StartDirectory, "/start"}});
        const WorkReports reports(*unit);
        for (const String& line : c.lines)
            unit->ProcessLine(line);
        EXPECT_THAT(reports.Of(p_ImageFile), ElementsAreArray(c.images));
        EXPECT_EQ(!reports.Of(p_LastError).empty(), c.error);
    }
}

TEST_F(ApplicationJobs, MaxExpectsNoImagesForTheFramesThatItSkips)
{
    for (const char* image : {"1.tga", "3.tga"})
        Write(image, std::string(101, 'x'));
    OptionMap values = {{p_ImageFormat, FramePattern::Escape(m_Directory) + "/%d.tga"},
                        {p_SubRange, "1-4"}};
    for (const auto& [nth, status] :
         {std::pair{"1", JobStatus::Unsuccessful}, {"2", JobStatus::Complete}}) {
        values["NthFrame"] = nth;
        const auto unit = UnitOf("max", values);
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->CheckResult(0), status);
    }
}

TEST_F(ApplicationJobs, MaxExpectsAnImageOnlyFromTheStitchOfItsStrips)
{
    for (const auto& [slice, status] :
         {std::pair{"0", JobStatus::Unsuccessful}, {"1", JobStatus::Complete}}) {
        const auto unit = UnitOf(
            "max single", {{p_ImageFormat, "/missing.png"}, {p_Slices, "4"}, {p_Slice, slice}});
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->CheckResult(0), status);
    }
}

TEST_F(ApplicationJobs, MaxGivesALocalSceneTheDirectoriesOfTheOriginal)
{
    const Path scene = Write("scenes/a.max", "scene");
    Write("scenes/maps/wood.tif");
    std::filesystem::create_directory_symlink("..", (m_Directory / "scenes/maps/up").c_str());
    const Path own = Write("own.mxp", "[BitmapDirs]\nDir2=/two\nDir10=/ten\n[Other]\nKey=kept\n");
    const auto unit = UnitOf("max", {{p_Scene, scene}, {"PathFile", own}, {"CopyLocally", "yes"}});
    const Path copy = unit->CopyLocally(scene);
    const Path local = copy.Branch() / "Paths.mxp";
    const auto argumentsWith = [&](const Path& pathFile) {
        return "3dsmaxcmd|-pathFile:" + pathFile + "|-rfw:0|-v:5|" + copy;
    };

    unit->Set("LocalPathFile", "no");
    EXPECT_EQ(ArgumentsOf(*unit), argumentsWith(own));
    EXPECT_FALSE(File::Exists(local));

    unit->Clear("LocalPathFile");
    EXPECT_EQ(ArgumentsOf(*unit), argumentsWith(local));
    IniFile written(local);
    vector<String> directories;
    for (const auto& [key, directory] : written.GetSection("BitmapDirs"))
        directories.push_back(key + '=' + String(directory).Replace(m_Directory, ""));
    EXPECT_THAT(directories,
                ElementsAre("Dir0=/scenes", "Dir1=/scenes/maps", "Dir10=/ten",
                            "Dir2=/scenes/maps/up", "Dir3=/two", "Dir4=/ten"));
    EXPECT_EQ(written.GetValue("Other", "Key", String()), "kept");

    WriteFile(local, "reused");
    ArgumentsOf(*unit);
    EXPECT_EQ(Content(local.c_str()), "reused");

    // The clock of the file server is behind.
    auto saved = std::filesystem::last_write_time(own.c_str()) - std::chrono::minutes(1);
    std::filesystem::remove(own.c_str());
    ArgumentsOf(*unit);
    for (const char* directory : {"/two", "/three"}) {
        WriteFile(own, std::string("[BitmapDirs]\nDir1=") + directory);
        std::filesystem::last_write_time(own.c_str(), saved += std::chrono::seconds(1));
        ArgumentsOf(*unit);
        EXPECT_THAT(Content(local.c_str()), testing::HasSubstr(directory));
    }

    std::filesystem::remove(local.c_str());
    std::filesystem::create_directory(local.c_str());
    std::filesystem::remove(own.c_str());
    EXPECT_EQ(ArgumentsOf(*unit), argumentsWith(own)) << "the local file cannot be written";
}

TEST_F(ApplicationJobs, AnotherCompositionRenamesTheJobAndForgetsTheImageFormat)
{
    OptionMap values = Detect("AE", "scene", {{p_Scene, R"("X:\my shots\shot 10.aep")"}});
    EXPECT_EQ(values[p_Name], "shot 10");

    values["Comp"] = "Main";
    values[p_ImageFormat] = "%d.exr";
    EXPECT_EQ(Detect("AE", p_Priority, values), values);

    values = Detect("AE", "Comp", values);
    EXPECT_EQ(values[p_Name], "shot 10: Main");
    EXPECT_EQ(values[p_ImageFormat], "");
}

TEST_F(ApplicationJobs, ReadTheRangeFromTheScene)
{
    const struct {
        const char* product;
        const char* scene; // null if there is no file
        const char* range;
        const char* imageFormat = "";
    } cases[] = {
        {"Nuke", "Root {\r\n first_frame 1001\r\n first_frame 5\n last_frame 1100", "1001-1100"},
        {"Nuke", "last_frame 50\n", "1-50"},
        {"Nuke", "Root {\n last_frame 250\n}\nRead {\n first_frame 1001\n}\n", "1-250"},
        {"Nuke", "Window {\n}\nRoot {\n first_frame 7\n last_frame 9\n}", "7-9"},
        {"Nuke", "last_frame 3\nfirst_frame 7\n", "7"},
        {"Nuke", nullptr, "unchanged"},
        {"MR",
         "output \"tif\" \"5% /a.1001.tif\"\noutput \"b.1002.tif\"\noutput \"a.0007.tif\"\n"
         "output a.8.tif\noutput = \"a.9.tif\"\noutput \"a.tif\"\ninput \"a.10.tif\"\n",
         "7,1001-1002", "5%% /a.%04d.tif"},
        {"MR",
         "output \"sh.1001.L1.tif\"\noutput \"sh.1001.L2.tif\"\noutput \"sh.1002.v001.tif\"\n",
         "1001-1002", "sh.%04d.L1.tif"},
        {"MR", "output \"sh.20260110.beauty0001.jp2\"\n", "1", "sh.20260110.beauty%04d.jp2"},
        {"MR", "camera \"c\"\n\toutput \"tif\" \"shot.0003.tif\"\n", "3", "shot.%04d.tif"},
        {"MR", "render\noutput \"/show3/hero.tif\"\noutput \"hero_v002.tif\"\n", ""},
        {"MR", nullptr, "unchanged"},
        {"max", nullptr, "unchanged"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.product) + ' ' + c.range);
        const Path scene = c.scene ? Write("shot 1.x", c.scene) : m_Directory / "none/shot 1.x";
        const OptionMap before = {{p_Scene, scene.Enquote()}, {p_Range, "unchanged"}};
        EXPECT_EQ(Detect(c.product, p_Priority, before), before);

        OptionMap values = Detect(c.product, p_Scene, before);
        EXPECT_EQ(values[p_Name], "shot 1");
        EXPECT_EQ(values[p_Range], c.range);
        EXPECT_EQ(values[p_ImageFormat], c.imageFormat);
    }
}

TEST_F(ApplicationJobs, AnEmptySceneHasNoRange)
{
    for (const char* product : {"Nuke", "MR", "max"})
        EXPECT_EQ(Detect(product, p_Scene, {{p_Range, "3-4"}})[p_Range], "3-4") << product;
}

TEST_F(ApplicationJobs, MentalRayRendersTheNumberedScenesThatItFinds)
{
    Write("shot0006.mi");
    Write("shot0008.mi");
    const Path scene = Write("shot0007.mi", "output \"/o/a.07.tif\"\n");

    OptionMap values = Detect("MR", p_Scene, {{p_Scene, scene}});
    EXPECT_EQ(values[p_Name], "shot");
    EXPECT_EQ(values[p_Range], "6-8");
    EXPECT_EQ(values[p_ImageFormat], "/o/a.%02d.tif");

    values[p_SubRange] = "7";
    EXPECT_EQ(UnitOf("MR", values)->GetParameterString("actualscene"), scene.Enquote());

    values[p_Scene] = Write("lone0001.mi");
    EXPECT_EQ(Detect("MR", p_Scene, values)["SceneNameFormat"], "");

    values[p_Scene] = Write("shot0007.mi", "output \"a.01.tif\"\noutput \"a.02.tif\"\n");
    values = Detect("MR", p_Scene, values);
    EXPECT_EQ(values["SceneNameFormat"], "") << "a file with several frames is a whole scene";
    EXPECT_EQ(values[p_Range], "1-2");

    values[p_Scene] = Write("shot0007.mi", "output \"a_7_L1.tif\"\noutput \"a_7_L2.tif\"\n");
    values = Detect("MR", p_Scene, values);
    EXPECT_EQ(values[p_Range], "6-8") << "layers of one frame";
    EXPECT_EQ(values[p_ImageFormat], "a_%01d_L1.tif");
}

TEST_F(ApplicationJobs, MaxAsksItsRendererForTheRange)
{
    const Path scene = Write("my scene.max");
    const Path renderer = m_Directory / "renderer";
    std::filesystem::create_symlink(Program("fakerenderer"), renderer.c_str());
    const Path runs = Path(NewDirectory()) / "runs";
    const String append = "append \"my scene.xml\" ";

    const std::pair<String, const char*> cases[] = {
        {append + "<FirstFrame>0</FirstFrame>;" + append + "<x>;" + append + "<lastframe>100<",
         "0-100"},
        {append + "<lastFrame>9", ""},
        {"once tried exit 1;" + append + "<firstFrame>5", "5"},
    };
    for (const auto& [script, range] : cases) {
        WriteFile(runs, "");
        Write("renderer.script", "append " + runs + " {cwd}|{1}|{2}|;" + script);
        OptionMap values = Detect("max", p_Scene, {{p_Scene, scene}, {p_Executable, renderer}});
        EXPECT_EQ(values[p_Range], range);

        const String run = Content(runs.c_str());
        EXPECT_TRUE(run.Contains("|-writeJobFile|" + scene + '|')) << run;
        EXPECT_FALSE(File::Exists(run.LeftFirst("|"))) << "the temporary directory remains";
    }

    OptionMap values = Detect("max", p_Scene, {{p_Scene, scene}, {p_Executable, "/missing"}});
    EXPECT_EQ(values[p_Name], "my scene");
    EXPECT_FALSE(values.contains(p_Range));
}

TEST_F(ApplicationJobs, AModuleFileChangesAndAddsProducts)
{
    const size_t builtIn = JobFactory::ListProducts().size();
    m_Modules.Write("AfterEffects.ini", R"(
[ef7f0373-3542-4d1d-80d0-bb8599fa4c63]
Name = Renamed
[Notes]
Name = Ignored
)");
    m_Modules.Write("Max.ini", R"(
[11111111-2222-3333-4444-555555555555]
SplitFrame = yes
Name = Strips
Alias = first, "second, too"
DefaultEnabled = no
Executable = /opt/max
OverrideDefault = Overlap=3
OverrideFlags = WorkPath=Required,JobParameter
)");
    Reinstall();

    EXPECT_EQ(JobFactory::ListProducts().size(), builtIn + 1);
    EXPECT_EQ(JobFactory::GetProduct(TypeOf("AE"))->Name(), "Renamed");

    const auto strips = JobFactory::GetProduct(TypeOf("Strips"));
    EXPECT_THAT(strips->GetAliases(), testing::UnorderedElementsAre("first", "\"second, too\""));
    EXPECT_FALSE(strips->DefaultEnabled());
    EXPECT_TRUE(strips->FindParam("WorkPath")->IsRequired());
    EXPECT_EQ(ArgumentsOf(*UnitOf("Strips", {{p_Scene, "s"}, {p_Slices, "2"}, {p_Slice, "1"}})),
              "/opt/max|-rfw:0|-strip:2,3,1|-v:5|s");
}

TEST_F(ApplicationJobs, AResetReloadsTheModuleFileOfALiveJob)
{
    const String module = "[Module]\nID=22222222-3333-4444-5555-666666666666\nName=";
    m_Modules.Write("Own.ppx", module + "Old");
    Reinstall();
    auto job = JobFactory::CreateJob(TypeOf("Old"));

    m_Modules.Write("Own.ppx", module + "New");
    ProductManager::RemoveProduct(UID::Null);
    EXPECT_EQ(TypeOf("New"), job->Type());
    job.reset();
    EXPECT_TRUE(TypeOf("New"));
}

TEST_F(ApplicationJobs, AnEditorGetsANewProductOfTheClassThatItNames)
{
    const auto create = [](const char* className) {
        CreateDefaultProductEvt event;
        event.className = className;
        event.Trigger();
        return event.product;
    };
    for (const char* name :
         {"After Effects", "Nuke", "mental ray", "3DS Max (Sequence)", "3DS Max (Single)"}) {
        const auto product = create(name);
        ASSERT_TRUE(product) << name;
        EXPECT_EQ(product->Class(), name);
        EXPECT_NE(product->GetType(), create(name)->GetType());
        EXPECT_FALSE(JobFactory::GetProduct(product->GetType()));
    }
    EXPECT_FALSE(create("after effects"));
}

}
}
