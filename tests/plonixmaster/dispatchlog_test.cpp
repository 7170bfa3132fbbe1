#include <plonix/settingevents.h>
#include <plonix/settingmessages.h>
#include <support/application.h>
#include <support/files.h>

#include "dispatch/dispatchlog.h"
#include "dispatchfixture.h"
#include "lifecyclefarm.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using testing::AnyOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

using DispatchLogTest = test::DispatchFixture;

TEST_F(DispatchLogTest, AJobWatchGivesTheFirstReasonForEachEngine)
{
    const UID type = InstallSequenceProduct();
    const auto engine = AddEngine("e");
    const UID paused = AddJob("other", {{p_Status, "-1"}});
    const std::pair<OptionMap, const char*> k_Cases[] = {
        {{{p_CPUs, "9"}, {p_RAM, "9000"}}, " Not enough cores available (Have 8 need 9)\n"},
        {{{p_RAM, "9000"}}, " Not enough RAM available (Have 8000 need 9000)\n"},
        {{{p_GPUs, "2"}}, " Not enough GPUs available (Have [0] need 2)\n"},
        {{{p_CPUs, "9"}, {p_ExcludeEngines, engine->ID().ToString()}}, " Specifically excluded\n"},
        {{{p_CPUs, "9"}, {p_WaitForJobID, paused.ToString()}}, " waiting for: other"},
    };
    for (const auto& [values, reason] : k_Cases) {
        EXPECT_EQ(Explain(AddJob("j", values)),
                  std::string("j\n\ne: \t\tCannot start Job 'j':") + reason);
    }

    AddEngine("f");
    EXPECT_THAT(Explain(AddJob("j", {{p_WaitForJobID, paused.ToString()}})),
                HasSubstr(" waiting for: other\n"))
        << "the next engine needs a line of its own";
    const OptionMap onOthers = {{p_Range, ""}, {p_ExcludeEngines, engine->ID().ToString()}};
    EXPECT_THAT(Explain(AddJob("j", onOthers, test::NewPerEngineJob()->Type())),
                HasSubstr("e: \t\tCannot start Job 'j': Specifically excluded\n"));

    engine->DisableProducts({type});
    EXPECT_THAT(Explain(AddJob("j", {}, type)), HasSubstr("Not allowed to render type Other\n"));
    EXPECT_THAT(Explain(AddJob("j", {{p_Range, "1"}})), HasSubstr("No more work available\n\t"));
}

TEST_F(DispatchLogTest, AJobWatchTellsWhichEngineHasJustBeenGivenWork)
{
    AddEngine("e");
    EXPECT_THAT(Explain(AddJob("j", {{p_Range, "7"}})),
                HasSubstr("e:   >>>>    Assigned work: j:0007 "));
}

TEST_F(DispatchLogTest, AJobThatThePassDidNotExamineIsStillAnswered)
{
    const UID unknown(true);
    EXPECT_EQ(Explain(unknown), "Job {" + unknown.ToString() + "} is not found");
    EXPECT_EQ(Explain(AddJob("j", {{p_Status, "-1"}})), "j\n\nJob is paused");
    EXPECT_EQ(Explain(AddJob("j", {{p_Status, "7"}})), "j\n\nJob is finished");
    EXPECT_THAT(Explain(AddJob("j")), HasSubstr("j\n\nNo Engines available for this job."));
}

TEST_F(DispatchLogTest, AnEngineWatchTellsWhyTheEngineGetsNothing)
{
    AddJob("j");
    const UID gone = AddEngine("gone")->ID();
    farm.host.RemoveClient(farm.host.FindClient(gone));
    const std::pair<UID, const char*> k_Cases[] = {
        {gone, "no Client is available"},
        {AddEngine("e", {{p_Status, "-1"}})->ID(), "\tEngine is asleep\n"},
        {AddEngine("e", {{p_Status, "0"}})->ID(), "\tEngine is offline"},
        {AddEngine("e", {{p_Enabled, "no"}})->ID(), "\tEngine is disabled.\n"},
    };
    for (const auto& [engine, line] : k_Cases)
        EXPECT_THAT(Explain<WatchEngineDispatchMsg>(engine), HasSubstr(line));
    EXPECT_THAT(farm->work.GetAll(), IsEmpty());

    const UID small = AddEngine("small", {{p_MaxCores, "1"}})->ID();
    EXPECT_THAT(Explain<WatchEngineDispatchMsg>(small), HasSubstr("small at max CPUs: 1"));
    EXPECT_THAT(Explain<WatchEngineDispatchMsg>(small), HasSubstr("(Have 0 need 1)"));
}

