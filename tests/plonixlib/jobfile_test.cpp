#include <gmock/gmock.h>

#include <plonix/datetext.h>
#include <plonix/jobfile.h>
#include <plonix/processjob.h>
#include <plonix/rendernames.h>
#include <plonix/sequencedistributor.h>
#include <zelk/format.h>

#include "support/application.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"
#include "testjobs.h"

namespace {

using namespace plonix;
using namespace test;
using testing::ElementsAre;

constexpr ParameterRow k_JobFileRows[] = {
    {.name = "Token", .type = Parameter::Password},
    {.name = p_Scene, .type = Parameter::File},
    {.name = "Output", .type = Parameter::File},
    {.name = p_ImageFormat, .type = Parameter::FileList},
    {.name = p_StartDirectory, .type = Parameter::Dir},
    {.name = "Converter", .type = Parameter::File},
    {.name = "Project", .type = Parameter::Dir},
    {.name = "RenderDir", .type = Parameter::Dir},
    {.name = "InSequence", .type = Parameter::File},
    {.name = "OutSequence", .type = Parameter::File},
};

class JobFileTest : public testing::Test {
protected:
    /// The ID of the job that Section(number) describes.
    static String IDText(int number) { return SFormat("%08x-0000-0000-0000-000000000000", number); }

    String Section(int number, const String& keys = {}) const
    {
        return SFormat("[%s]\nType = %s\nName = %d\n%s\n", IDText(number).c_str(),
                       m_ProductName.c_str(), number, keys.c_str());
    }

    JobFile Read(const String& content, bool keepIDs) const
    {
        Fill(m_Path.c_str(), content);
        return JobFile(m_Path, /*readNow=*/true, keepIDs);
    }

    static vector<String> Names(const JobFile& file)
    {
        vector<String> names;
        for (const auto& job : file)
            names.push_back(job->Name());
        return names;
    }

