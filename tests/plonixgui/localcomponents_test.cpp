#include <gmock/gmock.h>

#include <plonix/components.h>
#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <support/application.h>
#include <support/files.h>
#include <support/sandbox.h>
#include <wx/wxpchoice.h>
#include <zelk/file.h>
#include <zelk/optionsfile.h>
#include <zelk/process.h>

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

TEST(LocalComponents, RunOnIfTheUserHasStartedThem)
{
    ASSERT_TRUE(UseFreePort());
    const Path appDir = std::exchange(File::s_AppDir, Path(test::Folder()));
    for (const int index : {Components::k_Vivizu, Components::k_Vistoral}) {
        const auto program = std::filesystem::path(test::Folder()) / Components::GetName(index);
        test::Fill(program, "#!/bin/sh\nexec sleep 600\n");
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    }
    const auto request = [](int disposition) {
        const auto message = MasterDefaultStartupMsg::Create();
        message->m_Startup = {{Components::k_Vivizu, disposition},
                              {Components::k_Vistoral, disposition}};
        LocalComponents::SetMasterRequest(message);
    };

    LocalComponents::StartForUser(Components::k_Vivizu);
    request(MasterDefaultStartupMsg::StartAndStop);
    // These calls return the processes that are running.
    const auto vivizu = Components::Start(Components::k_Vivizu);
    const auto vistoral = Components::Start(Components::k_Vistoral);
    request(MasterDefaultStartupMsg::DoNotStart);
    EXPECT_FALSE(Components::DidStart(Components::k_Vistoral));
    EXPECT_TRUE(Components::DidStart(Components::k_Vivizu));

    LocalComponents::StopAll();
    EXPECT_FALSE(Components::DidStart(Components::k_Vivizu));
    vistoral->Kill();
    vivizu->Kill();
    File::s_AppDir = appDir;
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