TEST_F(DispatchLogTest, AReportThatIsTooLongIsCutAtALine)
{
    const UID engine = AddEngine("e")->ID();
    for (const char* number : {"1", "2", "3", "4"})
        AddJob(String('x', 300'000) + number, {{p_CPUs, "9"}});
    const std::string report = Explain<WatchEngineDispatchMsg>(engine);
    EXPECT_THAT(report, HasSubstr("x2'"));
    EXPECT_THAT(report, EndsWith("\n[The rest of this report is too long to be sent]\n"));
}

TEST_F(DispatchLogTest, EachWatcherIsAnsweredOnce)
{
    const UID job = AddJob("j");
    const Client other = farm.host.AddClient("Other");
    for (const Client& client : {watcher, watcher, other})
        farm.Receive(client, WatchJobDispatchMsg::Create(job));

    Dispatch();
    Dispatch();
    EXPECT_THAT(farm.host.Take<DispatchResultMsg>(watcher), SizeIs(1));
    EXPECT_THAT(farm.host.Take<DispatchResultMsg>(other), SizeIs(1));
}

TEST_F(DispatchLogTest, AStatusRequestGetsTheDistributorsReportOrADeletion)
{
    const auto job = farm->jobs.FindPublished(AddJob("j"));
    farm.Receive(watcher, ReportJobStatusMsg::Create(job->ID()));
    const auto answers = farm.host.Take<DispatchResultMsg>(watcher);
    ASSERT_THAT(answers, SizeIs(1));
    EXPECT_EQ(answers[0]->m_Text, job->GetDistributor().ReportStatus(*job));

    farm.Receive(watcher, ReportJobStatusMsg::Create(UID(true)));
    EXPECT_THAT(farm.host.Take<DeleteJobMsg>(watcher), SizeIs(1));
}

TEST_F(DispatchLogTest, ARequestReplacesTheFileAtOnce)
{
    std::filesystem::current_path(test::Folder()); // this program has no log directory
    const std::string file = test::Folder() + "/Dispatch.log";
    test::Fill(file, "an earlier log");

    const auto request = SetMasterOptionsMsg::Create();
    request->m_Section = o_Distribution;
    request->m_Values["LogDispatch"] = "yes";
    farm.Receive(watcher, request);
    EXPECT_THAT(test::Content(file), Not(AnyOf(IsEmpty(), HasSubstr("an earlier log"))));
}

TEST_F(DispatchLogTest, TheFileLogsEveryPassUntilItsTimeIsUp)
{
    std::filesystem::current_path(test::Folder()); // this program has no log directory
    farm->watchers.AddWatch(OptionChangedEvt::TYPE(), watcher);
    SetOption("LogDispatch", "yes");
    AddEngine("e");
    Dispatch();
    now += 300s;
    Dispatch();
    EXPECT_TRUE(Distribution()->logDispatch);

    now += 1ms;
    AddJob("last", {{p_CPUs, "9"}});
    Dispatch();
    EXPECT_FALSE(Distribution()->logDispatch);
    const auto notices = farm.host.Take<SetMasterOptionsMsg>(watcher);
    ASSERT_THAT(notices, SizeIs(1));
    EXPECT_EQ(notices[0]->m_Values["LogDispatch"], "no");

    std::string file;
    for (; file.find("Dispatch logging automatically stopped.") == file.npos;
         std::this_thread::yield())
        file = test::Content(DispatchLogPath(Application::GetLogDir()).c_str());
    EXPECT_THAT(file, HasSubstr("Cannot start Job 'last': Not enough cores"));
}

}
