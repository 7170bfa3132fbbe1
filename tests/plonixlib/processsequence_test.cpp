#include <gmock/gmock.h>
#include <plonix/engine.h>
#include <plonix/mergenames.h>
#include <plonix/modules.h>
#include <plonix/productevents.h>
#include <plonix/renderjob.h>
#include <support/application.h>
#include <support/print.h>

#include "plonixlib/testmodules.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

class ModuleFile : public testing::Test {
protected:
    /// Installs a module with a new ID. `text` continues its "Module" section.
    UID Install(const std::string& text)
    {
        const UID type(/*generate=*/true);
        m_Modules.Write(type.ToString() + ".ppx", "[Module]\nID=" + type.ToString() + "\n" + text);
        m_Modules.InstallProducts();
        return type;
    }

    std::shared_ptr<RenderJob> UnitOf(const UID& type, const OptionMap& values)
    {
        m_Job = NewJob(type, values);
        return std::static_pointer_cast<RenderJob>(
            m_Job->GetDistributor().GetNextChildJob(*m_Job, Engine()));
    }

    ModulesDirectory m_Modules;
    std::shared_ptr<Job> m_Job;
};

TEST_F(ModuleFile, DescribesAProduct)
{
    const auto product = JobFactory::GetProduct(Install(R"(Name=Tracer
Help=Traces rays
Shortcut=trace, rt
DefaultEnabled=no
Command=-i $(Scene)
ErrorDetectPosition=yes
[PrimaryParameters]
b=Second
a=First
c=Missing
d=FIRST
[SecondaryParameters]
a=Last
[First]
Type=Int
[Second]
Type=File
RealName=Output
[Last]
Type=Whatever
[ErrorText]
2=Fatal
1=Error
3=" not found
4=Cannot open "
[ErrorIgnore]
1=Skipped ";Retrying
[SuccessText]
1=Done
[OverrideFilters]
Scene=*.trace
[OverrideFlags]
Scene=Advanced, Unknown,Parameter
Range=
Unknown=Required
[OverrideDefaults]
SuccessTexts=Finished
[FindLatestExecutable]
LinuxExe=tracer
)"));
    ASSERT_TRUE(product);
    EXPECT_EQ(product->Name(), "Tracer");
    EXPECT_EQ(product->ShortHelp(), "Traces rays");
    EXPECT_THAT(product->GetAliases(), ElementsAre("rt", "trace"));
    EXPECT_FALSE(product->DefaultEnabled());

    vector<String> order;
    const set<String> interesting = {"Priority", "First",         "Output",
                                     "Scene",    "CommandString", "Last"};
    for (size_t i = 0; i < product->GetParamCount(); ++i) {
        if (interesting.contains(product->GetParam(i)->GetName()))
            order.push_back(product->GetParam(i)->GetName());
    }
    EXPECT_THAT(order,
                ElementsAre("Priority", "First", "Output", "Scene", "CommandString", "Last"));

    const OptionMap defaults = {{"CommandString", "-i $(Scene)"},
                                {"ErrorDetectPosition", "1"},
                                {"ErrorStarts", R"(Error;Fatal;\" not found;Cannot open ")"},
                                {"ErrorIgnores", R"(Skipped \";Retrying)"},
                                {"SuccessTexts", "Finished"},
                                {"SceneNumberLength", "3"},
                                {"CheckForMultipleFiles", "no"},
                                {"FindExecutableLinuxBinary", "tracer"}};
    for (const auto& [name, value] : defaults)
        EXPECT_EQ(product->FindParam(name)->GetDefault(), value) << name.c_str();
    EXPECT_EQ(product->FindParam("Scene")->GetFilter(), "*.trace");
    EXPECT_EQ(product->FindParam("Scene")->GetFlags(),
              Parameter::Advanced | Parameter::JobParameter);
    EXPECT_EQ(product->FindParam("Range")->GetFlags(), 0);
}

TEST_F(ModuleFile, IsSkippedWithoutAnUnusedID)
{
    const String id = UID(/*generate=*/true).ToString();
    m_Modules.Write("a.ppx", "[Module]\nName=No ID\n");
    m_Modules.Write("b.ppx", "[Module]\nName=Thief\nID=" + k_GenericScriptType.ToString());
    m_Modules.Write("d.ppx", "[Module]\nName=Later\nID=" + id);
    m_Modules.Write("c.ppx", "[Module]\nName=Earlier\nID=" + id);
    m_Modules.InstallProducts();

    UID found;
    EXPECT_FALSE(JobFactory::FindType("No ID", found));
    EXPECT_EQ(JobFactory::GetProduct(k_GenericScriptType)->Name(), "Generic Script");
    EXPECT_EQ(JobFactory::GetProduct(UID(id))->Name(), "Earlier");
}

TEST_F(ModuleFile, DetectsNumberedScenesAndAppliesItsRulesOnce)
{
    const UID type =
        Install("CheckForMultipleFiles=yes\n[AutoDetect]\nScene=Note = $(Note)+$(Name), junk\n");
    const struct {
        const char* chosen;
        vector<const char*> others;
        const char* name;
        const char* range = "";
        const char* format = nullptr;
    } cases[] = {
        {"shot_0005.x",
         {"shot_0004.x", "shot_0006.x", "shot_0008.x"},
         "shot",
         "4-6",
         "shot_%04d.x"},
        {"shot0007.x", {"shot0008.x"}, "shot", "7-8", "shot%04d.x"},
        {"100.x", {"099.x"}, "100", "99-100", "%03d.x"},
        {"5%s.-001.x", {"5%s.-002.x"}, "5%s", "1-2", "5%%s.-%03d.x"},
        {"cav002.x", {"cav001.x"}, "cav", "1-2", "cav%03d.x"},
        {"a_v003.0007.x", {"a_v003.0008.x"}, "a_v003", "7-8", "a_v003.%04d.x"},
        {"a_v002.x", {"a_v001.x", "a_v003.x"}, "old"},
        {"V002_final.x", {"V003_final.x"}, "old"},
        {"shot_05.x", {"shot_06.x"}, "old"},
        {"shot_0005.mp4", {"shot_0006.mp4"}, "old"},
        {"alone_0005.x", {}, "old"},
        {"plain.x", {}, "old"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.chosen);
        const Path directory = NewDirectory();
        for (const char* file : c.others)
            WriteFile(directory / file, "scene");

        OptionMap values = {
            {"Scene", directory / c.chosen}, {"Name", "old"}, {"SceneNameFormat", "stale"}};
        JobFactory::AutoDetect(type, "Scene", values);
        EXPECT_EQ(values["Name"], c.name);
        EXPECT_EQ(values["Range"], c.range);
        EXPECT_EQ(values["SceneNameFormat"], c.format ? directory / c.format : Path());
        EXPECT_EQ(values["Note"], "+" + String(c.name));
    }
}

TEST_F(ModuleFile, BuildsTheCommandLine)
{
    const UID type = Install("Command=<$(ActualScene)> <$(ActualSubRange)> <$(SubRange)>\n");
    const struct {
        OptionMap values;
        const char* expected;
    } cases[] = {
        {{{"Executable", "/a b/run"}, {"Scene", "/5% x.s"}},
         R"("/a b/run" <"/5% x.s"> <3-4> <3-4>)"},
        {{{"SceneNameFormat", "/a b/%s.%02d"}}, R"(<"/a b/%s.03" "/a b/%s.04"> <> <3-4>)"},
        {{{"SceneNameFormat", "/a b/%d"}, {"EnquoteActual", "No"}, {"Range", "-5--4"}},
         "</a b/-5 /a b/-4> <> <-5--4>"},
        {{{"SceneNameFormat", "/%d"}, {"HideSubrange", "Yes"}}, "</3 /4> <> <>"},
    };
    for (auto c : cases) {
        c.values.insert({{"Range", "3-4"}, {"PacketSize", "2"}});
        Path executable;
        EXPECT_EQ(UnitOf(type, c.values)->CreateCommandLine(executable), c.expected);
    }
}

TEST_F(ModuleFile, WritesBesideTheSceneEvenIfItRendersATranslatedCopy)
{
    const UID type = Install("Command=$(ActualScene) $(Output.Enquote)\n"
                             "[PrimaryParameters]\n1=Output\n[Output]\nType=File\n");
    const Path directory = NewDirectory() + "/Größe [1]";
    for (const char* name : {"a.x", "a.3.x", "a.4.x"})
        WriteFile(directory / name, "Z:/show");
    Path::AddTranslation({{0, "Z:/show"}, {1, "/mnt/show"}});
    const FakeProgram engine(FakeProgram::k_Engine);

    const struct {
        const char* output;
        const char* sceneFormat;
        String images[2]; // '~' is the directory of the scene, and '@' the job's local one
    } cases[] = {
        {"$(Scene.CutExtension).$(SubRange.Start.Pad:4).png", "", {"~a.0003.png", "~a.0004.png"}},
        {"$(ActualScene.Dequote.CutExtension).png", "/a.%d.x", {"~a.3.png", "~a.4.png"}},
        {"$(JobLocalFolder)/a.png", "", {"@a.png", "@a.png"}},
    };
    for (const auto& c : cases) {
        auto unit = UnitOf(type,
                           {{p_Scene, directory / "a.x"},
                            {p_SceneNameFormat, *c.sceneFormat ? directory + c.sceneFormat : ""},
                            {p_Output, c.output},
                            {p_TranslateSceneContents, "1"},
                            {p_Range, "3-4"},
                            {p_PacketSize, "1"}});
        for (const String& image : c.images) {
            Path executable;
            const vector<String> arguments = SplitCommand(unit->CreateCommandLine(executable));
            const String local = unit->GetJobLocalFolder() + "/";
            EXPECT_THAT(arguments[0].c_str(), testing::StartsWith(local.c_str()));
            EXPECT_EQ(String(arguments[1]).Replace(local, "@").Replace(directory + "/", "~"),
                      image);
            EXPECT_EQ(unit->GetParameterString(p_Output), c.output);
            unit = std::static_pointer_cast<RenderJob>(
                m_Job->GetDistributor().GetNextChildJob(*m_Job, Engine()));
        }
    }
    Path::RemoveAllTranslations();
}

TEST_F(ModuleFile, AQuoteInAValueAddsNoArguments)
{
    const UID type = Install(R"(Command="+I\"$(Scene)\"" -w $(Note))");
    const std::pair<const char*, vector<String>> k_Scenes[] = {
        {"/a b", {R"(+I"/a b")", "-w", "1 2"}},
        {R"(/5" a)", {R"(+I"/5" a")", "-w", "1 2"}},
        {R"("/a")", {R"(+I"/a")", "-w", "1 2"}},
        {R"("/a b")", {R"(+I"/a b")", "-w", "1 2"}},
    };
    for (const auto& [scene, arguments] : k_Scenes) {
        Path executable;
        const auto unit = UnitOf(type, {{p_Scene, scene}, {p_Note, R"("1 2")"}, {p_Range, "1"}});
        EXPECT_EQ(SplitCommand(unit->CreateCommandLine(executable)), arguments);
    }
}

