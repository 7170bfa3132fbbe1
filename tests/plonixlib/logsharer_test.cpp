#include <gmock/gmock.h>
#include <plonix/fileserver.h>
#include <plonix/jobmessages.h>
#include <zelk/libstatic.h>

#include "plonixlib/testprocess.h"
#include "support/application.h"

namespace {

using namespace plonix;

TEST(LogSharer, SharesAUnitsOutputUntilItsJobIsDeleted)
{
    CommandLine commandLine("test");
    ASSERT_TRUE(LibStatic::IsLibStarted() || Application::GetApplication()->Startup(commandLine));

    test::ScriptedUnit unit("", {{p_OutputPath, ""}});
    ASSERT_EQ(unit->Execute(), JobStatus::Complete);
    const Path file =
        Application::GetLogDir() / "WorkLogs" / unit.job->ID().ToString() / "Unit.log";
    EXPECT_EQ(unit.reports.Last(p_OutputLogFile), file.c_str());

    const auto directory = std::filesystem::path(file.c_str()).parent_path();
    for (const auto& shared : {directory, directory.parent_path()}) {
        EXPECT_EQ(std::filesystem::status(shared).permissions(), std::filesystem::perms(01777))
            << "Workers of other users could not save their output";
    }

    const UID share(String(unit.reports.Last(p_Note)).RightFirst("Served Log: "));
    const auto deleteJob = [](const UID& id) {
        const auto message = DeleteJobMsg::Create();
        message->Fill(id);
        message->CallHandlers();
    };
    deleteJob(UID(/*generate=*/true));
    EXPECT_EQ(FileServer::GetPath(share), file);
    deleteJob(unit.job->ID());
    EXPECT_EQ(FileServer::GetPath(share), "");
}

}
