// The README's example, run by the script "farm" from an installed directory.

#include <signal.h>

#include <support/files.h>
#include <support/sandbox.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/socket.h>

#include "farm/fixture/localfarm.h"

namespace test {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class Example : public testing::Test {
protected:
    Example()
    {
        Run({CMAKE_PROGRAM, "--install", BUILD_DIRECTORY, "--prefix", m_Directory / "installed"});
        File::Move(m_Directory / "installed", m_Directory / "moved");
        for (const char* name : {"orbit.pj", "orbit.pov"})
            File::Copy(Path(SOURCE_DIRECTORY) / "examples" / name, m_Scenes / name);
        (m_Scenes / "frames").MakeDir();
    }

    /// Standard output and standard error go to the file `log`.
    std::unique_ptr<Process> Start(vector<String> command, const String& log) const
    {
        command.insert(command.begin(), {"sh", "-c", R"(exec "$@" >"$0" 2>&1)", log});
        File::Delete(m_Directory / log);
        auto process = std::make_unique<Process>(Process::k_KillWithParent);
        process->Start(command, m_Directory);
        return process;
    }

    void Run(const vector<String>& command) const
    {
        const std::unique_ptr<Process> process = Start(command, "command");
        process->WaitFor();
        ASSERT_EQ(process->Result(), 0) << ContentsOf(m_Directory / "command");
    }

    std::unique_ptr<Process> StartFarm(vector<String> arguments) const
    {
        arguments.insert(arguments.begin(),
                         {Path(SOURCE_DIRECTORY) / "farm", "--data", "data", "--programs",
                          "moved/bin", "--port", m_Port});
        return Start(arguments, "output");
    }

    int RunFarm(const vector<String>& arguments) const
    {
        const std::unique_ptr<Process> farm = StartFarm(arguments);
        farm->WaitFor();
        return farm->Result();
    }

    std::string Output() const { return ContentsOf(m_Directory / "output"); }

    /// Submits the job file to a running farm. Returns the values of each job, or the error.
    std::string Submit(const std::string& jobs, const std::string& parameters) const
    {
        Fill((m_Directory / "jobs.pj").c_str(), jobs);
        return RunTools("for id in $(submit jobs.pj); do Job Info " + parameters + " $id; done");
    }

    /// Returns what the commands have printed.
    std::string RunTools(const std::string& commands) const
    {
        Start({"bash", "-c", "source data/env && " + commands}, "printed")->WaitFor();
        return ContentsOf(m_Directory / "printed");
    }