TEST_F(ModuleFile, CountsOnlyAUnitsFramesWhenItsSubRangeIsHidden)
{
    const auto unit = UnitOf(Install(""),
                             {{"SceneNameFormat", "/%d"},
                              {"HideSubrange", "Yes"},
                              {"Range", "1-4"},
                              {"PacketSize", "1"}});
    unit->SetFinished();
    m_Job->GetDistributor().ChildJobFinished(*m_Job, *unit);
    EXPECT_EQ(m_Job->PercentDone(), 25);
}

TEST_F(ModuleFile, FindsImageNamesInTheOutput)
{
    const UID type = Install("ImageStartText=Saved;;Wrote;Image \"\nImageNotEndText=(preview)\n");
    const struct {
        const char* ends;
        const char* line;
        vector<std::string> images;
    } cases[] = {
        {"", "12:00 SAVED  /Out/A.exr ", {"/Out/A.exr"}},
        {"", "wrote then saved /b.exr", {"/b.exr"}},
        {"", "Saved /a.exr (Preview)", {}},
        {"", "Nothing /a.exr", {}},
        {"never;\" in \"", "Saved /made in x.exr IN 3 s", {"/made in x.exr"}},
        {"in", "in time: Saved /a.exr", {"/a.exr"}},
        {"never", "Saved /a.exr", {}},
        {"\"", "Saved /a.exr\" in 3 s", {"/a.exr"}},
        {"\"", "Saved \"/a b.exr\" in 3 s", {"/a b.exr"}},
        {"", "Image \"/a b.exr\"", {"/a b.exr"}},
    };
    for (const auto& c : cases) {
        const auto unit = UnitOf(type, {{"ImageEndText", c.ends}, {"Range", "1"}});
        WorkReports reports(*unit);
        unit->ProcessLine(c.line);
        EXPECT_THAT(reports.Of(p_ImageFile), ElementsAreArray(c.images)) << c.line;
    }
}

TEST_F(ModuleFile, LetsASuccessLineDecide)
{
    const UID type = Install("[SuccessText]\n1=Error count: 0\n[ErrorText]\n1=Error\n");
    const struct {
        const char* script;
        int status;
        const char* note = "";
    } cases[] = {
        {"out ERROR COUNT: 0; exit 3", JobStatus::Complete},
        {"out done", JobStatus::Unsuccessful, "Did not see a required success line"},
        {"out Error count: 0; out Error count: 0", JobStatus::Unsuccessful},
    };
    for (const auto& c : cases) {
        const Path directory = NewDirectory();
        const auto unit = UnitOf(type,
                                 {{p_Executable, Program("fakerenderer")},
                                  {"CommandString", "--script \"" + String(c.script) + '"'},
                                  {p_StartDirectory, directory},
                                  {p_OutputPath, directory},
                                  {p_Range, "1"}});
        WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), c.status) << c.script;
        EXPECT_EQ(unit->Get(p_Note), c.note) << c.script;
    }
}

}
}
