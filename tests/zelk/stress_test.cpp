#include <signal.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include "support/print.h"
#include "support/sample.h"
#include <cstdio>

#include <gtest/gtest.h>

using namespace zelk;

namespace {

/// A run of programs/busy.cpp.
class BusyRun {
public:
    explicit BusyRun(const vector<String>& switches) : m_LogFolder(test::Folder() + "/busy")
    {
        std::filesystem::remove_all(m_LogFolder);
        vector<String> command{test::Program("busy"), "-LogFolder", m_LogFolder};
        command.insert(command.end(), switches.begin(), switches.end());
        m_Process.Start(command);
        InStream output;
        output.Attach(m_Process.OutputPipe());
        EXPECT_EQ(output.Line(), "running");
    }

    void Interrupt() { kill(static_cast<pid_t>(m_Process.ProcessID()), SIGINT); }

    /// Waits for the program to exit and checks that it shut down cleanly.
    void Expect(int result)
    {
        InStream errors;
        errors.Attach(m_Process.ErrorPipe());
        std::string said;
        while (!errors.EndOfFile())
            said += errors.Line() + "\n";
        m_Process.WaitFor();
        EXPECT_EQ(said, "");
        EXPECT_EQ(m_Process.Result(), result);
        ExpectAllLines();
    }

private:
    void ExpectAllLines() const
    {
        std::ifstream log(m_LogFolder + "/History.log");
        map<int, int> lines;
        int told = 0;
        for (std::string line; std::getline(log, line);) {
            const size_t begin = line.find("thread ");
            int thread = 0;
            int number = 0;
            if (begin == std::string::npos)
                continue;
            const char* text = line.c_str() + begin;
            if (sscanf(text, "thread %d line %d", &thread, &number) == 2) {
                ASSERT_EQ(number, lines[thread]++) << "thread " << thread;
            } else if (sscanf(text, "thread %d logged %d", &thread, &number) == 2) {
                EXPECT_GE(lines[thread], number) << "thread " << thread;
                ++told;
            }
        }
        EXPECT_EQ(told, 10);
    }

    const std::string m_LogFolder;
    Process m_Process{Process::k_OutputPipe | Process::k_ErrorPipe};
};

}

/// Set PLONIX_STRESS_SECONDS for a longer run.
TEST(StressTest, TenThreadsUseEverythingAtOnce)
{
    const String seconds = Platform::GetEnv("PLONIX_STRESS_SECONDS");
    BusyRun({"-After", seconds.Empty() ? "10" : seconds}).Expect(0);
}

TEST(StressTest, AProgramShutsDownCleanlyAtAnyMoment)
{
    for (const char* moment : {"0", "0.02", "0.1", "0.3"}) {
        SCOPED_TRACE(moment);
        BusyRun({"-After", moment}).Expect(0);
        BusyRun({"-After", moment, "-Throw"}).Expect(98);

        BusyRun interrupted({"-After", "100"});
        Platform::Sleep(String(moment).Float32());
        interrupted.Interrupt();
        interrupted.Expect(0);
    }
}
