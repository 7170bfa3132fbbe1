#include <plonix/archivemessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/jobevents.h>
#include <zelk/threadpool.h>

#include "jobstorefixture.h"
#include "wx/zip.h"

using namespace test;
using namespace testing;
namespace fs = std::filesystem;

namespace {

class ArchivesTest : public JobStoreTest {
protected:
    ArchivesTest() { SetOption("ArchiveOnDelete", "yes"); }

    void UseFolder(const String& folder) { SetOption("ArchiveFolder", farm.directory / folder); }
    void Revive(const UID& job) { farm.Receive(client, ReviveJobMsg::Create(job)); }

    RecordingHost::Messages List()
    {
        farm.Receive(client, GetZjobsMsg::Create());
        ThreadPool::Flush();
        return farm.host.Take(client);
    }

    int64 CountArchives()
    {
        return std::ranges::count(List(), ZjobsMsg::TYPE(), &plonix::Message::Type);
    }
};

TEST_F(ArchivesTest, AnArchivedJobComesBackWithItsHistoryAndSurvivesARestart)
{
    UseFolder("archives");
    farm->watchers.AddWatch(JobArchivedEvt::TYPE(), client);
    const UID id = Insert(NewSequenceJob("1-3", {{p_Name, "Szene Ü"}, {p_JobIsDeleted, "1"}}));
    Record(*TakeUnit(id), JobStatus::Assigned);
    Erase(id);

    const fs::path archive = FileOf(id, ".zjob", "archives");
    EXPECT_FALSE(fs::exists(FileOf(id, ".job")));
    const auto notices = farm.host.Take<ZjobsMsg>(client);
    ASSERT_THAT(notices, SizeIs(1));
    EXPECT_EQ(notices[0]->m_Size, fs::file_size(archive));

    const auto listed = List();
    ASSERT_THAT(listed, SizeIs(3));
    EXPECT_EQ(ZjobsMsg::From(listed[1])->m_ID, id);
    EXPECT_EQ(ZjobsMsg::From(listed[1])->m_Name, "Szene Ü");

    farm->watchers.AddWatch(NewJobEvt::TYPE(), client);
    Revive(id);
    const auto revived = farm.host.Take<JobMsg>(client);
    ASSERT_THAT(revived, SizeIs(1));
    EXPECT_TRUE(revived[0]->m_WithStatus) << "clients would show a progress of 0 %";
    EXPECT_FALSE(farm->jobs.WasDeletedRecently(id));
    EXPECT_TRUE(fs::is_empty(archive.parent_path()));

    farm.Restart();
    EXPECT_EQ(ValueOf(id, p_Name), "Szene Ü");
    EXPECT_THAT(RecordsOf(id), ElementsAre(JobStatus::Assigned));
}

TEST_F(ArchivesTest, AJobsValuesChooseTheFolderButCannotLeaveIt)
{
    UseFolder("archives/$(Name)");
    const std::pair<const char*, const char*> cases[] = {
        {"shot", "archives/shot"},
        {"../escaped", ""},
        {"a\\..\\..\\escaped", ""},
    };
    for (const auto& [name, directory] : cases) {
        const UID id = Insert(NewSequenceJob("1", {{p_Name, name}}));
        Erase(id);
        EXPECT_TRUE(fs::exists(FileOf(id, ".zjob", directory))) << name;
    }
}

TEST_F(ArchivesTest, AreFoundWhereverTheJobsValuesHavePutThem)
{
    const String pool = UID(true).ToString();
    const std::pair<const char*, OptionMap> cases[] = {
        {"archives/$(Creator)", {{p_Creator, "ann"}}},
        {"archives/$(Creator)", {{p_Creator, R"(STUDIO\ann)"}}},
        {"archives/$(Creator)", {{p_Creator, ".."}}},
        {"archives/$(Name.Left(3))/old", {{p_Name, "shot"}}},
        {"archives/of $(Creator) (old)", {{p_Creator, "ann"}}},
        {"archives/$(Pool)/$(Creator)", {{p_Creator, "ann"}}},
        {"archives/$(Pool)/$(Creator)", {{p_Creator, "ann"}, {p_Pool, pool}}},
        {"archives[/pool $(Pool)]/$(Creator)", {{p_Creator, "ann"}}},
        {"archives[/pool $(Pool)]/$(Creator)", {{p_Creator, "ann"}, {p_Pool, pool}}},
        {"archives/$(CurrentDate:%Y/%m/%d)", {}},
        {"archives/$(MachineName)", {}},
        {"archives [old]", {}},
        {"", {}},
    };
    for (const auto& [folder, values] : cases) {
        UseFolder(folder);
        const UID id = Insert(NewSequenceJob("1", values));
        Erase(id);
        EXPECT_EQ(CountArchives(), 1) << folder;
        farm.Receive(client, DeleteZjobMsg::Create(id));
        EXPECT_EQ(CountArchives(), 0) << folder;
    }
}

TEST_F(ArchivesTest, AreSearchedOnlyWhereTheFolderCanBe)
{
    const struct {
        const char* folder;
        const char* directory;
        bool isFound = false;
    } k_Cases[] = {
        {"dates/$(CurrentDate:%Y/%m)", "dates/2019/01", /*isFound=*/true},
        {"dates/$(CurrentDate:%Y/%m)", "dates/2019"},
        {"projects/$(Name)/archive", "projects/shot"},
        {"projects/$(Name)/archive", "projects/shot/old"},
    };
    for (const auto& test : k_Cases) {
        UseFolder(test.folder);
        const fs::path archive = FileOf(UID(true), ".zjob", test.directory);
        fs::create_directories(archive.parent_path());
        Fill(archive, "");
        EXPECT_EQ(CountArchives(), test.isFound) << test.directory;
        fs::remove(archive);
    }

    SetOption("ArchiveFolder", "$(Name)/archives");
    Erase(Insert(NewSequenceJob("1", {{p_Name, farm.directory}})));
    EXPECT_EQ(CountArchives(), 0) << "it can be anywhere";
}

TEST_F(ArchivesTest, AJobThatCannotBeArchivedIsKeptAndAnnouncedAgain)
{
    Fill((farm.directory / "file").c_str(), "in the way");
    UseFolder("file/archives");
    farm->watchers.AddWatch(NewJobEvt::TYPE(), client);
    const UID id = Insert(NewSequenceJob("1"));
    Erase(id);

    EXPECT_TRUE(fs::exists(FileOf(id, ".job")));
    EXPECT_FALSE(farm->jobs.WasDeletedRecently(id));
    EXPECT_THAT(farm.host.Take<JobMsg>(client), SizeIs(1));

    UseFolder("archives");
    Erase(id);
    EXPECT_THAT(farm->jobs.GetAllJobs(), IsEmpty());
}

TEST_F(ArchivesTest, AnArchiveThatCannotBeRevivedIsKept)
{
    const UID id = Insert(NewSequenceJob("1"));
    const std::string jobFile = Content(FileOf(id, ".job"));
    const std::string entry = id.ToString() + ".job";
    Erase(id);
    const std::string intact = Content(FileOf(id, ".zjob"));
    std::string flipped = intact;
    flipped[100] ^= 1;

    const std::pair<const char*, std::string> cases[] = {
        {"no archive", "text"},
        {"cut", intact.substr(0, 100)},
        {"flipped", flipped},
        {"damaged job", PackZip({{entry, jobFile.substr(0, 30)}}, "")},
        {"path in the name", PackZip({{"../" + entry, jobFile}}, "")},
    };
    for (const auto& [damage, contents] : cases) {
        Fill(FileOf(id, ".zjob"), contents);
        Revive(id);
        EXPECT_THAT(farm->jobs.GetAllJobs(), IsEmpty()) << damage;
        EXPECT_EQ(Content(FileOf(id, ".zjob")), contents) << damage;
    }
    EXPECT_FALSE(fs::exists(FileOf(id, ".job", "..")));
}

TEST_F(ArchivesTest, RevivingDoesNotOverwriteAHeldJob)
{
    const UID id = Insert(NewSequenceJob("1"));
    const auto resubmitted = farm->jobs.Find(id);
    Erase(id);
    resubmitted->SetName("Newer");
    Insert(resubmitted);

    Revive(id);
    farm.Restart();
    EXPECT_EQ(ValueOf(id, p_Name), "Newer");
    EXPECT_TRUE(fs::exists(FileOf(id, ".zjob")));
}

TEST_F(ArchivesTest, ListsManyArchivesEvenIfUnreadableAndDeletesThem)
{
    UID last;
    for (int i = 0; i < 201; i++)
        Fill(FileOf(last = UID(true), ".zjob"), "not an archive");

    const auto listed = List();
    ASSERT_THAT(listed, SizeIs(203));
    EXPECT_EQ(listed.front()->Type(), ZjobsStartMsg::TYPE());
    EXPECT_EQ(listed.back()->Type(), ZjobsEndMsg::TYPE());

    farm.Receive(client, DeleteZjobMsg::Create(last));
    EXPECT_FALSE(fs::exists(FileOf(last, ".zjob")));
    EXPECT_THAT(List(), SizeIs(202));
}

TEST_F(ArchivesTest, SendsTheFailureTable)
{
    const UID id = Insert(NewSequenceJob("1"));
    Failures::Add(*TakeUnit(id), engine.ID());
    farm.Receive(client, GetFailureArchiveMsg::Create());
    Failures::Clear();

    const auto answers = farm.host.Take<FailureArchiveMsg>(client);
    ASSERT_THAT(answers, SizeIs(1));
    EXPECT_TRUE(Failures::Restore(answers[0]->m_Archive));
    EXPECT_EQ(Failures::JobFailureCount(id), 1u);
}

}
