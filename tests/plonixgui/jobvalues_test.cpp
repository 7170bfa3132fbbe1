#include <plonix/distributornames.h>
#include <plonix/jobnames.h>
#include <plonix/jobstatus.h>
#include <plonix/rendernames.h>
#include <plonix/repeatmergejob.h>
#include <support/application.h>
#include <support/print.h>

#include "jobs/jobvalues.h"
#include "plonixlib/testjobs.h"
#include "plonixlib/testmodules.h"
#include "properties/replacement.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr const char* k_Lost = "lost values";

constexpr const char* k_MayaProducts = R"(
[8d1c5a52-6f0b-4c7e-9a43-2b7e51d0c6f4]
Name = Maya
CommandLine = $(Scene.Enquote)
[c47e0b96-31d8-4a25-b6f1-95a3e8724d0b]
Name = Maya (Single Frame)
SingleImage = yes
CommandLine = $(Scene.Enquote)
)";

/// Returns the file of a product whose images are named after its output.
std::string StudioProduct(const char* name, const char* id, const char* otherRules = "")
{
    return std::string("[Module]\nID=") + id + "\nName=" + name + R"(
[PrimaryParameters]
1=Output
[Output]
Type=File
Flags=Parameter
[AutoDetect]
Output=ImageFormat=$(Output.CutExtension)%04d.png
)" + otherRules;
}

class JobValuesTest : public test::BuiltInJobs {
protected:
    JobValuesTest()
    {
        m_Modules.Write("Maya.ini", k_MayaProducts);
        m_Modules.Write("Studio.ppx",
                        StudioProduct("Studio", "5f0c7b52-9d0e-4b5c-9a55-0a6d0f0f2c11"));
        m_Modules.Write("Pipeline.ppx",
                        StudioProduct("Pipeline", "9b3f2c1e-64a7-4a5e-8a0a-3b8f1f2d7e55",
                                      "Scene=Output=$(Scene.CutExtension).png\n"
                                      "Note=ImageFormat=$(Output.CutExtension)$(Note)%04d.png\n"));
        m_Modules.Write("Dailies.ppx",
                        "[Module]\nID=2c3e8f0a-5b1d-4e6f-8a90-7d4c1b2e3f55\nName=Dailies\n"
                        "CheckForMultipleFiles=yes\n[OverrideDefaults]\nRange=1-10\n");
        Reinstall();
        InstallLikeMentalRay("Shots", {{p_Scene, "$(Note)"}}); // finds the scene of a shot
        InstallLikeMentalRay("Noted", {{p_ImageFormat, "$(Note)%d.tif"}});
        for (const char* name : {"walk.0001.mb", "walk.0002.mb", "walk.0004.mb", "run_0007.mxs",
                                 "run_0008.mxs", "single.mb", "one.mi"})
            Write(name);
        Write("a.0001.mi", "output \"tif\" \"a.0001.tif\"\n");
        Write("b.nk", "Root {\n first_frame 5\n last_frame 7\n}\n");
        Write("shot1.nk", "Root {\n first_frame 5\n last_frame 7\n}\n");
        Write("shot2.nk", "Root {\n first_frame 8\n last_frame 9\n}\n");
    }

    /// Installs a product that detects values from a note.
    static void InstallLikeMentalRay(const char* name, const OptionMap& fromNote)
    {
        const auto product = JobFactory::GetProduct(TypeOf("MR"))->DeepCopy();
        product->SetType(UID(/*generate=*/true));
        product->SetName(name);
        product->SetAliases({});
        product->SetAutoDetectStrings({{p_Note, fromNote}});
        JobFactory::InstallProduct(product);
    }

    /// The files of the test are known by their names.
    String Complete(const String& value) const
    {
        const Path file = m_Directory / value;
        return !value.Empty() && File::Exists(file) ? String(file) : value;
    }

    void Choose(const String& product)
    {
        m_Values.SetProduct(JobFactory::GetProduct(TypeOf(product)));
    }

    void Load(const Job& job) { m_Values.Load(m_Values.Read(job)); }

