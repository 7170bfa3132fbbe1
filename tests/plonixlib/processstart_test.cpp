#include <gmock/gmock.h>
#include <zelk/mount.h>

#include "plonixlib/testprocess.h"
#include "support/files.h"

namespace {

using namespace plonix;
using test::ScriptedUnit;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

TEST(LatestExecutable, PicksTheHighestVersion)
{
    const struct {
        std::vector<std::string> files;
        const char* base;
        const char* program;
        std::string best;
    } cases[] = {
        {{"App2019/bin/app", "App2021/bin/app", "App2030/x"}, "App*", "bin/app", "App2021/bin/app"},
        {{"app9.5/app", "APP10/app"}, "App", "app", "APP10/app"},
        {{"V/App1/bin/app", "V/App2/bin/app"}, "V\\App*\\bin", "app", "V/App2/bin/app"},
        {{"App1/old", "App2/New2.0"}, "App", "old, new*", "App2/New2.0"},
        {{"App1/b", "App1/a"}, "App", "b,a", "App1/b"},
        {{"1.5/app", "2.0a/app", "1.9/app"}, "*", "app", "2.0a/app"},
        {{"App2/app/is-a-directory", "App1/app"}, "App", "app", "App1/app"},
        {{"app"}, "*", "app", ""},
    };
    // Each case has its own root, so a cache that ignored the roots would fail it.
    for (const auto& [files, base, program, best] : cases) {
        const std::string root = test::NewDirectory() + '/';
        for (const std::string& file : files)
            test::Fill(root + file, "");
        const std::string found =
            ProcessJob::FindLatestExecutable({"/no/such", "/us*", root}, {base}, program);
        EXPECT_EQ(found, best.empty() ? "" : root + best);
    }
}

TEST(LatestExecutable, CachesOnlyWhatItHasFound)
{
    const std::string root = test::NewDirectory();
    const auto find = [&]() -> std::string {
        return ProcessJob::FindLatestExecutable({root}, {"App"}, "app");
    };
    EXPECT_EQ(find(), "");
    test::Fill(root + "/App1/app", "");
    EXPECT_EQ(find(), root + "/App1/app");
    test::Fill(root + "/App2/app", "");
    EXPECT_EQ(find(), root + "/App1/app");
}

TEST(RealCommandLine, ReplacesAMissingProgram)
{
    const std::string root = test::NewDirectory();
    test::Fill(root + "/My App 2/app", "");
    const ParameterChange search[] = {
        {.name = p_FindExecutableLinuxRoots, .defaultValue = root.c_str()},
        {.name = p_FindExecutableLinuxBases, .defaultValue = "Other,My App"},
        {.name = p_FindExecutableLinuxBinary, .defaultValue = "app"},
    };
    const std::filesystem::path renderer = test::Program("fakerenderer");
    Platform::TempEnvMap environment;
    environment.Set("PATH", renderer.parent_path().string());

    const std::string latest = '"' + root + "/My App 2/app\"";
    const std::pair<std::string, std::string> cases[] = {
        {renderer, renderer}, {"fakerenderer", renderer}, {"/not here/app", latest}, {"", latest}};
    for (const auto& [named, started] : cases) {
        ScriptedUnit unit("a b", {{p_Executable, named}}, search);
        EXPECT_EQ(unit->CreateRealCommandLine().c_str(), started + " --script \"a b\"");
    }
}

/// Puts the fake renderer in place of `mount`.
class NetworkResourceTest : public testing::Test {
protected:
    NetworkResourceTest()
    {
        std::filesystem::create_symlink(test::Program("fakerenderer"), m_Root + "/mount");
        m_Environment.Set("PATH", m_Root);
        OnMount("write {4}/mounted");
    }

    void OnMount(const std::string& script)
    {
        test::Fill(m_Root + "/mount.script",
                   "append " + m_Root + "/calls {args} as {env:USER}:{env:PASSWD};" + script);
    }

    std::string Calls() const
    {
        return String(test::Content(m_Root + "/calls")).Replace(m_Root, "");
    }

    ScriptedUnit m_Unit;
    const std::string m_Root = m_Unit.directory;
    Platform::TempEnvMap m_Environment;
};

TEST_F(NetworkResourceTest, MountsWhatIsMissingOnceWithoutAPasswordArgument)
{
    test::Fill(m_Root + "/there/file", "");
    m_Unit.SetEngineOption(p_Resources, m_Root + R"(/a/ = \\server\a)");
    m_Unit.SetEngineOption(p_Username, "farm");
    m_Unit.SetEngineOption(p_Password, "se,cret");
    m_Unit->Set(p_Resources,
                "malformed;" + m_Root + "/there=//server/x;" + m_Root + "/b=//server/b");

    EXPECT_TRUE(m_Unit->PreExecute());
    EXPECT_TRUE(m_Unit->PreExecute());
    EXPECT_EQ(Calls(),
              "-t cifs //server/a /a as farm:se,cret\n"
              "-t cifs //server/b /b as farm:se,cret\n");
    EXPECT_EQ(m_Unit.reports.Last(p_Note),
              "Restored resource '//server/b' to '" + m_Root + "/b' (as user 'farm')");
    EXPECT_EQ(Platform::GetEnv("PASSWD"), "");
}

TEST_F(NetworkResourceTest, AJobsUserDoesNotGetTheEnginesPassword)
{
    m_Unit.SetEngineOption(p_Password, "secret");
    m_Unit->Set(p_Username, "artist");
    m_Unit->Set(p_Resources, m_Root + "/a=//server/a");
    EXPECT_TRUE(m_Unit->PreExecute());
    EXPECT_EQ(Calls(), "-t cifs //server/a /a -o password= as artist:\n");
}

TEST_F(NetworkResourceTest, AFailureEndsTheUnitWithTheReason)
{
    OnMount("err mount: permission denied; exit 32");
    m_Unit->Set(p_Resources, m_Root + "/a=//server/a;" + m_Root + "/b=//server/b");
    EXPECT_EQ(m_Unit->Execute(), JobStatus::Unsuccessful);
    EXPECT_THAT(
        m_Unit.reports.Of(p_Note),
        ElementsAre("mount: permission denied", StartsWith("Unable to restore '//server/a'")));
    EXPECT_THAT(m_Unit.reports.Of(p_OutputLogFile), IsEmpty());
    EXPECT_THAT(Calls(), Not(HasSubstr("server/b")));
}

TEST_F(NetworkResourceTest, ExplainsWhatCannotBeMounted)
{
    std::filesystem::remove(m_Root + "/mount");
    const std::pair<std::string, const char*> cases[] = {
        {R"(D: = \\server\share)", "'D:' is not an absolute Linux directory"},
        {m_Root + "/a = --bind", "'--bind' is not a network share"},
        {m_Root + "/a = //server/a", "The program 'mount' cannot be found"},
    };
    for (const auto& [resources, reason] : cases) {
        ScriptedUnit unit("", {{p_Resources, resources}});
        EXPECT_FALSE(unit->PreExecute());
        EXPECT_THAT(unit.reports.Of(p_Note), testing::Contains(reason));
    }
}

TEST(MountPoint, IsToldFromAPlainDirectory)
{
    EXPECT_TRUE(IsMountPoint("/proc"));
    EXPECT_FALSE(IsMountPoint(test::NewDirectory()));
}

}
