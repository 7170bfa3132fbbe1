#include <csignal>

#include <gmock/gmock.h>
#include <zelk/application.h>
#include <zelk/process.h>

#include "support/display.h"
#include "support/sandbox.h"

using namespace zelk;
using testing::AllOf;
using testing::HasSubstr;
using testing::Ne;
using testing::Pair;
using testing::StartsWith;

namespace {

/// Runs a whole graphical program and reads what it prints.
class GuiProgram {
public:
    explicit GuiProgram(const std::string& switches)
        : m_Process(test::Program("guiprogram") + " -DisableMessenger " + switches,
                    Process::k_OutputPipe | Process::k_KillWithParent)
    {
    }

    /// Returns everything up to and including `text`, or to the end of the output.
    std::string ReadUntil(const std::string& text)
    {
        std::string output;
        unsigned char byte;
        while (!output.ends_with(text) && m_Process.OutputPipe()->Read(&byte, 1) == 1)
            output += static_cast<char>(byte);
        return output;
    }

    std::string ReadRest() { return ReadUntil(std::string(1, '\0')); }

    int ExitCode()
    {
        m_Process.WaitFor();
        return m_Process.Result();
    }

    pid_t ID() const { return static_cast<pid_t>(m_Process.ProcessID()); }

private:
    Process m_Process;
};

class GraphicalProgram : public testing::Test {
protected:
    static void SetUpTestSuite() { test::StartDisplay(); }
};

void Interrupt(const GuiProgram& program)
{
    kill(program.ID(), SIGTERM);
}

void RequestStop(const GuiProgram& program)
{
    EXPECT_TRUE(Application::SendShutdownRequest(std::to_string(program.ID())));
}

TEST_F(GraphicalProgram, EndsWhenAskedTo)
{
    for (const auto stop : {Interrupt, RequestStop}) {
        GuiProgram program("");
        program.ReadUntil("ready");
        stop(program);
        EXPECT_THAT(program.ReadRest(), HasSubstr("main window destroyed"));
        EXPECT_EQ(program.ExitCode(), 0);
    }
}

TEST_F(GraphicalProgram, EndsUnderOpenDialogsAndMenus)
{
    for (const auto stop : {Interrupt, RequestStop}) {
        GuiProgram program("-OpenEverything");
        program.ReadUntil("ready");
        stop(program);
        EXPECT_EQ(program.ReadRest(),
                  "\nmenu closed\nbox closed\ndialog returned 0\nmain window destroyed\n");
        EXPECT_EQ(program.ExitCode(), 0);
    }
}

TEST_F(GraphicalProgram, AnswersAQueryWithoutOpeningAWindow)
{
    GuiProgram program("--version");
    EXPECT_THAT(program.ReadRest(), HasSubstr("Plonix"));
    EXPECT_EQ(program.ExitCode(), 0);
}

TEST_F(GraphicalProgram, EndsQuietlyIfNobodyReadsItsAnswer)
{
    Process program(Process::k_ErrorPipe | Process::k_KillWithParent);
    program.Start(vector<String>{"sh", "-c", test::k_ClosePipeScript, "sh",
                                 test::Program("guiprogram"), "--help"});
    unsigned char byte;
    EXPECT_NE(program.ErrorPipe()->Read(&byte, 1), 1);
    program.WaitFor();
    EXPECT_EQ(program.Result(), EPIPE);
}

TEST_F(GraphicalProgram, SaysWhyItCannotStartWithoutADisplay)
{
    const auto run = [](const std::string& switches) {
        Process program(Process::k_OutputPipe | Process::k_ErrorPipe | Process::k_KillWithParent);
        program.Start("env -u DISPLAY " + test::Program("guiprogram") + " " + switches);
        std::string output;
        unsigned char byte;
        for (Pipe* const pipe : {program.OutputPipe(), program.ErrorPipe()}) {
            while (pipe->Read(&byte, 1) == 1)
                output += static_cast<char>(byte);
        }
        program.WaitFor();
        return std::pair(program.Result(), output);
    };
    EXPECT_THAT(run(""), Pair(Ne(0), HasSubstr("DISPLAY is not set")));
    EXPECT_THAT(run("--version"), Pair(0, HasSubstr("Plonix")));
    EXPECT_THAT(run("-h"), Pair(0, AllOf(StartsWith("A test program"), HasSubstr("-Master"))));
}

TEST_F(GraphicalProgram, ReportsAFailedStartInABoxThatDoesNotBlockAStop)
{
    GuiProgram program("-FailToStart");
    program.ReadUntil("failing");
    Interrupt(program);
    EXPECT_NE(program.ExitCode(), 0);
}

TEST_F(GraphicalProgram, ReportsEachRefusedRequestAboveTheDialogThatIsActive)
{
    GuiProgram program("-FailRequest");
    program.ReadUntil("belongs to: ");
    EXPECT_EQ(program.ReadUntil("\n"), "Dialog\n");
    Interrupt(program);
    EXPECT_EQ(program.ExitCode(), 0);
}

TEST_F(GraphicalProgram, SurvivesExceptionsInEventHandlers)
{
    GuiProgram program("-Throw");
    program.ReadUntil("ready");
    RequestStop(program);
    EXPECT_THAT(program.ReadRest(), HasSubstr("main window destroyed"));
    EXPECT_EQ(program.ExitCode(), 0);
}

}