    void DetectAll()
    {
        while (const auto next = m_Values.StartDetection())
            m_Values.AddDetected(next->id, plonix::Detect(*next));
    }

    /// Changes the shown product, as an administrator does.
    void ChangeProduct(const std::function<void(Product&)>& change)
    {
        const auto changed = m_Values.GetProduct()->DeepCopy();
        change(*changed);
        m_Values.SetProduct(changed);
    }

    /// A step is the name of an entered value, or something that happens.
    void Do(const String& step, const String& value)
    {
        if (step == "choose")
            Choose(value);
        else if (step == "move the program")
            ChangeProduct(
                [&](Product& each) { each.GetMutableParam(p_Executable).SetDefault(value); });
        else if (step == "remove")
            ChangeProduct([&](Product& each) { each.DeleteParam(value); });
        else if (step.StartsWith("replace "))
            m_Values.Replace(step.RightFirst(" ").LeftFirst(" "), value, /*exact=*/true);
        else if (step != "submit")
            m_Values.Enter(step, Complete(value));
        DetectAll();
        if (step == "submit")
            m_Values.OnSubmitted();
    }

    JobValues m_Values;
};

TEST_F(JobValuesTest, AreThoseThatTheUserWants)
{
    const struct {
        const char* reason;
        std::pair<const char*, OptionMap> last; // the loaded job
        vector<std::pair<const char*, const char*>> steps;
        OptionMap expected;
    } k_Cases[] = {
        // Detection
        {"the scene gives the name and the frames, and is one file for each",
         {"Maxwell", {{p_Range, "1-240"}}},
         {{p_Scene, "run_0007.mxs"}},
         {{p_Name, "run"}, {p_Range, "7-8"}, {p_Scene, m_Directory / "run_$(Frame.Pad:4).mxs"}}},
        {"also if it is typed as on Windows",
         {"Maxwell", {}},
         {{p_Scene, "P:\\run_0007.mxs"}},
         {{p_Name, "run"}, {p_Range, "7-8"}, {p_Scene, m_Directory / "run_$(Frame.Pad:4).mxs"}}},
        {"and then stays if it is one file for all frames",
         {"Nuke", {}},
         {{p_Scene, "P:\\b.nk"}},
         {{p_Range, "5-7"}, {p_Scene, "P:\\b.nk"}}},
        {"what the user has entered stays",
         {"Maxwell", {}},
         {{p_Range, "3-4"}, {p_Name, "shot"}, {p_Scene, "run_0007.mxs"}},
         {{p_Name, "shot"}, {p_Range, "3-4"}}},
        {"until it is emptied",
         {"Maxwell", {}},
         {{p_Name, "shot"}, {p_Name, ""}, {p_Scene, "run_0007.mxs"}},
         {{p_Name, "run"}}},
        {"even if it is the default",
         {"Dailies", {{p_Range, "3-4"}}},
         {{p_Range, "1-10"}, {"replace x with", "y"}, {p_Scene, "run_0007.mxs"}},
         {{p_Range, "1-10"}}},
        {"also for a product that has another one",
         {"Dailies", {{p_Range, "3-4"}}},
         {{p_Range, "1-10"}, {"choose", "Maxwell"}, {p_Scene, "run_0007.mxs"}},
         {{p_Range, "1-10"}}},
        {"but not if the default is what remains",
         {"Dailies", {{p_Range, "3-4"}}},
         {{p_Range, ""}, {"replace x with", "y"}, {p_Scene, "run_0007.mxs"}},
         {{p_Range, "7-8"}}},
        {"or the job is submitted",
         {"Maxwell", {}},
         {{p_Range, "3-4"},
          {p_Name, "shot"},
          {p_Scene, "single.mb"},
          {"submit", ""},
          {p_Scene, "run_0007.mxs"}},
         {{p_Name, "run"}, {p_Range, "7-8"}}},
        {"another product renders the same frames of the same scene",
         {"Maxwell", {}},
         {{p_Range, "3-4"},
          {p_Name, "shot"},
          {p_Scene, "run_0007.mxs"},
          {"submit", ""},
          {"choose", "Fryrender"},
          {"choose", "Maxwell"}},
         {{p_Name, "shot"}, {p_Range, "3-4"}}},
        {"another scene undoes what the first one has changed",
         {"Maxwell", {{p_Range, "1-240"}}},
         {{p_Scene, "run_0007.mxs"}, {p_Scene, "single.mb"}},
         {{p_Range, "1-240"}, {p_Name, "single"}}},
        {"but not what was submitted",
         {"Maxwell", {{p_Range, "1-240"}}},
         {{p_Scene, "run_0007.mxs"}, {"submit", ""}, {p_Scene, "single.mb"}},
         {{p_Range, "7-8"}, {p_Name, "single"}}},

        // Another product
        {"one that was only passed has changed nothing",
         {"Modo", {{p_Range, "1-240"}}},
         {{p_Scene, "walk.0004.mb"}, {"choose", "Maxwell"}, {"choose", "Maya"}},
         {{p_Range, "1-240"}, {p_Name, "walk.0004"}, {p_Scene, m_Directory / "walk.0004.mb"}}},
        {"nor has one that was chosen by mistake",
         {"Maya", {{p_Range, "1-240"}}},
         {{p_Scene, "b.nk"}, {"choose", "Nuke"}, {"choose", "Maya"}},
         {{p_Range, "1-240"}}},
        {"it reads the scene in its own way",
         {"Maya", {{p_Range, "1-240"}}},
         {{p_Scene, "b.nk"}, {"choose", "Nuke"}},
         {{p_Range, "5-7"}}},
        {"a name stays if no other one is found",
         {"Maya", {}},
         {{p_Scene, "single.mb"}, {"choose", "Studio"}},
         {{p_Name, "single"}}},
        {"values return that it does not have",
         {"Maya", {{p_Range, "1-9"}, {p_PacketSize, "3"}}},
         {{"choose", "Maya (Single Frame)"}, {"choose", "Maya"}},
         {{p_Range, "1-9"}, {p_PacketSize, "3"}}},
        {"also those of a file transfer",
         {"Large File Transfer", {{"Source", "/a"}, {"Target", "/b"}}},
         {{"choose", "Generic Script"}, {"choose", "Large File Transfer"}},
         {{"Source", "/a"}, {"Target", "/b"}}},
        {"an administrator can move the program",
         {"Nuke", {{"Extra", "-c 4G"}}},
         {{"move the program", "/opt/nuke"}},
         {{"Extra", "-c 4G"}}},
        {"a value of a removed parameter is lost",
         {"Nuke", {}},
         {{"Extra", "-c 4G"}, {"remove", "Extra"}},
         {{k_Lost, "Extra"}}},
        {"once",
         {"Nuke", {}},
         {{"Extra", "-c 4G"}, {"remove", "Extra"}, {"submit", ""}},
         {{k_Lost, ""}}},
        {"the images of an older job are safe",
         {"Maxwell", {{p_ImageOutput, "/a.png"}, {p_Output, "/a.mxi"}}},
         {{"choose", "Fryrender"}, {p_Scene, "one.mi"}},
         {{p_ImageOutput, ""}, {p_Output, ""}}},
        {"an entered output is that of the next job",
         {"Maxwell", {}},
         {{p_ImageOutput, "/b.png"}, {"choose", "Fryrender"}},
         {{p_ImageOutput, "/b.png"}}},
        {"and stays with the product that has rendered it",
         {"Maxwell", {}},
         {{p_ImageOutput, "/b.png"}, {"choose", "Fryrender"}, {"submit", ""}},
         {{p_ImageOutput, "/b.png"}}},
        {"but not with another one",
         {"Maxwell", {}},
         {{p_ImageOutput, "/b.png"}, {"submit", ""}, {"choose", "Fryrender"}},
         {{p_ImageOutput, ""}}},
        {"text is also replaced in the values of the others",
         {"Maxwell", {{p_ImageOutput, "/1.png"}, {"Extra", "-1"}}},
         {{"choose", "Fryrender"}, {"replace 1 with", "2"}, {"choose", "Maxwell"}},
         {{p_ImageOutput, "/2.png"}, {"Extra", "-2"}}},
        {"and in numbers that others compute",
         {"max1", {{p_Slices, "1"}}},
         {{"replace 1 with", "2"}},
         {{p_Slices, "2"}}},
        {"another scene has other frames",
         {"Nuke", {{p_Scene, m_Directory / "shot1.nk"}, {p_Range, "5-7"}, {p_Name, "my shot1"}}},
         {{"replace shot1 with", "shot2"}},
         {{p_Name, "my shot2"}, {p_Range, "8-9"}}},
        {"but not if the user has entered them",
         {"Nuke", {}},
         {{p_Scene, "shot1.nk"}, {p_Range, "6"}, {"replace shot1 with", "shot2"}},
         {{p_Name, "shot2"}, {p_Range, "6"}}},
        {"and other files, even if only the engines have them",
         {"MR", {{p_Scene, "/s1.0001.mi"}, {p_SceneNameFormat, "/s1.%04d.mi"}}},
         {{"replace s1 with", "s2"}},
         {{p_SceneNameFormat, "/s2.%04d.mi"}}},
        {"and other images",
         {"MR", {}},
         {{p_Scene, "a.0001.mi"}, {"submit", ""}, {"replace a.0001 with", "one"}},
         {{p_ImageFormat, ""}}},
        {"unless the user has named them",
         {"MR", {{p_Scene, m_Directory / "one.mi"}, {p_ImageFormat, "/one%d.tif"}}},
         {{"replace one with", "a.0001"}},
         {{p_ImageFormat, "/a.0001%d.tif"}, {p_SceneFormats, ""}}},
        {"also without the replaced text",
         {"MR", {{p_Scene, m_Directory / "one.mi"}, {p_ImageFormat, "/mine%d.tif"}}},
         {{"replace /one with", "/a.0001"}},
         {{p_Name, "a.0001"}, {p_ImageFormat, "/mine%d.tif"}, {p_SceneFormats, ""}}},
        {"an entered output stays",
         {"Pipeline", {}},
         {{p_Scene, "/s1.x"}, {p_Output, "/b.png"}, {"replace s1 with", "s2"}},
         {{p_Output, "/b.png"}, {p_ImageFormat, "/b%04d.png"}}},
        {"but another program has its own",
         {"Maxwell", {{p_Scene, "/s1.x"}, {p_Output, "/b.mxi"}}},
         {{"replace s1 with", "s2"}, {"choose", "Pipeline"}},
         {{p_Output, "/s2.png"}, {p_ImageFormat, "/s2%04d.png"}}},
        {"the next scene has its own name again",
         {"Nuke", {}},
         {{p_Scene, "shot1.nk"}, {"replace shot1 with", "shot2"}, {p_Scene, "b.nk"}},
         {{p_Name, "b"}}},

        // Another job
        {"it does not start as an ended one",
         {"Nuke", {{p_Status, std::to_string(JobStatus::Complete)}}},
         {},
         {{p_Status, "0"}}},
        {"options are in one line", {"Nuke", {{"Extra", "-c\n4G"}}}, {}, {{"Extra", "-c 4G"}}},

        // The names of the images
        {"the output names the images, not the scene",
         {"Studio", {}},
         {{p_Output, "/b.png"}, {p_Scene, "single.mb"}},
         {{p_ImageFormat, "/b%04d.png"}, {p_SceneFormats, ""}}},
        {"without an output, there are none to wait for",
         {"Studio", {{p_Output, "/b.png"}, {p_ImageFormat, "/b%04d.png"}}},
         {{p_Output, ""}},
         {{p_ImageFormat, ""}}},
        {"but another part of their names can be missing",
         {"Pipeline", {}},
         {{p_Output, "/b.png"}, {p_Note, "_v2"}, {p_Note, ""}},
         {{p_ImageFormat, "/b%04d.png"}}},
        {"the scene gives the output, and that the images",
         {"Pipeline", {}},
         {{p_Scene, "/s.x"}},
         {{p_Output, "/s.png"}, {p_ImageFormat, "/s%04d.png"}, {p_SceneFormats, ""}}},
        {"they stay if the scene is chosen again",
         {"Pipeline", {}},
         {{p_Scene, "/s.x"}, {"submit", ""}, {p_Scene, "/s.x"}},
         {{p_ImageFormat, "/s%04d.png"}}},
        {"the next job has them too",
         {"Pipeline", {}},
         {{p_Output, "/b.png"}, {p_Scene, "/s.x"}, {"submit", ""}},
         {{p_ImageFormat, "/s%04d.png"}}},
        {"they follow another output, which stays",
         {"Pipeline", {}},
         {{p_Scene, "/s.x"}, {p_Output, "/b.png"}, {"choose", "Maya"}, {"choose", "Pipeline"}},
         {{p_Output, "/b.png"}, {p_ImageFormat, "/b%04d.png"}}},
        {"a scene can name them",
         {"MR", {}},
         {{p_Scene, "a.0001.mi"}},
         {{p_ImageFormat, "a.%04d.tif"}, {p_SceneFormats, "a.%04d.tif"}}},
        {"typed names are no guess, even if a scene had the same",
         {"MR", {}},
         {{p_Scene, "a.0001.mi"}, {p_Scene, "one.mi"}, {p_ImageFormat, "a.%04d.tif"}},
         {{p_ImageFormat, "a.%04d.tif"}, {p_SceneFormats, ""}}},
        {"even if this scene has them",
         {"MR", {}},
         {{p_Scene, "a.0001.mi"}, {p_ImageFormat, "a.%04d.tif"}},
         {{p_ImageFormat, "a.%04d.tif"}, {p_SceneFormats, ""}}},
        {"nor are those that a rule of the product gives",
         {"Noted", {}},
         {{p_Scene, "a.0001.mi"}, {p_Note, "/b"}},
         {{p_ImageFormat, "/b%d.tif"}, {p_SceneFormats, ""}}},
        {"another scene has other images",
         {"MR", {{p_ImageFormat, "a"}, {p_SceneFormats, "a"}}},
         {{p_Scene, "one.mi"}},
         {{p_ImageFormat, ""}, {p_SceneFormats, ""}}},
        {"also if the farm has learned more of the first one",
         {"MR", {{p_ImageFormat, "a%d;learned%d"}, {p_SceneFormats, "a%d"}}},
         {{p_Scene, "one.mi"}},
         {{p_ImageFormat, ""}, {p_SceneFormats, ""}}},
        {"also if the first one was found",
         {"Shots", {}},
         {{p_Note, "a.0001.mi"}, {p_Scene, "one.mi"}},
         {{p_ImageFormat, ""}}},
        {"also if another program was shown",
         {"MR", {{p_ImageFormat, "a"}, {p_SceneFormats, "a"}}},
         {{"choose", "Nuke"}, {p_Scene, "b.nk"}, {"choose", "MR"}},
         {{p_ImageFormat, ""}}},
        {"or if both were entered",
         {"MR", {}},
         {{p_Scene, "a.0001.mi"}, {"choose", "Nuke"}, {p_Scene, "b.nk"}, {"choose", "MR"}},
         {{p_ImageFormat, ""}}},
        {"or after a submission",
         {"MR", {}},
         {{p_Scene, "a.0001.mi"}, {"submit", ""}, {p_Scene, "one.mi"}},
         {{p_ImageFormat, ""}}},
    };
    Path::SetAllTranslations({{{0, "P:"}, {1, m_Directory}}});
    for (const auto& [reason, last, steps, expected] : k_Cases) {
        SCOPED_TRACE(reason);
        Choose(last.first);
        Load(*test::NewJob(m_Values.Type(), last.second));
        for (const auto& [step, value] : steps)
            Do(step, value);
        for (const auto& [name, value] : expected) {
            EXPECT_EQ(name == k_Lost ? JoinStrings(m_Values.GetLost(), ",") : m_Values.Get(name),
                      value)
                << name;
        }
    }
    Path::RemoveAllTranslations();
}

