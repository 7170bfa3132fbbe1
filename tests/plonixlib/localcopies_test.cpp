#include <gmock/gmock.h>

#include <plonix/jobeventhandler.h>
#include <plonix/jobevents.h>
#include <plonix/localcopies.h>
#include <plonix/processnames.h>
#include <plonix/rendernames.h>
#include <zelk/filestream.h>

#include "support/application.h"
#include "support/files.h"
#include "support/print.h"
#include "support/rememberedfile.h"
#include "support/sandbox.h"
#include "testmodules.h"

namespace {

using namespace plonix;
using namespace test;
using namespace std::chrono_literals;

class LocalCopies : public testing::Test {
protected:
    /// Creates a file whose content is its name.
    Path Source(const char* name) const
    {
        const Path path = Path(Folder()) / m_Job->ID().ToString() / name;
        Fill(path.c_str(), name);
        return path;
    }

    std::string CopiedContent(const Path& source) const
    {
        return Content(m_Job->CopyLocally(source).Dequote().c_str());
    }

    std::string TranslatedContent(const Path& source) const
    {
        return Content(
            Job::ProcessParameterNameCommands(source, "TranslateContents", m_Job.get(), nullptr)
                .c_str());
    }

    static void Finish(const std::shared_ptr<Job>& job)
    {
        FinishedJobEvt event;
        event.job = job;
        event.Trigger();
    }

