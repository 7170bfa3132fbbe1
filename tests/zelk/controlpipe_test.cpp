#include <gmock/gmock.h>
#include <unistd.h>
#include <zelk/application.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/namedpipe.h>

#include <future>
#include <thread>

#include "support/application.h"
#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

/// Opens two control pipes in this process: one named by its process ID and one by `s_Name`.
class ControlPipe : public Test {
protected:
    static void SetUpTestSuite()
    {
        s_Name = SFormat("control pipe of %d", getpid());
        CommandLine commandLine("test -ListenForShutdown " + s_Name);
        ASSERT_TRUE(Application::GetApplication()->Startup(commandLine));
    }

    static void Send(const String& request)
    {
        EXPECT_TRUE(Application::SendRequest(SFormat("%d", getpid()), request)) << request;
    }

    static void WaitForLog(const std::string& text)
    {
        while (test::Logged().find(text) == std::string::npos)
            std::this_thread::yield();
    }

    static inline Path s_Name;
};

TEST_F(ControlPipe, RunsBuiltInCommands)
{
    const struct {
        const char* request;
        std::string logged;
    } cases[] = {
        {"dump", "Received log dump reqeust on listening port " + std::to_string(getpid())},
        {"IPFlush", "Received request to dump the IP address name cache"},
        {"REPORT", "Received request to report statistics"},
        {"MEM-START", "Received request to start memory logging"},
        {"mem-stop", "Received request to stop memory logging"},
        {"STOP", "Unknown shutdown pipe command: STOP\r\n"}, // there is no executable to stop
        {"dump ", "Unknown shutdown pipe command: dump \r\n"},
        {"", "Unknown shutdown pipe command: \r\n"},
    };
    for (const auto& each : cases) {
        Send(each.request);
        WaitForLog(each.logged);
    }
}

TEST_F(ControlPipe, StopsTheExecutable)
{
    Executable executable(Application::GetApplication());
    EXPECT_TRUE(Application::SendShutdownRequest(s_Name));
    while (executable.Running())
        std::this_thread::yield();
    WaitForLog("Received Shutdown request on listening port " + s_Name);
}

TEST_F(ControlPipe, TriesRegisteredHandlersFirst)
{
    Application& application = *Application::GetApplication();
    std::promise<String> first, second;
    application.AddPipeHandler("colors", [](const String&) -> bool { throw 1; });
    application.AddPipeHandler("COLORS", [&](const String& request) {
        first.set_value(request);
        return true;
    });
    application.AddPipeHandler("report", [&](const String& request) {
        second.set_value(request);
        return false;
    });

    Send("Colors");
    EXPECT_EQ(first.get_future().get(), "Colors");
    WaitForLog("Plugin handler handled command: Colors");

    const size_t before = test::Logged().size();
    Send("Report");
    EXPECT_EQ(second.get_future().get(), "Report");
    while (test::Logged().find("Received request to report statistics", before)
           == std::string::npos)
        std::this_thread::yield();
    application.AddPipeHandler("report", nullptr);
}

TEST_F(ControlPipe, SurvivesMalformedRequests)
{
    const std::string requests[] = {
        std::string("\xFF\xFF\xFF\xFFgarbage", 11),
        std::string("\x10\0\0\0short", 9),
        std::string("\xFF\xFF\xFF\x7F", 4),
        "x",
    };
    for (const std::string& request : requests) {
        NamedPipe client(s_Name, true);
        client.Write(reinterpret_cast<const unsigned char*>(request.data()), request.size());
    }
    Send("still there");
    WaitForLog("Unknown shutdown pipe command: still there");
}

TEST_F(ControlPipe, SendFailsWithoutAServer)
{
    EXPECT_FALSE(Application::SendLogDumpRequest("no such program"));
    EXPECT_FALSE(Application::SendRequest("", "DUMP"));
    EXPECT_THAT(
        test::Logged(),
        AllOf(HasSubstr("... Failed to send signal: Named pipe not available: "),
              HasSubstr("... Failed to send signal: Named pipes cannot have an empty name")));
}

}