TEST_F(JobValuesTest, FollowTheDefaultsOfTheirProduct)
{
    const auto install = [](const String& name, const char* overlap) {
        const ParameterRow rows[] = {
            {.name = "Overlap", .flags = Parameter::JobParameter, .defaultValue = overlap}};
        return JobFactory::GetProduct(test::InstallProduct(rows, name));
    };
    const auto pixels = install("Pixels", "10");
    const auto parts = install("Parts", ".01");
    m_Values.SetProduct(pixels);
    Load(*test::NewJob(pixels->GetType()));
    m_Values.Enter(p_Name, "shot 9");
    m_Values.SetProduct(parts);
    EXPECT_EQ(m_Values.Get("Overlap"), ".01");
    EXPECT_EQ(m_Values.Get(p_Name), "shot 9");
    m_Values.Enter("Overlap", ".2");
    m_Values.SetProduct(pixels);
    EXPECT_EQ(m_Values.Get("Overlap"), ".2");
}

TEST_F(JobValuesTest, KeepThoseOfAProgramForItsOwnProducts)
{
    const auto install = [](const char* program, Parameter::TYPE extra,
                            std::initializer_list<ParameterRow> more = {}) {
        vector<ParameterRow> rows = {
            {.name = p_Scene, .flags = Parameter::JobParameter},
            {.name = p_Executable, .flags = Parameter::JobParameter, .defaultValue = program},
            {.name = p_MergeExecutable, .flags = Parameter::JobParameter},
            {.name = p_ImageFormat, .flags = Parameter::JobParameter},
            {.name = "Extra", .type = extra, .flags = Parameter::JobParameter}};
        rows.insert(rows.end(), more);
        return JobFactory::GetProduct(test::InstallProduct(rows, program));
    };
    const ParameterRow pattern = {.name = "Pattern", .flags = Parameter::JobParameter};
    const auto maya = install("Render", Parameter::Parameters, {pattern});
    const auto layers = install("Render", Parameter::Parameters);
    const auto nuke = install("nuke", Parameter::Text);

    const OptionMap typed = {
        {p_Scene, "a.ma"},      {p_Executable, "/bin/Render"}, {p_MergeExecutable, "/bin/merge"},
        {p_ImageFormat, "a%d"}, {"Extra", "-r arnold"},        {"Pattern", "a%d.ma"}};
    const auto countKept = [&] {
        const OptionMap values = m_Values.GetAll();
        return std::ranges::count_if(typed, [&](const auto& value) {
            const auto found = values.find(value.first);
            return found != values.end() && found->second == value.second;
        });
    };
    m_Values.SetProduct(maya);
    for (const auto& [name, value] : typed)
        m_Values.Enter(name, value);
    m_Values.SetProduct(nuke);
    EXPECT_EQ(countKept(), 1) << "only the scene";
    EXPECT_EQ(m_Values.Get(p_Executable), "nuke");
    m_Values.Enter("Extra", "-c 4G");
    m_Values.SetProduct(maya);
    EXPECT_EQ(countKept(), 6);
    m_Values.SetProduct(layers);
    EXPECT_EQ(countKept(), 5) << "it uses the same program";
    m_Values.SetProduct(nuke);
    EXPECT_EQ(m_Values.Get("Extra"), "-c 4G");
    m_Values.Enter(p_ImageFormat, "b%d");

    const auto moved = nuke->DeepCopy();
    moved->GetMutableParam(p_Executable).SetDefault("/opt/nuke");
    m_Values.SetProduct(moved);
    EXPECT_EQ(m_Values.Get(p_ImageFormat), "b%d") << "an administrator has changed the product";
    EXPECT_EQ(m_Values.Get("Extra"), "-c 4G");

    Load(*test::NewJob(moved->GetType(), {{p_Scene, "b.nk"}}));
    m_Values.SetProduct(maya);
    EXPECT_EQ(countKept(), 0) << "they belong to another scene";
}