    const String m_ProductName = "Product " + UID(/*generate=*/true).ToString();
    const UID m_Type = InstallProduct(k_JobFileRows, m_ProductName);
    const Path m_Path = Path(Folder()) / (m_Type.ToString() + ".pj");
};

TEST_F(JobFileTest, ReadsBackAnyValue)
{
    std::string everyByte;
    for (int byte = 0; byte < 256; ++byte)
        everyByte += static_cast<char>(byte);
    const auto job = NewJob(m_Type,
                            {{"Name", "  a\r\n[b]\n; c = d\t"},
                             {"Creator", "\"quoted\" \\n"},
                             {"Note", everyByte},
                             {"Long", String('x', 70'000)}});
    job->SetParent(UID::Full);

    JobFile written;
    written.push_back(job);
    written.SaveJobs(m_Path);

    const JobFile read(m_Path);
    ASSERT_EQ(read.size(), 1u);
    EXPECT_EQ(read.front()->ToString(), job->ToString());
}

TEST_F(JobFileTest, ForgetsAValueThatWasReset)
{
    JobFile file = Read(Section(1, "Priority = 9") + Section(2), /*keepIDs=*/true);
    file.pop_front();
    file.front()->SetPriority(50);
    file.SaveJobs();

    const JobFile read(m_Path);
    EXPECT_THAT(Names(read), ElementsAre("2", "1"));
    EXPECT_EQ(read.back()->Priority(), 50);
}

TEST_F(JobFileTest, ListsIndependentJobsFirst)
{
    const JobFile file = Read(Section(1, "WaitForJobID = x") + Section(2, "ID = " + IDText(9))
                                  + "[no ID]\nName = skipped\n" + Section(3),
                              /*keepIDs=*/true);
    ASSERT_THAT(Names(file), ElementsAre("3", "2", "1"));
    EXPECT_EQ((*std::next(file.begin()))->ID().ToString(), IDText(2));
    EXPECT_EQ(file.back()->Get(p_WaitForJobID), "x");
    EXPECT_EQ(file.back()->Get(p_Type), m_Type.ToString());
}

/// The master would not wait for a job that it receives later.
TEST_F(JobFileTest, ListsEachJobBehindThoseThatItWaitsFor)
{
    const auto waiting = [this](int number, int other) {
        return Section(number, "WaitForJobID = " + IDText(other));
    };
    const String chain = waiting(1, 2) + waiting(2, 3) + waiting(3, 4) + Section(4);
    EXPECT_THAT(Names(Read(chain, /*keepIDs=*/true)), ElementsAre("4", "3", "2", "1"));
    EXPECT_THAT(Names(Read(chain, /*keepIDs=*/false)), ElementsAre("4", "3", "2", "1"));

    const String circle = waiting(1, 2) + waiting(2, 3) + waiting(3, 2) + waiting(4, 4);
    EXPECT_THAT(Names(Read(circle, /*keepIDs=*/true)), ElementsAre("3", "2", "1", "4"));
}

TEST_F(JobFileTest, NewIDsKeepTheKindOfEachDependency)
{
    // With this many, the new IDs are as good as never in the old order.
    constexpr int k_Count = 20;
    String content, ids = "junk;" + IDText(500), kinds = "1;0";
    for (int number = 1; number <= k_Count; ++number) {
        content += Section(number);
        ids += ';' + IDText(number);
        kinds += number % 2 ? ";1" : ";0";
    }
    content += Section(99, "WaitForJobID = " + ids + "\nWaitForWholeJob = " + kinds);

    JobFile file = Read(content, /*keepIDs=*/false);
    const auto waiting = file.back();
    file.pop_back();

    map<UID, Job::DependencyType> expected = {{UID(IDText(500)), Job::k_MatchingWork}};
    for (const auto& job : file) {
        EXPECT_NE(job->ID().ToString(), IDText(job->Name().Int()));
        expected[job->ID()] = job->Name().Int() % 2 ? Job::k_WholeJob : Job::k_MatchingWork;
    }
    EXPECT_EQ(expected.size(), k_Count + 1u);
    EXPECT_EQ(waiting->GetDependencies(), expected);
    EXPECT_FALSE(waiting->Get(p_WaitForJobID).Contains("junk"));
}

TEST_F(JobFileTest, ReadsNewJobsOnlyIfItLosesNone)
{
    const String mark = "\xEF\xBB\xBF";
    const String sameID = Section(1).Replace("]", " again]");
    const struct {
        String content;
        size_t jobs; // none: the file is refused
    } cases[] = {
        {"", 0},
        {Section(1) + Section(2), 2},
        {Section(1) + Section(1), 0},
        {Section(1) + sameID, 0},
        {Section(1) + "[comp]\nType = " + m_ProductName, 0},
        {mark + Section(1) + Section(2), 2},
        {Section(1) + mark + Section(2), 0}, // two files in one
        {"[notes]\nby = Ann\n" + Section(1) + '[' + IDText(1) + "]\nPriority = 9\n", 1},
        {Section(1) + Section(2, "WaitForJobID = " + IDText(1)), 2},
        {Section(1) + Section(2, "WaitForJobID = render"), 0},
    };
    for (const auto& [content, expected] : cases) {
        Fill(m_Path.c_str(), content);
        try {
            const auto jobs = ReadNewJobs(m_Path, /*pools=*/{});
            EXPECT_EQ(jobs.size(), expected) << content;
            for (const auto& [awaited, kind] : jobs.back()->GetDependencies())
                EXPECT_EQ(awaited, jobs.front()->ID()) << content;
        } catch (const Exception& e) {
            EXPECT_EQ(expected, 0u) << content << e.Message();
        }
    }
}

TEST_F(JobFileTest, KeepsTheOrderOfNewJobsButPutsEachBehindThoseThatItWaitsFor)
{
    const auto waiting = [this](int number, const vector<int>& others) {
        String ids;
        for (const int other : others)
            ids += IDText(other) + ';';
        return Section(number, "WaitForJobID = " + ids);
    };
    const std::pair<String, vector<String>> cases[] = {
        {Section(3) + Section(1) + waiting(4, {1}) + Section(2), {"3", "1", "4", "2"}},
        {waiting(5, {1, 2, 3, 4}) + Section(3) + Section(2) + Section(4) + Section(1),
         {"3", "2", "4", "1", "5"}},
        {Section(4) + waiting(2, {1}) + waiting(1, {2}) + Section(3), {"4", "1", "2", "3"}},
    };
    for (const auto& [content, expected] : cases) {
        Fill(m_Path.c_str(), content);
        vector<String> names;
        for (const auto& job : ReadNewJobs(m_Path, /*pools=*/{}))
            names.push_back(job->Name());
        EXPECT_EQ(names, expected) << content;
    }
}

TEST_F(JobFileTest, FindsTheFilesOfNewJobsBesideIt)
{
    const Path folder = m_Path.Branch();
    Fill((folder / "here.mi").c_str(), "");
    const struct {
        OptionMap written;
        OptionMap changed; // '@' is the folder
    } cases[] = {
        {{{p_Scene, "a.pov"}, {"Output", "../a.png"}, {"Converter", "echo"}},
         {{p_Scene, "@/a.pov"}, {"Output", Path(folder / "..").MakeAbsolute() / "a.png"}}},
        {{{p_Scene, "/a.pov"}, {"Output", "$(Scene.Path)/a.png"}}, {}},
        {{{p_ImageFormat, "a%d.png;/b%d.png"}}, {{p_ImageFormat, "@/a%d.png;/b%d.png"}}},
        {{{"RenderDir", "images"}}, {{"RenderDir", "@/images"}}},
        {{{"InSequence", "in/a.####.tif"}, {"OutSequence", "b.%04d.[1-10].png"}},
         {{"InSequence", "@/in/a.####.tif"}, {"OutSequence", "@/b.%04d.[1-10].png"}}},
        {{{"Project", "walk"}, {"RenderDir", "images"}}, {{"Project", "@/walk"}}},
        // The renderer writes what a scene names into its own directory.
        {{{p_Scene, "here.mi"}, {p_ImageFormat, "a%d.tif"}, {p_SceneFormats, "a%d.tif"}},
         {{p_Scene, "@/here.mi"}}},
        {{{p_Scene, "here.mi"}, {p_ImageFormat, "a%d.tif"}, {p_StartDirectory, "/s"}},
         {{p_Scene, "@/here.mi"}}},
        {{{p_Scene, "h$(Frame.Pad:3).mi"}, {p_StartDirectory, "/s"}},
         {{p_Scene, "@/h$(Frame.Pad:3).mi"}}},
        // Saved jobs
        {{{p_Scene, "gone.mi"}, {"Output", "a.tif"}, {p_StartDirectory, "/s"}}, {}},
        {{{p_Scene, "/s/here.mi"}, {"Output", "a.tif"}, {p_StartDirectory, "/s"}}, {}},
        {{{"Output", "a.tif"}, {p_StartDirectory, "work"}}, {{p_StartDirectory, "@/work"}}},
    };
    for (const auto& [written, changed] : cases) {
        String keys;
        OptionMap expected = written;
        for (const auto& [name, value] : written)
            keys += name + " = " + value + "\n";
        for (const auto& [name, value] : changed)
            expected[name] = String(value).Replace("@", folder);
        Fill(m_Path.c_str(), Section(1, keys));

        const auto job = ReadNewJobs(m_Path, /*pools=*/{}).front();
        for (const auto& [name, value] : expected)
            EXPECT_EQ(job->Get(name), value) << keys;
    }
}

TEST_F(JobFileTest, RefusesNewJobsIfTheirProductIsRemovedMeanwhile)
{
    Fill(m_Path.c_str(), Section(1, "Scene = a\nStartAfter = 20:00"));
    const auto readTime = std::exchange(ReadWrittenTime, [](const String&) {
        ProductManager::ResetProducts(); // as when the connection is lost
        return std::optional(Time());
    });
    EXPECT_THAT([&] { ReadNewJobs(m_Path, /*pools=*/{}); },
                testing::ThrowsMessage<Exception>(testing::HasSubstr("connection")));
    ReadWrittenTime = readTime;
}

TEST_F(JobFileTest, ConvertsLatin1UnlessTheDiskHasSuchNames)
{
    const String latin1 = "Gr\xF6\xDF\x65 \x96", utf8 = "Größe –";
    const std::pair<vector<String>, String> cases[] = {
        {{}, utf8},
        {{latin1}, latin1},
        {{latin1, utf8}, utf8}, // earlier jobs may have created the first
    };
    for (const auto& [existing, expected] : cases) {
        const Path folder = Path(Folder()) / UID(/*generate=*/true).ToString();
        for (const String& name : existing)
            (folder / name).MakeDir();
        Fill(m_Path.c_str(),
             Section(1, "RenderDir = " + folder / latin1 / "images")
                 + Section(2, "Name = " + latin1 + "\nNote = " + utf8));

        const auto jobs = ReadNewJobs(m_Path, /*pools=*/{});
        EXPECT_EQ(jobs.front()->Get("RenderDir"), folder / expected / "images");
        EXPECT_EQ(jobs.back()->Name(), expected);
        EXPECT_EQ(jobs.back()->Note(), utf8);
    }
}

TEST_F(JobFileTest, LooksForEachPathOfAValueInLatin1)
{
    const auto toLatin1 = [](String text) {
        return text.Replace("ö", "\xF6").Replace("ß", "\xDF").Replace("ü", "\xFC");
    };
    const Path folder = Path(Folder()) / UID(/*generate=*/true).ToString();
    for (const String& name :
         {toLatin1("größe"), toLatin1("two größe"), toLatin1("für"), String("für")})
        (folder / name).MakeDir();
    Path::AddTranslation({{0, "P:"}, {1, folder}});

    const std::pair<const char*, bool> cases[] = {
        // '@' is the folder
        {"cat @/größe/in.txt", true},
        {"ls @/größe -l", true},
        {"ls \"@/two größe\" -l", true},
        {"sh -c \"ls @/größe\"", true},
        {"sh -c \"ls '@/two größe' -l\"", true},
        {"render --out=@/größe/new.png", true},
        {"render --out=\"@/two größe/new.png\"", true},
        {"cp @/öl/a @/größe/", true},
        {"@/a.png;@/größe/b.png", true},
        {"type P:\\größe\\in.txt", true},
        {"cat @/für/in.txt", false},
        {"cat @/öl/in.txt", false},
        {"echo größe", false},
    };
    for (const auto& [text, keeps] : cases) {
        const String utf8 = String(text).Replace("@", folder), latin1 = toLatin1(utf8);
        Fill(m_Path.c_str(), Section(1, "Command = " + latin1));
        EXPECT_EQ(ReadNewJobs(m_Path, /*pools=*/{}).front()->Get("Command"), keeps ? latin1 : utf8);
    }
    Path::RemoveAllTranslations();
}

constexpr ParameterRow k_ModuleChoices[] = {
    {.name = "Size", .type = Parameter::Choice, .choices = {{"2K", "Small"}, {"4K", "Large"}}},
    {.name = "Quality", .type = Parameter::Choice, .choices = {{"-draft"}, {"-final"}}},
    {.name = "Codec", .type = Parameter::Choice},
    {.name = "-aa", .type = Parameter::Alternate, .settings = {{Setting::Alternate, "-noaa"}}},
};

TEST_F(JobFileTest, ReadsTheValuesOfNewJobsAsPeopleWriteThem)
{
    const auto product = NewProduct("Values");
    ProcessJob::FillProduct(*product);
    SequenceDistributor::FillProduct(*product);
    AddRows(*product, k_ModuleChoices);
    JobFactory::InstallProduct(product);
    const String pool = IDText(7);

    const struct {
        const char* name;
        String written;
        std::optional<String> stored; // none: the file is refused
    } cases[] = {
        {"Pool", "night", pool},
        {"Pool", "Whole System", UID::Null.ToString()},
        {"Pool", pool, pool},
        {"Pool", "nihgt", {}},
        {"WorkEngine", "render-01", {}},

        {"ExcludeEngines", "none", "none"},
        {"ExcludeEngines", "render-01 {" + pool + "}", "render-01 {" + pool + "}"},
        {"ExcludeEngines", pool + ", render-01", {}},
        {"IncludeEngines", pool + "; " + IDText(8) + ",", pool + ", " + IDText(8) + ","},
        {"IncludeEngines", "render-01", {}},

        {"WaitForWholeJob", "yes", "1"},
        {"WaitForWholeJob", "Matching work;Whole Job;0;", "0;1;0"},
        {"WaitForWholeJob", "frames", {}},

        {"CheckReturnValue", "off", "no"},
        {"CheckReturnValue", "True", "yes"},
        {"CheckReturnValue", "0", "0"},
        {"CheckReturnValue", "-1", "-1"},
        {"CheckReturnValue", "Engine Default", "Engine Default"},
        {"CheckReturnValue", "never", {}},

        {"Status", "paused", "-1"},
        {"Status", "-1", "-1"},
        {"Status", "Pausd", {}},
        {"Status", "yes", {}},
        {"DistributeMode", "Reverse", "2"},
        {"DistributeMode", "$(Mode)", "$(Mode)"},
        {"StaggerMode", "stagger all work", ""},
        {"StaggerMode", "engines", {}},
        {"ErrorDetectPosition", "yes", "1"},
        {"ErrorDetectPosition", "Anywhere in the output line", "1"},
        {"ErrorDetectPosition", "end", {}},
        {"ProcessPriority", "low", "low"},
        {"Size", "large", "4K"},
        {"Size", "HD", "HD"},
        {"-noaa", "1", "1"},
        {"Quality", "none", "none"},
        {"Codec", "prores", "prores"},

        {"CPUs", "One per core", "1"},
        {"CPUs", "$(Cores)", "$(Cores)"},
        {"FailureLimit", "No limit", "0"},
        {"RAM", "Expect to use: 1500", "1500"},
        {"RAM", "1500 MB", "1500 MB"},
        {"RAM", "16 GB", "15200"},
        {"RAM", "expect to use: 1,5gb", "1425"},
        {"RAM", "0", "0"},
        {"UsageLimit", "Engine Limit: -2", "-2"},
        {"UsageLimit", "engine limit: 2", "-2"},
        {"UsageLimit", "none", "none"},
        {"OvertimeKill", "off", "off"},
        {"IdleTimeout", "Engine Default", ""},

        {"Name", "Paused", "Paused"},
        {"ErrorStarts", "  off", "off"},
    };
    for (const auto& [name, written, stored] : cases) {
        const String key = String(name) + " = " + written;
        Fill(m_Path.c_str(), '[' + IDText(1) + "]\nType = Values\n" + key);
        try {
            const auto job = ReadNewJobs(m_Path, {{UID(pool), "Night"}}).front();
            EXPECT_EQ(job->Get(name), stored) << key;
        } catch (const Exception& e) {
            EXPECT_FALSE(stored) << key << e.Message();
            EXPECT_TRUE(e.Message().Contains(name) && e.Message().Contains(written)) << e.Message();
        }
    }
}

/// Python's configparser writes names in lowercase, but scripts ask for those of the parameters.
TEST_F(JobFileTest, GivesValuesOfNewJobsTheNamesOfTheirParameters)
{
    Fill(m_Path.c_str(), Section(1, "priority = 9\nrenderdir = /images\nmyShot = a"));
    const auto job = ReadNewJobs(m_Path, /*pools=*/{}).front();
    EXPECT_THAT(job->GetNames(), testing::IsSupersetOf({p_Priority, "RenderDir", "myShot"}));
    EXPECT_EQ(job->Priority(), 9);
}

/// A job window shows the rest, so that its user can correct the job.
TEST_F(JobFileTest, LeavesOutUnreadableValuesIfTheCallerTakesTheReasons)
{
    Fill(m_Path.c_str(),
         Section(1, "Status = Pausd\nPriority = 9\nWaitForJobID = comp;" + IDText(2))
             + Section(2, "Status = Paused"));
    vector<String> unreadable;
    const auto jobs = ReadNewJobs(m_Path, /*pools=*/{}, &unreadable);
    EXPECT_EQ(unreadable.size(), 2u);
    ASSERT_EQ(jobs.size(), 2u);
    EXPECT_TRUE(jobs.front()->IsPaused());
    EXPECT_EQ(jobs.back()->Priority(), 9);
    EXPECT_FALSE(jobs.back()->Has(p_Status));
    EXPECT_EQ(jobs.back()->Get(p_WaitForJobID), jobs.front()->ID().ToString());
}

TEST_F(JobFileTest, StopsAtAJobWithoutAKnownType)
{
    const struct {
        const char* keys;
        int error;
        String message;
    } cases[] = {
        {"Name = 2", 0x2000000e, "No Type for Job section [" + IDText(2) + "]"},
        {"Type = %s", 0x20000004, "Type {%s} unknown in Job section [" + IDText(2) + "]"},
    };
    for (const auto& [keys, error, message] : cases) {
        Fill(m_Path.c_str(), Section(1) + '[' + IDText(2) + "]\n" + keys);
        JobFile file;
        try {
            file.ReadJobs(m_Path, /*keepIDs=*/true);
            ADD_FAILURE() << "accepted " << keys;
        } catch (const FileException& e) {
            EXPECT_EQ(e.Error(), error);
            EXPECT_EQ(e.Message(), message);
            EXPECT_EQ(e.Filename(), m_Path);
        }
        EXPECT_THAT(Names(file), ElementsAre("1"));
    }
}

TEST_F(JobFileTest, ConvertsTheOldUsageLimit)
{
    JobFile file = Read(Section(1, "UsageLimit = -1") + Section(2, "UsageLimit = -2"), true);
    file.ConformFromVersion(0x400f0004);
    EXPECT_EQ(file.back()->UsageLimit(), -1);
    file.ConformFromVersion(0x400f0003);
    EXPECT_EQ(file.back()->UsageLimit(), 0);
    EXPECT_EQ(file.front()->UsageLimit(), -2);
}

TEST_F(JobFileTest, KeepsASecretFromOtherUsers)
{
    using std::filesystem::perms;
    JobFile file = Read(Section(1), /*keepIDs=*/true);
    const auto permissionsAfterSaving = [&] {
        file.SaveJobs();
        return std::filesystem::status(m_Path.c_str()).permissions();
    };
    std::filesystem::permissions(m_Path.c_str(), perms(0644));
    EXPECT_EQ(permissionsAfterSaving(), perms(0644));

    file.front()->SetParameter("Token", "secret");
    EXPECT_EQ(permissionsAfterSaving(), perms(0600));
    EXPECT_EQ(JobFile(m_Path).front()->Get("Token"), "secret");

    std::filesystem::permissions(m_Path.c_str(), perms(0644));
    ProductManager::ResetProducts(); // as when the connection is lost
    EXPECT_EQ(permissionsAfterSaving(), perms(0600));
}

TEST_F(JobFileTest, SurvivesDamage)
{
    const String content = Section(1, "WaitForJobID = " + IDText(1) + "\nWaitForWholeJob = 0;1");
    ASSERT_EQ(Read(content, /*keepIDs=*/false).size(), 1u);
    Mutate(content, [&](const std::string& damaged) { Read(damaged, /*keepIDs=*/false); }, 500);
}

}
