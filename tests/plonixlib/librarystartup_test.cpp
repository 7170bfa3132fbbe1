#include <gmock/gmock.h>
#include <plonix/appevents.h>

#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/files.h"
#include "support/sandbox.h"

using namespace plonix;
using namespace testing;

TEST(LibraryStartup, ConnectsProductsAndJobsToTheApplication)
{
    CommandLine commandLine;
    Application& application = *Application::GetApplication();
    ASSERT_TRUE(application.Startup(commandLine));
    const auto job = test::NewJob();

    const Path report = application.ReportStatistics(test::Folder() + "/statistics");
    EXPECT_THAT(test::Content(report.c_str()),
                AllOf(HasSubstr(" Proucts with "), HasSubstr(" Set Handlers"),
                      HasSubstr("1 Job objects."), HasSubstr("1 Distributor objcts"),
                      HasSubstr("JobHistory objects existing: 0")));

    MessengerDisconnectedEvt().Trigger();
    EXPECT_THAT(JobFactory::ListProducts(), IsEmpty()) << "a client's products are the master's";
    test::EndApplication();
}