TEST_F(JobValuesTest, ReplaceTextButNotIDsStatesAndTimes)
{
    const UID one("11111111-1111-1111-1111-111111111111");
    const OptionMap fixed{{p_Pool, one.ToString()},
                          {p_IncludeEngines, one.ToString()},
                          {p_ExcludeEngines, one.ToString()},
                          {p_WaitForJobID, one.ToString()},
                          {p_WaitForWholeJob, one.ToString()},
                          {p_Status, "1"},
                          {p_Created, "1111"},
                          {p_StartAfter, "1111"},
                          {p_ElapsedRealTime, "1111"}};
    const auto job = test::NewJob(TypeOf("Nuke"), fixed);
    job->Set(p_Scene, "/shot1/v1");
    job->Set(p_PacketSize, "1");

    const auto edited = SDuplicateJob(*job, /*copyDistributor=*/false);
    Choose("Nuke");
    Load(*job);
    m_Values.Replace("1", "2", /*exact=*/true);
    for (const auto& [name, value] : m_Values.GetAll())
        edited->SetParameter(name, value);
    ReplaceInValues(*job, "1", "2", /*exact=*/true);

    for (const auto& changed : {job, edited}) {
        EXPECT_EQ(changed->Type(), TypeOf("Nuke"));
        EXPECT_EQ(changed->Get(p_Scene), "/shot2/v2");
        EXPECT_EQ(changed->Get(p_PacketSize), "2");
        for (const auto& [name, value] : fixed)
            EXPECT_EQ(changed->Get(name), value) << name;
    }
}