    std::optional<JobEventHandler> m_Handler{std::in_place};
    const std::shared_ptr<Job> m_Job = NewJob({{.name = p_StartDirectory}}, {});
};

TEST_F(LocalCopies, AreSharedByAJobAndItsUnits)
{
    const Path folder = File::GetTempDir() / "LocalCopies" / m_Job->ID().ToString();
    EXPECT_EQ(NewUnit(*m_Job)->GetParameterString(p_JobLocalFolder), folder);
    EXPECT_TRUE(File::IsDirectory(folder));

    const Path source = Source("a b.scene");
    EXPECT_EQ(m_Job->CopyLocally(source), folder / "a b.scene");
    EXPECT_EQ(NewUnit(*m_Job)->CopyLocally(source.Enquote()), (folder / "a b.scene").Enquote());
    EXPECT_EQ(m_Job->CopyLocally("/no/such/file"), folder / "file");
}

TEST_F(LocalCopies, AreRefreshedOnlyFromANewerSource)
{
    const Path source = Source("scene"), copy = m_Job->CopyLocally(source);
    const auto second =
        std::chrono::floor<std::chrono::seconds>(std::filesystem::last_write_time(copy.c_str()));
    const struct {
        std::chrono::microseconds copied, saved;
        const char* expected;
    } cases[] = {
        {0ms, 500ms, "copy"}, // the file system of the copy stores whole seconds
        {500ms, 500001us, "copy"}, // the same for milliseconds
        {0ms, 1000ms, "saved"},    {500ms, 500ms, "copy"},
        {500ms, 600ms, "saved"},   {1us, 500ms, "saved"},
    };
    for (const auto& [copied, saved, expected] : cases) {
        Fill(copy.c_str(), "copy");
        std::filesystem::last_write_time(copy.c_str(), second + copied);
        Fill(source.c_str(), "saved");
        std::filesystem::last_write_time(source.c_str(), second + saved);
        EXPECT_EQ(CopiedContent(source), expected) << copied << " and " << saved;
    }
}

TEST_F(LocalCopies, NeverStandInForAnotherFile)
{
    Fill((m_Job->GetJobLocalFolder() / "first.txt").c_str(), "");
    vector<std::pair<Path, const char*>> sources;
    for (const char* name : {"2", "a/scene", "b/scene", "c/scene", "first.txt", ".sources"}) {
        sources.emplace_back(Source(name), name);
        std::filesystem::last_write_time(sources.back().first.c_str(),
                                         std::filesystem::file_time_type::clock::now() - 1h);
    }

    for (const auto& [source, name] : sources)
        EXPECT_EQ(CopiedContent(source), name);

    m_Handler.emplace();
    std::ranges::reverse(sources);
    for (const auto& [source, name] : sources)
        EXPECT_EQ(CopiedContent(source), name) << "after a restart";
}

TEST_F(LocalCopies, KeepTranslatedFilesApart)
{
    const Path first = Source("a/scene"), second = Source("b/scene");
    Fill(second.c_str(), "Z:/show/b");
    Fill(first.c_str(), "Z:/show/a");

    Path::AddTranslation({{0, "Z:/show"}, {1, "/mnt/show"}});
    EXPECT_EQ(CopiedContent(first), "Z:/show/a");
    EXPECT_EQ(TranslatedContent(first), "/mnt/show/a\r\n");
    EXPECT_EQ(TranslatedContent(second), "/mnt/show/b\r\n");
    EXPECT_EQ(CopiedContent(first), "Z:/show/a");
    Path::RemoveAllTranslations();
}

TEST_F(LocalCopies, AreTranslatedAgainAfterTheTranslationsChange)
{
    const Path source = Source("scene");
    Fill(source.c_str(), "Z:/show");
    std::filesystem::last_write_time(source.c_str(),
                                     std::chrono::file_clock::from_sys(std::chrono::sys_seconds()));
    for (const char* root : {"/mnt/old", "/mnt/new"}) {
        Path::SetAllTranslations({{{0, "Z:"}, {1, root}}});
        EXPECT_EQ(TranslatedContent(source), std::string(root) + "/show\r\n");
    }
    // Event commands can have put textures beside the copy.
    const Path copy = localcopies::TranslatedCopy(*m_Job, source);
    EXPECT_EQ(copy, m_Job->GetJobLocalFolder() / "scene");

    Path::SetAllTranslations({{{1, "/mnt/new"}}});
    EXPECT_EQ(localcopies::TranslatedCopy(*m_Job, source), source);
    EXPECT_TRUE(File::Exists(copy)) << "a renderer can be reading it";
    Path::RemoveAllTranslations();
}

TEST_F(LocalCopies, AreReplacedAfterAnotherMachineHasSavedTheScene)
{
    const Path source = Source("scene");
    Fill(source.c_str(), "Z:/old");
    Path::AddTranslation({{0, "Z:"}, {1, "/mnt"}});
    EXPECT_EQ(CopiedContent(source), "Z:/old");
    EXPECT_EQ(TranslatedContent(source), "/mnt/old\r\n");

    const RememberedFile remembered(source);
    Fill(source.c_str(), "Z:/new");
    std::filesystem::last_write_time(source.c_str(), std::chrono::file_clock::now() + 1s);
    EXPECT_EQ(CopiedContent(source), "Z:/new");
    EXPECT_EQ(TranslatedContent(source), "/mnt/new\r\n");
    Path::RemoveAllTranslations();
}

TEST_F(LocalCopies, KeepTheirChangesWhenProgramsRestart)
{
    const Path source = Source("scene");
    Fill(source.c_str(), "Z:/show");
    Path::SetAllTranslations({{{0, "Z:"}, {1, "/mnt"}, {2, ""}}, {{0, ""}}});
    Fill(localcopies::TranslatedCopy(*m_Job, source).c_str(), "changed");
    Path::SetAllTranslations({{{0, "Z:"}, {1, "/mnt"}}});
    EXPECT_EQ(TranslatedContent(source), "changed") << "a master forgets empty roots";

    ReplaceFile(
        m_Job->GetJobLocalFolder() / ".sources/scene",
        [&](OutFile& record) { record.Put("translated " + source); }, /*binaryString=*/true);
    EXPECT_EQ(TranslatedContent(source), "changed")
        << "an earlier version recorded only the source";
    Path::SetAllTranslations({{{0, "Z:"}, {1, "/mnt/new"}}});
    EXPECT_EQ(TranslatedContent(source), "/mnt/new/show\r\n");
    Path::RemoveAllTranslations();
}

TEST_F(LocalCopies, AreMadeOfFilesInTheStartDirectory)
{
    const Path project = Source("my project/scenes/scene").Branch().Branch();
    Fill((project / "scenes/scene").c_str(), "Z:/show");
    Path::AddTranslation({{0, "Z:/show"}, {1, "/mnt/show"}});
    const std::pair<Path, Path> cases[] = {
        {project, "scenes/scene"},
        {project.Enquote(), "\"scenes/scene\""},
        {project / "scenes/scene", "scene"}, // in the directory of a file
    };
    for (const auto& [start, scene] : cases) {
        m_Job->Set(p_StartDirectory, start);
        EXPECT_EQ(CopiedContent(scene), "Z:/show");
        EXPECT_EQ(TranslatedContent(scene), "/mnt/show\r\n");
    }
    Path::RemoveAllTranslations();
}

TEST_F(LocalCopies, AreLinkedWithThePathsOfTheirSources)
{
    namespace fs = std::filesystem;
    Path::AddTranslation({{0, "Z:"}, {1, "/mnt"}});
    const auto linkedCopy = [](const Job& job, const Path& source) {
        return localcopies::LinkedCopy(job, localcopies::TranslatedCopy(job, source), source);
    };
    for (const char* name : {"sh010/comp/a b", "sh020/comp/a b", "sh020/comp/a b", "1/2/3/4/5/c"}) {
        const Path source = Source(name), copy = linkedCopy(*m_Job, source);
        EXPECT_TRUE(copy.EndsWith(source)) << copy;
        EXPECT_EQ(Content(copy.c_str()), std::string(name) + "\r\n");

        vector<Path> nodes;
        copy.Nodes(nodes);
        const Path& countedFromTheFront = nodes[source.Nodes() - 1];
        const Path image = "/out" / countedFromTheFront / "a.exr";
        EXPECT_EQ(localcopies::FindNamedAfterCopy(*m_Job, {image}), image) << copy;
    }

    const Path folder = m_Job->GetJobLocalFolder();
    for (const auto& entry : fs::recursive_directory_iterator(folder.c_str()))
        EXPECT_FALSE(entry.is_symlink()) << entry;
    fs::remove_all(folder.c_str());
    m_Handler.emplace();
    Finish(m_Job);
    EXPECT_FALSE(File::Exists(folder + ".links")) << "after a restart";

    const auto otherJob = NewJob({{.name = p_StartDirectory}}, {});
    const Path source = Source("scene"), otherFolder = otherJob->GetJobLocalFolder();
    Fill((otherFolder + ".links").c_str(), "no directory");
    EXPECT_EQ(linkedCopy(*otherJob, source), otherFolder / "scene");
    Path::RemoveAllTranslations();
    EXPECT_EQ(linkedCopy(*otherJob, source), source);
}

TEST_F(LocalCopies, AreNoticedIfASceneAsksForADirectoryAboveThem)
{
    const Path source = Source("scene"), temp = File::GetTempDir();
    const ModulesDirectory modules;
    modules.InstallProducts();
    UID nuke;
    ASSERT_TRUE(JobFactory::FindType("Nuke", nuke));
    const auto job = NewJob(nuke, {{p_Scene, source}});
    vector<Path> nodes;
    temp.Nodes(nodes);
    // The scene shares the directories above this one.
    const size_t last = nodes.size() - 2;
    const auto isNoticed = [&](String pattern, const Path& image) {
        Path::SetAllTranslations({{{0, "P:"}, {1, "/mnt"}}});
        Fill(source.c_str(), pattern.Replace("#", std::to_string(last)).c_str());
        File::Delete(job->GetJobLocalFolder());
        localcopies::LinkedCopy(*job, localcopies::TranslatedCopy(*job, source), source);
        Path::RemoveAllTranslations();

        File::Delete(source); // the artist can change it while the copy is rendered
        return !localcopies::FindNamedAfterCopy(*job, {"/out/a.exr", image}).Empty();
    };

    const Path image = "/out" / nodes[last] / "a.exr";
    EXPECT_TRUE(localcopies::FindNamedAfterCopy(*job, {image}).Empty()) << "there is no copy";
    constexpr const char* k_Name =
        R"(file "P:/out/\[lindex \[split \[value root.name] /] #]/a.exr")";
    EXPECT_TRUE(isNoticed(k_Name, image));
    EXPECT_TRUE(isNoticed(R"([lindex [file split [value root.name]] #]_a.exr)", image));
    EXPECT_TRUE(isNoticed(R"(\[join \[lrange \[split \[value root.name] /] 0 #] /]/a.exr)",
                          temp.Branch() / "a.exr"));
    EXPECT_TRUE(isNoticed(k_Name, "/out/" + nodes[last] + "_a.exr"));
    EXPECT_TRUE(isNoticed(k_Name, nodes[last] / "out/a.exr"));
    EXPECT_FALSE(isNoticed(k_Name, "/out/comp_" + nodes[last] + "l/a.exr"));
    EXPECT_FALSE(isNoticed(k_Name, "/out/b.exr"));
    for (const char* pattern : {
             R"(P:/out/tmp/\[lindex \[split \[value root.name] /] end-#]/a.exr)",
             R"(P:/out/tmp/\[lindex \[split \[file tail \[value root.name]] _] #].exr)",
             R"(P:/out/tmp/\[lindex \[split \[file tail \[value root.name]] " "] #].exr)",
             R"(P:/out/tmp/\[lindex \[split \[value root.name] /] 1#].exr)",
             R"([if {[string range [value root.name] 0 #] eq "P:"} {set r P:}]/out/tmp/a.exr)",
             R"([expr [value root.first_frame] - #])",
         })
        EXPECT_FALSE(isNoticed(pattern, image)) << pattern;
}

TEST_F(LocalCopies, AreDeletedWhenTheirJobFinishes)
{
    const auto otherJob = NewJob();
    const Path copy = m_Job->CopyLocally(Source("scene"));
    const Path otherFolder = otherJob->GetJobLocalFolder();

    Finish(m_Job);
    EXPECT_FALSE(File::Exists(copy.Branch()));
    EXPECT_TRUE(File::Exists(otherFolder));

    m_Handler.emplace();
    EXPECT_TRUE(File::Exists(otherFolder)) << "a restart keeps the copies";
    Finish(otherJob);
    EXPECT_FALSE(File::Exists(otherFolder));
}

}
