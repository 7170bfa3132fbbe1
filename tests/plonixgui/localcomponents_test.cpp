#include <gmock/gmock.h>

#include <plonix/components.h>
#include <plonix/plonixapp.h>
#include <support/application.h>
#include <support/sandbox.h>
#include <zelk/optionsfile.h>

#include "farm/components.h"

using namespace plonix;
using namespace testing;

namespace {

TEST(LocalComponents, FollowTheStoredWishesWithoutAMaster)
{
    // Requests to stop go to the programs with this port, which do not exist.
    CommandLine commandLine(String("client -MasterPort ") + std::to_string(test::FreePort()));
    ASSERT_TRUE(Application::GetApplication()->Startup(commandLine));

    OptionsFile& options = PlonixApp::GetOptions();
    options.SetValue("Configuration", "StartEngine", 0); // in the machine's file
    LocalComponents::Start(Components::k_Engine);
    EXPECT_EQ(options.GetValue("Configuration", "StartEngine", 1), 0);
    EXPECT_THAT(test::Logged(),
                HasSubstr("Local option requesting not to start component: PlonixEngine"));

    options.ClearKey("Configuration", "StartEngine");
    options.SetValue("MasterDefaultStartup", "PlonixEngine", 2);
    LocalComponents::StopAll();
    EXPECT_THAT(test::Logged(), HasSubstr("set not to stop component: PlonixEngine"));
    EXPECT_THAT(test::Logged(), HasSubstr("set to stop component: PlonixMaster"));
}

}