TEST_F(JobValuesTest, IgnoreWhatWasDetectedForOldOnes)
{
    const struct {
        const char* reason;
        const char* product;
        std::pair<const char*, const char*> source;
        vector<std::pair<const char*, const char*>> steps; // while the source is looked at
        OptionMap expected;
    } k_Cases[] = {
        {"nothing has changed",
         "Maxwell",
         {p_Scene, "run_0007.mxs"},
         {},
         {{p_Name, "run"}, {p_Range, "7-8"}}},
        {"the range was entered",
         "Maxwell",
         {p_Scene, "run_0007.mxs"},
         {{p_Range, "3"}},
         {{p_Name, "run"}, {p_Range, "3"}}},
        {"another scene was entered",
         "Maxwell",
         {p_Scene, "run_0007.mxs"},
         {{p_Scene, "single.mb"}},
         {{p_Name, "single"}, {p_Range, ""}}},
        {"another product was chosen",
         "Maxwell",
         {p_Scene, "run_0007.mxs"},
         {{"choose", "Maya"}, {"choose", "Studio"}},
         {{p_Name, "run_0007"}, {p_Range, ""}}},
        {"text was replaced",
         "Studio",
         {p_Output, "/b.png"},
         {{"replace b with", "c"}},
         {{p_ImageFormat, "/c%04d.png"}}},
        {"these are the images of the other scene",
         "Shots",
         {p_Note, "a.0001.mi"},
         {{p_Scene, "one.mi"}},
         {{p_ImageFormat, ""}}},
    };
    for (const auto& [reason, product, source, steps, expected] : k_Cases) {
        SCOPED_TRACE(reason);
        Choose(product);
        Load(*test::NewJob(m_Values.Type()));
        m_Values.Enter(source.first, Complete(source.second));
        const auto detection = m_Values.StartDetection();
        ASSERT_TRUE(detection);
        EXPECT_FALSE(m_Values.StartDetection());
        EXPECT_TRUE(m_Values.IsDetecting());
        for (const auto& [step, value] : steps)
            Do(step, value);
        m_Values.AddDetected(detection->id, plonix::Detect(*detection));
        EXPECT_FALSE(m_Values.IsDetecting());
        for (const auto& [name, value] : expected)
            EXPECT_EQ(m_Values.Get(name), value) << name;
    }

    Choose("MR");
    m_Values.Load({{p_SceneNameFormat, "a.%04d.mi"}});
    m_Values.Enter(p_Scene, "on a slow server.mi");
    EXPECT_EQ(m_Values.Get(p_SceneNameFormat), "") << "the job would render the other scene";
    m_Values.Load({{p_Scene, "a.0001.mi"}, {p_SceneNameFormat, "a.%04d.mi"}});
    m_Values.Replace("a.0", "b.0", /*exact=*/true);
    EXPECT_EQ(m_Values.Get(p_SceneNameFormat), "") << "it still has the files of the other scene";
}

}
