// Fryrender, Indigo, Maxwell and Thea.

#include <gmock/gmock.h>
#include <plonix/fileserver.h>
#include <plonix/rangecheck.h>
#include <plonix/repeatmergejob.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

#include "support/application.h"
#include "support/files.h"
#include "support/print.h"
#include "testmodules.h"

namespace test {
namespace {

constexpr const char* k_MergeWork = "2";

class PassJobs : public BuiltInJobs {
protected:
    static void StartFileServer()
    {
        static CommandLine commandLine("program");
        static const bool started = Application::GetApplication()->Startup(commandLine);
        ASSERT_TRUE(started);
    }

    /// Returns the first unit of a job. It renders, unless `values` make it a merge.
    std::shared_ptr<ProcessJob> PassOf(const String& product, OptionMap values)
    {
        values.insert({{p_Scene, "/a b/%s.x"}, {p_CPUs, "777"}, {p_Seed, "5"}, {p_WorkType, "1"}});
        const auto job = NewJob(TypeOf(product), values);
        m_Engine.Add(job);
        const auto unit = NewUnit(*job);
        unit->Set(p_Repeat, "1");
        unit->Set(p_Frame, "3");
        return std::static_pointer_cast<ProcessJob>(unit);
    }

    FakeProgram m_Engine{FakeProgram::k_Engine};
};

TEST_F(PassJobs, BuildTheirRenderersArguments)
{
    const struct {
        const char* product;
        OptionMap values;
        const char* arguments; // '~' is the job's local directory
    } cases[] = {
        {"Fry", {}, "frycmd|-threads:777|-scene:/a b/%s.x|-dsi:/a b/%s.dsi"},
        {"Fry",
         {{p_Executable, "\"/my bin/FRYRENDER\""}, {"Extra", "-w:4 -h:3"}, {"ImageOutput", "/i j"}},
         "/my bin/FRYRENDER|-start|-quit|-minimized|-w:4|-h:3|-threads:777|-scene:/a b/%s.x|"
         "-dsi:/a b/%s.dsi|-rgb:/i j"},
        {"Fry",
         {{p_Repeat, "2"}, {"ImageOutput", "/i j"}},
         "frycmd|-threads:777|-scene:/a b/%s.x|-dsi:~/R0003-0001_%s.dsi"},
        {"Fry",
         {{p_StartDirectory, "/s d"}, {p_Output, "\"o p/a.dsi\""}},
         "frycmd|-threads:777|-scene:/a b/%s.x|-dsi:/s d/o p/a.dsi"},

        {"Indigo",
         {{"Settings", "width:1920  height:1080 HALT:600"}},
         "indigo_console|/a b/%s.x|-t|777|-seed|5|-igio|/a b/%s.igi|-halt|600|--settings|"
         "<height>1080</height><save_igi>true</save_igi><width>1920</width>"},
        {"Indigo",
         {{"Settings",
           R"(texro:C:\a.exr note:"a b" save_igi:false o:"/p q:r.png" title:two words)"}},
         R"(indigo_console|/a b/%s.x|-t|777|-seed|5|-o|/p q:r.png|-texro|C:\a.exr|--settings|)"
         "<note>a b</note><save_igi>false</save_igi><title>two words</title>"},

        {"mx",
         {{"Display", "4"}, {"ImageOutput", "/i j"}},
         "maxwell|-nowait|-v:3|-mxs:/a b/%s.x|-th:777|-node|-mxi:/a b/%s.mxi|-idcpu:5|-o:/i j"},
        {"mxcl",
         {{p_Repeat, "2"},
          {p_CPUs, SFormat("%u", Platform::GetCPUCount())},
          {"Extra",
           R"(-p:low -script:/my dir/a.js -b:"/b c" -defaultmat:/d/"e f" -camera:My Cam -r:4x3)"},
          {"Verbose", "0"},
          {"Display", "2"},
          {"ImageOutput", "/i j"}},
         "maxwell|-p:low|-script:/my dir/a.js|-b:/b c|-defaultmat:/d/e "
         "f|-camera:My Cam|-r:4x3|-nowait|-v:0|-mxs:/a b/%s.x|-th:0|"
         "-nogui|-mxi:~/R0003-0001_%s.mxi|-idcpu:5"},

        {"Thea",
         {{"Extra", "-timelimit 5"}},
         "Thea|-load|/a b/%s.x|-darkroom|-seed|5|-threads|777|-timelimit|5|-render|-save|"
         "/a b/%s.img.thea|-console|-exit|-nosplash|-silent"},
    };
    for (const auto& c : cases) {
        const auto unit = PassOf(c.product, c.values);
        EXPECT_EQ(ArgumentsOf(*unit).Replace(unit->GetJobLocalFolder(), "~"), c.arguments);
    }
}

TEST_F(PassJobs, WriteBesideTheirSceneEvenIfTheyRenderATranslatedCopy)
{
    const Path scene = Write("a.x", "Z:/show");
    Path::AddTranslation({{0, "Z:/show"}, {1, "/mnt/show"}});
    const std::pair<const char*, const char*> cases[] = {
        {"Fry", "|-dsi:~a.dsi|-rgb:~a.png|"},
        {"Indigo", "|-igio|~a.igi|-o|~b.png|"},
        {"Maxwell", "|-mxi:~a.mxi|-idcpu:5|-o:~a.png|"},
        {"Thea", "|-save|~a.img.thea|"},
    };
    for (const auto& [product, output] : cases) {
        const auto unit = PassOf(product,
                                 {{p_Scene, scene},
                                  {p_TranslateSceneContents, "1"},
                                  {p_ImageOutput, "$(Scene.Path)/a.png"},
                                  {p_IndigoOverrides, "o:\"$(Scene.Path)/b.png\""},
                                  {p_StartDirectory, "$(Scene.Path)"}});
        const String arguments = ArgumentsOf(*unit);
        EXPECT_THAT(arguments.c_str(), testing::HasSubstr(unit->GetJobLocalFolder() / "a.x"));
        EXPECT_THAT((arguments + "|").Replace(m_Directory + "/", "~").c_str(),
                    testing::HasSubstr(output));
        EXPECT_EQ(unit->DetermineStartDirectory(), m_Directory);
    }
    Path::RemoveAllTranslations();
}

TEST_F(PassJobs, RefuseAnOptionWithAnOpenQuote)
{
    const std::pair<const char*, const char*> k_Options[] = {
        {"Fry", "Extra"}, {"Indigo", "Settings"}, {"mx", "Extra"}, {"Thea", "Extra"}};
    for (const auto& [product, option] : k_Options) {
        EXPECT_EQ(ErrorOf(*PassOf(product, {{option, R"(-a "b)"}})),
                  "\"Render Overrides\" contains a double quote that is not closed");
    }
}

TEST_F(PassJobs, OnlyTheLastUnitOfAFrameNeedsItsImage)
{
    const std::string directory = NewDirectory();
    Fill(directory + "/final0003.mxi", std::string(101, 'x'));
    const struct {
        const char *repeat, *format;
        int status;
    } cases[] = {
        {"1", "/final%04d.mxi", JobStatus::Complete},
        {"1", "/missing%04d.mxi", JobStatus::Unsuccessful},
        {"2", "/missing%04d.mxi", JobStatus::Complete}, // will be merged
    };
    for (const auto& [repeat, format, status] : cases) {
        const auto unit = PassOf(
            "mx", {{p_Range, "1-8"}, {p_Repeat, repeat}, {p_ImageFormat, directory + format}});
        const WorkReports reports(*unit);
        ArgumentsOf(*unit);
        EXPECT_EQ(unit->CheckResult(0), status) << format;
    }
}

TEST_F(PassJobs, IndigoListsTheFilesToMerge)
{
    StartFileServer();
    FileServer::SharedFiles shares;
    const Path left = Write("left.igi");
    const Path right = Write("right.igi");
    const auto unit = PassOf("Indigo",
                             {{p_WorkType, k_MergeWork},
                              {p_Repeat, "2"},
                              {p_FileL, shares.Share(left).ToString()},
                              {p_FileR, shares.Share(right).ToString()},
                              {p_ClientR, Platform::GetUniqueSystemID().ToString()}});
    ASSERT_TRUE(unit->PreExecute());
    const Path list = unit->GetJobLocalFolder() / (unit->ID().ToString() + ".txt");
    WriteFile(list, std::string(5000, 'x'));

    EXPECT_EQ(ArgumentsOf(*unit), "indigo_console|--merge_igi|" + list + "|/a b/%s.igi");
    EXPECT_EQ(Content(list.c_str()), left + "\r\n" + right + "\r\n");
}

TEST_F(PassJobs, TheOnlyImageOfAFrameBecomesItsOutput)
{
    StartFileServer();
    FileServer::SharedFiles shares;
    const Path output = m_Directory / "out.igi";
    for (const bool exists : {false, true}) {
        const String share = exists ? shares.Share(Write("only.igi")).ToString() : String();
        const auto unit =
            PassOf("Indigo", {{p_WorkType, k_MergeWork}, {p_FileL, share}, {p_Output, output}});
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), exists ? JobStatus::Complete : JobStatus::Unsuccessful);
        EXPECT_EQ(File::Exists(output), exists) << reports.Last(p_LastError);
    }
}

TEST_F(PassJobs, OfferToStopAndMergeUntilAnAdministratorRemovesThat)
{
    const auto stored = JobFactory::GetMutableProduct(TypeOf("Maxwell"));
    const unsigned count = stored->GetCommandCount();
    for (const char* command : {c_StopAllAndMerge, c_StopAndMerge})
        stored->DeleteCommand(command);
    JobFactory::InstallProduct(stored);
    EXPECT_EQ(JobFactory::GetProduct(stored->GetType())->GetCommandCount(), count - 2);
}

TEST_F(PassJobs, APassIsReportedOnceItsImageIsInTheSavedListOfSharedFiles)
{
    StartFileServer();
    Platform::SetEnv("FAKE_RENDERER_SCRIPT", "write {rest:-dsi:}");
    const auto unit = PassOf("Fry", {{p_Repeat, "2"}, {p_Executable, Program("fakerenderer")}});
    const WorkReports reports(*unit);

    std::string savedShares;
    Receiver receiver;
    WorkParameterChangedEvt::AddHandler(&receiver, [&](const WorkParameterChangedEvt& event) {
        if (event.name != p_SharedOutput)
            return;
        OptionsFile file;
        file.SetName("FileServer.ini");
        savedShares = Content(file.Filename().c_str());
    });
    unit->Execute();
    EXPECT_NE(reports.Last(p_SharedOutput), "");
    EXPECT_THAT(savedShares, testing::HasSubstr("R0003-0001_"));
}

TEST_F(PassJobs, APassWithoutAUsableImageFailsWithItsReason)
{
    StartFileServer();
    const struct {
        const char* script;
        const char* checkImages;
        const char* error;
    } cases[] = {
        {"write {rest:-dsi:} 0", "1", "size 0 below minimum required size: 100 bytes"},
        {"write {rest:-dsi:} 0", "0", "size 0 below minimum required size: 0 bytes"},
        {"exit 0", "1", "Error checking file: "},
        {"write {rest:-dsi:} 500; exit 3", "1", "unsuccessful exit code: 3"},
    };
    for (const auto& c : cases) {
        Platform::SetEnv("FAKE_RENDERER_SCRIPT", c.script);
        const auto unit = PassOf("Fry",
                                 {{p_Repeat, "2"},
                                  {p_CheckImages, c.checkImages},
                                  {p_Executable, Program("fakerenderer")}});
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), JobStatus::Unsuccessful);
        EXPECT_THAT(reports.Last(p_LastError).c_str(), testing::HasSubstr(c.error)) << c.script;
        EXPECT_EQ(reports.Last(p_SharedOutput), "") << c.script;
    }
}

TEST_F(PassJobs, APassIsMergedHoweverItsRendererEndsIfThatIsNoFailure)
{
    StartFileServer();
    const OptionMap closed = {{p_SuccessMessage, "all done"}, {p_SuccessMessageTimeout, "0"}};
    const OptionMap unchecked = {{p_CheckReturnValue, "no"}};
    const struct {
        const char* script;
        OptionMap values;
        int status;
    } cases[] = {
        {"write {rest:-dsi:} 500; out all done; hang", closed, JobStatus::Complete},
        {"out all done; hang", closed, JobStatus::Unsuccessful},
        {"write {rest:-dsi:} 500; exit 3", unchecked, JobStatus::Complete},
        {"exit 3", unchecked, JobStatus::Unsuccessful},
    };
    for (const auto& c : cases) {
        Platform::SetEnv("FAKE_RENDERER_SCRIPT", c.script);
        OptionMap values{{p_Repeat, "2"}, {p_Executable, Program("fakerenderer")}};
        values.insert(c.values.begin(), c.values.end());
        const auto unit = PassOf("Fry", values);
        const WorkReports reports(*unit);
        EXPECT_EQ(unit->Execute(), c.status) << c.script;
        EXPECT_EQ(!reports.Last(p_SharedOutput).empty(), c.status == JobStatus::Complete)
            << c.script;
    }
}

TEST_F(PassJobs, MaxwellResumesAnExistingImageUnlessItIsEmpty)
{
    const Path empty = Write("a.mxi");
    EXPECT_THAT(ArgumentsOf(*PassOf("Maxwell", {{p_Output, empty}})).c_str(),
                testing::EndsWith("|-mxi:" + empty + "|-idcpu:5"));

    const Path scene = Write("a.mxs");
    const Path image = Write("a.mxi", "image");
    const auto unit = PassOf("Maxwell", {{p_Scene, scene}, {p_Output, image}});
    const WorkReports reports(*unit);

    EXPECT_THAT(ArgumentsOf(*unit).c_str(),
                testing::EndsWith("|-mxi:" + image + "|-resume:" + image));
    EXPECT_EQ(reports.Last(p_Note), "Maxwell resuming existing MXI file: a.mxi");

    // Several cameras of one scene write the same MXI file, one after the other.
    const auto camera = PassOf("Maxwell",
                               {{p_Scene, "$(Environment:NONE)" + scene},
                                {p_Range, "1-8"},
                                {"Extra", "-camera:cam$(Frame)"},
                                {p_ImageOutput, "/cam$(Frame).png"}});
    EXPECT_THAT(ArgumentsOf(*camera).c_str(),
                testing::EndsWith("|-mxi:" + image + "|-idcpu:5|-o:/cam3.png"));

    // An administrator can let each frame have its own.
    const auto original = JobFactory::GetProduct(TypeOf("Maxwell"));
    const auto changed = original->DeepCopy();
    changed->GetMutableParam(p_Output).SetDefault(Path(image).Branch() / "a$(Frame).mxi");
    JobFactory::InstallProduct(changed);
    const Path third = Write("a3.mxi", "image");
    EXPECT_THAT(ArgumentsOf(*PassOf("Maxwell", {{p_Scene, scene}, {p_Range, "1-8"}})).c_str(),
                testing::EndsWith("|-resume:" + third));
    JobFactory::InstallProduct(original->DeepCopy());

    std::filesystem::last_write_time(
        image.c_str(), std::filesystem::last_write_time(scene.c_str()) - std::chrono::hours(1));
    EXPECT_THAT(ArgumentsOf(*PassOf("Maxwell", {{p_Scene, scene}, {p_Output, image}})).c_str(),
                testing::EndsWith("|-idcpu:5"))
        << "the scene has been edited since";
}

TEST_F(PassJobs, MaxwellFailsOnItsErrorLines)
{
    for (const String line :
         {"mxs file does not exist", "Render Failed.", "Maxwell:[ERROR] 7", "Done"}) {
        const auto unit = PassOf("Maxwell", {});
        const WorkReports reports(*unit);
        unit->ProcessLine(line);
        EXPECT_EQ(reports.Of("LastError").empty(), line == "Done") << line;
    }
}

TEST_F(PassJobs, TheaStartsItsLatestVersionThroughTheWrapper)
{
    Write("Thea 1.5/Thea");
    const Path latest = Write("Thea 2.0/Thea");
    const Path wrapper = Write("Thea 2.0/runthea");
    m_Modules.Write("Thea.ini",
                    "[" + TypeOf("Thea").ToString() + "]\nOverrideDefault=FindExecutableLinuxRoots="
                        + m_Directory + ";FindExecutableLinuxBases=Thea\n");
    Reinstall();

    for (const char* workType : {"1", k_MergeWork}) {
        const auto unit = PassOf(
            "Thea", {{p_WorkType, workType}, {"RenderCommand", "-1"}, {"MergeCommand", "-2"}});
        Path executable;
        EXPECT_EQ(unit->CreateCommandLine(executable),
                  wrapper.Enquote() + " " + latest.Enquote() + " -" + workType);
        EXPECT_EQ(executable, latest);
    }
}

TEST_F(PassJobs, TheaFallsBackToTheEnginesCommand)
{
    const String section = TypeOf("Thea").ToString();
    PlonixApp::GetOptions().SetValue(section, "RenderCommand", "-s $(Seed)");
    EXPECT_EQ(ArgumentsOf(*PassOf("Thea", {})), "Thea|-s|5");
    PlonixApp::GetOptions().ClearSection(section);
}

TEST_F(PassJobs, DetectScenesThatAreNumberedWithFourDigits)
{
    const struct {
        const char* product;
        vector<const char*> files; // the first one is the scene
        const char* name;
        const char* range = nullptr;
        const char* scene = nullptr; // if it changes
    } cases[] = {
        {"Fry",
         {"a_0007.fry", "a_0006.fry", "a_0008.fry", "a_0010.fry"},
         "a",
         "6-8",
         "a_$(Frame.Pad:4).fry"},
        {"Indigo", {"b0999.igs", "b1000.igs"}, "b", "999-1000", "b$(Frame.Pad:4).igs"},
        {"Maxwell", {"c_..0007.mxs", "c_..0008.mxs"}, "c_", "7-8", "c_..$(Frame.Pad:4).mxs"},
        {"Thea", {"d.0007.scn.thea", "d.0006.scn.thea"}, "d", "6-7", "d.$(Frame.Pad:4).scn.thea"},
        {"Fry", {"e_0020.fry", "e_0010.fry", "e_0030.fry"}, "e_0020", "20"},
        {"Fry", {"f_007.fry", "f_008.fry"}, "f_007"},
        {"Fry", {"g_00007.fry", "g_00008.fry"}, "g_00007"},
        {"Fry", {"h.0010.b3.fry", "h.0011.b3.fry"}, "h.0010.b3"},
    };
    for (const auto& c : cases) {
        for (const char* file : c.files)
            Write(file);
        const Path file = m_Directory / c.files[0];
        EXPECT_EQ(Detect(c.product, p_Output, {{p_Scene, file}}), (OptionMap{{p_Scene, file}}));

        const Path scene = m_Directory / (c.scene ? c.scene : c.files[0]);
        OptionMap expected = {{p_Name, c.name}, {p_Scene, scene}};
        if (c.range)
            expected[p_Range] = c.range;
        EXPECT_EQ(Detect(c.product, "scene", {{p_Scene, file}}), expected);
        EXPECT_EQ(Detect(c.product, p_Scene, expected), expected) << "edited again";
        EXPECT_EQ(Detect(c.product, p_Scene, {{p_Scene, '"' + file + '"'}}), expected);
    }
}

TEST_F(PassJobs, KeepTheRangeOfATypedReferenceOnlyIfItsScenesHaveGaps)
{
    const Path scene = m_Directory / "e_$(Frame.Pad:4).fry";
    OptionMap values = {{p_Name, "e_0010"}, {p_Range, "10,20"}, {p_Scene, scene}};
    Write("e_0010.fry");
    const Path second = Write("e_0020.fry");
    EXPECT_EQ(Detect("Fry", p_Scene, values), values);

    File::Delete(second);
    values[p_Range] = "10";
    EXPECT_EQ(Detect("Fry", p_Scene, {{p_Range, "1-3"}, {p_Scene, scene}}), values);
}

TEST_F(PassJobs, AreRefusedIfTheirFramesWouldBeWrittenIntoOneFile)
{
    constexpr const char* k_NoRange = "belongs in the range";
    constexpr const char* k_SameFile = "into the same file";
    const String numbered = "/a b/s_$(Frame.Pad:4).mxs";
    const struct {
        OptionMap values;
        const char* error = "";
        const char* product = "Maxwell";
    } cases[] = {
        {{{p_Scene, "/s.mxs"}}},
        {{{p_Scene, "/s.mxs"}, {p_Range, "7"}}},
        {{{p_Scene, "/s.mxs"}, {p_Range, "1001,1011"}}, k_SameFile},
        {{{p_Scene, numbered}}, k_NoRange},
        {{{p_Scene, numbered}, {p_Range, "7"}}},
        {{{p_Scene, numbered}, {p_Range, "999-1001"}}},

        {{{p_Scene, numbered}, {p_Range, "1-2"}, {p_Output, "/o.mxi"}}, k_SameFile},
        {{{p_Scene, "/s.mxs"}, {p_Range, "1-2"}, {p_Output, "/$(Frame)/o.mxi"}}},
        {{{p_Scene, numbered}, {p_Range, "1-2"}, {p_Output, "$(Scene.CutExtension)_v2.mxi"}}},
        {{{p_Scene, numbered}, {p_Range, "1-2"}, {p_Output, "$(Scene.Path)/o.mxi"}}, k_SameFile},
        {{{p_Scene, numbered}, {p_Range, "1-2"}, {p_Output, "/o$(SubRange).mxi"}}, k_SameFile},
        {{{p_Scene, "/s.mxs"}, {p_Range, "1-2"}, {p_Output, "/$(Name).mxi"}}},

        {{{p_Scene, numbered}, {p_Range, "1-2"}, {p_ImageOutput, "/i.png"}}},
        {{{p_Scene, numbered}, {p_Range, "1-2"}, {p_ImageOutput, "/i.png"}}, k_SameFile, "Fry"},
        {{{p_Scene, "/s.mxs"}, {p_Range, "1-2"}, {p_ImageOutput, "/i.png"}}, k_SameFile},
        {{{p_Scene, "/s.mxs"}, {p_Range, "1-2"}, {p_ImageOutput, "/$(Frame).png"}}},
        {{{p_Scene, "/s.mxs"}, {p_Range, "1-2"}, {p_ImageOutput, "/$(Frame).png"}, {p_Repeat, "2"}},
         k_SameFile},

        {{{p_Scene, numbered}, {p_Range, "1-2"}, {p_IndigoOverrides, "halt:9 o:\"/a b/i.png\""}},
         "its PNG Path needs",
         "Indigo"},
        {{{p_Scene, numbered},
          {p_Range, "1-2"},
          {p_IndigoOverrides, "o:/$(Frame.Pad:4).png texro:/i.exr"},
          {p_Output, "/$(Frame).igi"},
          {p_Repeat, "2"}},
         "its Tone Mapped EXR needs",
         "Indigo"},
        {{{p_Scene, numbered}, {p_Range, "1-2"}, {p_IndigoOverrides, "uexro:/i$(Frame).exr"}},
         "",
         "Indigo"},
        {{{p_Scene, numbered},
          {p_Range, "1-2"},
          {p_IndigoOverrides, "o:$(RealOutput.CutExtension).png"}},
         "",
         "Indigo"},
    };
    for (const auto& c : cases) {
        String error;
        try {
            CheckFrames(*NewJob(TypeOf(c.product), c.values));
        } catch (const Exception& e) {
            error = e.Message();
        }
        EXPECT_THAT(error.c_str(), testing::HasSubstr(c.error)) << testing::PrintToString(c.values);
        EXPECT_EQ(error.Empty(), c.error[0] == '\0') << error;
    }
}

TEST_F(PassJobs, AreRefusedIfADefaultPutsTheirFramesIntoOneFile)
{
    m_Modules.Write("Indigo.ini",
                    "[" + TypeOf("Indigo").ToString() + "]\nOverrideDefault=Settings=o:/i.png\n");
    Reinstall();
    const OptionMap values = {{p_Scene, "/s_$(Frame.Pad:4).igs"}, {p_Range, "1-2"}};
    EXPECT_THROW(CheckFrames(*NewJob(TypeOf("Indigo"), values)), Exception);
}

TEST_F(PassJobs, TakeTheirProgramsFromTheModuleFile)
{
    m_Modules.Write("Fry.ini",
                    "[" + TypeOf("Fry").ToString()
                        + "]\nExecutable=render\nMergeExecutable=merge\n");
    Reinstall();

    const auto product = JobFactory::GetProduct(TypeOf("Fry"));
    EXPECT_EQ(product->FindParam(p_Executable)->GetDefault(), "render");
    EXPECT_EQ(product->FindParam(p_MergeExecutable)->GetDefault(), "merge");
}

}
}