    const Path m_Directory = Path(Folder()) / UID(true).ToString().Left(8);
    const Path m_Scenes = [this] {
        const Path scenes = m_Directory / "my scenes";
        scenes.MakeDir();
        return scenes;
    }();
    const String m_Port = SFormat("%d", FreePort());
};

/// Skips the header, which holds the time of rendering.
std::string CompressedPixels(const Path& png)
{
    const std::string contents = ContentsOf(png);
    return contents.substr(contents.find("IDAT"));
}

TEST_F(Example, RendersTheSamePixelsAsTheRendererAlone)
{
    // The scene includes a file from its own directory.
    File::Move(m_Scenes / "orbit.pov", m_Scenes / "balls.inc");
    Fill((m_Scenes / "orbit.pov").c_str(), "#version 3.7;\n#include \"balls.inc\"\n");
    ASSERT_EQ(RunFarm({"--workers", "2", m_Scenes / "orbit.pj"}), 0) << Output();
    EXPECT_THAT(Output(), HasSubstr("Orbit is complete."));

    Run({"povray", "+I\"" + m_Scenes / "balls.inc" + '"', "+O" + m_Directory / "direct.png",
         "+W480", "+H270", "+A", "-J", "-D", "+KFI0", "+KFF9999", "+SF1", "+EF24"});
    for (int frame = 1; frame <= 24; ++frame) {
        EXPECT_TRUE(CompressedPixels(m_Scenes / SFormat("frames/orbit%04d.png", frame))
                    == CompressedPixels(m_Directory / SFormat("direct%04d.png", frame)))
            << "frame " << frame;
    }
}

TEST_F(Example, StopsIfTheRendererCannotOpenTheDirectory)
{
    const Path scenes = m_Directory / "scènes";
    File::Move(m_Scenes, scenes);
    EXPECT_EQ(RunFarm({scenes / "orbit.pj"}), 1);
    EXPECT_THAT(Output(), StartsWith("POV-Ray cannot open files in " + scenes));
}

TEST_F(Example, StopsIfItsPortIsTaken)
{
    TCPSocketServer occupant(static_cast<unsigned short>(m_Port.Int()));
    occupant.BeginUsing();
    EXPECT_EQ(RunFarm({}), 1);
    EXPECT_THAT(Output(), HasSubstr("is listening on port " + m_Port));
}

TEST_F(Example, SubmitsInTheOrderOfTheFileAndReportsAnUnknownPool)
{
    const std::unique_ptr<Process> farm = StartFarm({});
    ASSERT_TRUE(WaitFor([&] { return Output().find("Job List") != std::string::npos; }));
    const auto submit = [&](const std::string& pool) {
        std::string file;
        for (const char* digit : {"2", "3", "1"}) {
            file += "[" + std::string(8, *digit) + "-0000-0000-0000-000000000000]\nType=Generic\n"
                + "Name=" + digit + "\nPool=" + pool + "\n";
        }
        return Submit(file, "Name");
    };

    EXPECT_EQ(submit(""), "2\n\n3\n\n1\n\n");
    EXPECT_THAT(submit("night"),
                AllOf(StartsWith("jobs.pj: "), HasSubstr("there is none for: night")));
    EXPECT_THAT(submit("\nWaitForJobID=1"), HasSubstr("cannot wait for \"1\""));

    submit("\nNote=hero\nStartAfter=next wek");
    EXPECT_THAT(RunTools("submit jobs.pj >/dev/null; echo $?"),
                AllOf(StartsWith("jobs.pj: \"StartAfter\""), EndsWith("next wek\n1\n")));

    submit("");
    EXPECT_THAT(RunTools("submit jobs.pj >/dev/full"),
                AllOf(StartsWith("jobs.pj: "), HasSubstr("No space left on device")));

    const Path saved = m_Directory / "data/master/PlonixMaster/Data";
    File::Move(saved, m_Directory / "obstructed");
    Fill(saved.c_str(), "");
    EXPECT_EQ(submit(""),
              "jobs.pj: The Master could not save Job '2'\n"
              "jobs.pj: The Master could not save Job '3'\n"
              "jobs.pj: The Master could not save Job '1'\n");
}

TEST_F(Example, SubmitsCommandsUnchangedAndEverySpellingOfYesAndNo)
{
    const std::unique_ptr<Process> farm = StartFarm({});
    ASSERT_TRUE(WaitFor([&] { return Output().find("Job List") != std::string::npos; }));
    const std::string job = "[11111111-0000-0000-0000-000000000000]\nType=Modo (Single Frame)\n"
                            "Scene=a;b.lxo\nCompositeCommand=sh join.sh\nRenderCommands=a,b\n"
                            "SliceImage=1 1\nCheckImages=";
    EXPECT_EQ(Submit(job + "off", "Scene CompositeCommand RenderCommands CheckImages"),
              std::string(m_Directory / "a;b.lxo") + "\nsh join.sh\na,b\nno\n\n");
    EXPECT_THAT(Submit(job + "Engine Default", "CheckImages"), "Engine Default\n\n");
    EXPECT_THAT(Submit(job + "never", "CheckImages"), HasSubstr("must be yes or no"));
}

TEST_F(Example, SubmitsASavedJobWithTheImagesOfItsScene)
{
    const std::unique_ptr<Process> farm = StartFarm({});
    ASSERT_TRUE(WaitFor([&] { return Output().find("Job List") != std::string::npos; }));
    Fill((m_Directory / "jobs.pj").c_str(),
         "[11111111-0000-0000-0000-000000000000]\nType=MR\nRange=1-2\n"
         "Scene=a.0001.mi\nSceneNameFormat=a.%04d.mi\nImageFormat=a.%04d.tif\n"
         "DetectedImageFormats=a.%04d.tif\nSceneImageFormats=a.%04d.tif\n");
    EXPECT_EQ(RunTools("Job Save saved.pj $(submit jobs.pj) && "
                       "Job Info SceneNameFormat ImageFormat $(submit saved.pj)"),
              std::string(m_Directory / "a.%04d.mi") + "\na.%04d.tif\n\n");
}

TEST_F(Example, FailsWithTheLastErrorAndKeepsTheJobAcrossRestarts)
{
    File::Delete(m_Scenes / "orbit.pov");
    EXPECT_EQ(RunFarm({m_Scenes / "orbit.pj"}), 1);
    EXPECT_THAT(Output(),
                HasSubstr("keeps failing. Last error: >>>Parse Error:<<< Cannot open input"));

    const std::unique_ptr<Process> farm = StartFarm({});
    ASSERT_TRUE(WaitFor([&] { return Output().find("Job List") != std::string::npos; }))
        << Output();
    Run({"bash", "-c", "source \"$0\"/data/env && Job List Name | grep Orbit", m_Directory});

    kill(static_cast<pid_t>(farm->ProcessID()), SIGINT);
    farm->WaitFor();
    EXPECT_EQ(farm->Result(), 0) << Output();
}

}
}
