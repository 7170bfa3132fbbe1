#include <gmock/gmock.h>

#include <plonix/components.h>
#include <zelk/process.h>

#include "support/application.h"
#include "support/files.h"
#include "support/print.h"
#include "support/sandbox.h"

namespace {

using namespace plonix;
namespace fs = std::filesystem;

/// Replaces the component programs with shell scripts.
class ComponentPrograms : public testing::Test {
protected:
    ComponentPrograms()
    {
        static CommandLine commandLine(R"(program -masterport 6871 -LogWithPID ignored -Other )"
                                       R"(-LogSubFolder "night shift" -Master a b)");
        static const bool started = Application::GetApplication()->Startup(commandLine);
        EXPECT_TRUE(started);
        File::s_AppDir = m_Directory.string();
    }
    ~ComponentPrograms() override { File::s_AppDir = m_AppDir; }

    void Install(int index, const std::string& script) const
    {
        const fs::path program = m_Directory / Components::GetName(index);
        test::Fill(program, "#!/bin/sh\n" + script + "\n");
        fs::permissions(program, fs::perms::owner_all);
    }

    const Path m_AppDir = File::s_AppDir;
    const fs::path m_Directory = fs::path(test::Folder()) / "program files";
};

TEST_F(ComponentPrograms, InheritSwitchesWithTheirArgumentsIntact)
{
    Install(Components::k_Gui, R"(printf '%s|' "$@" >"$0.arguments")");
    Components::Start(Components::k_Gui, R"(-Open "a scene")")->WaitFor();

    EXPECT_EQ(test::Content(m_Directory / "PlonixGui.arguments"),
              "-Open|a scene|-LogSubFolder|night shift|-LogWithPID|-Master|a|b|-MasterPort|6871|"
              "-ListenForShutdown|PlonixGui6871|");
    EXPECT_EQ(Components::CommandLineOverrides(""),
              R"( -LogSubFolder "night shift" -LogWithPID -Master a b -MasterPort 6871)");
}

TEST_F(ComponentPrograms, AreStartedAgainOnlyAfterTheyHaveExited)
{
    Install(Components::k_Engine, "exec sleep 600");
    const auto first = Components::Start(Components::k_Engine);
    EXPECT_EQ(Components::Start(Components::k_Engine), first);

    first->Kill();
    EXPECT_TRUE(Components::DidStart(Components::k_Engine));
    const auto second = Components::Start(Components::k_Engine);
    EXPECT_NE(second, first);
    second->Kill();

    Components::Stop(Components::k_Engine);
    EXPECT_FALSE(Components::DidStart(Components::k_Engine));
}

TEST_F(ComponentPrograms, SeveralFrameCheckersRunAtOnce)
{
    Install(Components::k_Framewatch, "exec sleep 600");
    const auto first = Components::Start(Components::k_Framewatch);
    const auto second = Components::Start(Components::k_Framewatch);

    EXPECT_NE(first->ProcessID(), second->ProcessID());
    EXPECT_FALSE(Components::DidStart(Components::k_Framewatch));
    first->Kill();
    second->Kill();
}

TEST_F(ComponentPrograms, UnknownOrMissingOnesThrow)
{
    EXPECT_THAT([] { Components::GetName(7); },
                testing::ThrowsMessage<Exception>(testing::StrEq("No known component with ID 7")));
    EXPECT_THROW(Components::Hidden(-1), Exception);
    EXPECT_THROW(Components::Start(Components::k_Vivizu), ProcessException);
    EXPECT_FALSE(Components::DidStart(Components::k_Vivizu));
}

}
