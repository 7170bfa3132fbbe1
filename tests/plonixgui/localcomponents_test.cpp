#include <gmock/gmock.h>

#include <plonix/components.h>
#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <support/application.h>
#include <support/sandbox.h>
#include <wx/wxpchoice.h>
#include <zelk/optionsfile.h>

#include "clientfarm.h"
#include "farm/components.h"
#include "findwindow.h"
#include "settings/startupoptions.h"
#include "support/gui.h"

using namespace plonix;
using namespace testing;

namespace {

/// Requests to stop go to the programs with this port, which do not exist.
bool UseFreePort()
{
    CommandLine commandLine(String("client -MasterPort ") + std::to_string(test::FreePort()));
    return Application::GetApplication()->Startup(commandLine);
}

TEST(LocalComponents, FollowTheStoredWishesWithoutAMaster)
{
    ASSERT_TRUE(UseFreePort());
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

using StartupDialog = test::ClientFarm;

TEST_F(StartupDialog, SendsTheWishesOfTheMasterWithAnEdit)
{
    ASSERT_TRUE(UseFreePort());
    test::StartGui(new wxApp);
    const auto request = MasterDefaultStartupMsg::Create();
    request->m_Startup = {{Components::k_Master, 0}, {Components::k_Engine, 0}};
    LocalComponents::SetMasterRequest(request);

    StartupOptions dialog(nullptr);
    dialog.SendChanges();
    EXPECT_THAT(TakeSent<MasterDefaultStartupMsg>(), IsEmpty());

    test::FindIn(dialog, [](wxWindow& window) {
        auto* const engine = dynamic_cast<wxpChoice*>(&window); // the first
        if (engine)
            engine->SetSelection(2);
        return engine != nullptr;
    });
    dialog.SendChanges();
    const auto sent = TakeSent<MasterDefaultStartupMsg>();
    ASSERT_THAT(sent, SizeIs(1));
    EXPECT_EQ(sent[0]->m_Startup,
              (map<int, int>{{Components::k_Master, 0}, {Components::k_Engine, 2}}));
}

}
