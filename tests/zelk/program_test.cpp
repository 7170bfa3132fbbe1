#include <fcntl.h>
#include <gmock/gmock.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <zelk/application.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/platform.h>

#include <sstream>

#include "support/print.h"
#include "support/sample.h"

using namespace zelk;
using test::Sample;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool k_FaultsAreReported = false; // the sanitizer handles them instead
#else
constexpr bool k_FaultsAreReported = true;
#endif

/// A fake NOTIFY_SOCKET that receives the program's state.
class ServiceManager {
public:
    explicit ServiceManager(const std::string& name) : m_Name(name)
    {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        name.copy(address.sun_path, sizeof address.sun_path);
        if (name[0] == '@')
            address.sun_path[0] = 0;
        if (bind(m_Socket, reinterpret_cast<sockaddr*>(&address),
                 offsetof(sockaddr_un, sun_path) + name.size())
            != 0)
            throw std::runtime_error("bind: " + name);

        // Only a failing test waits this long.
        const timeval patience{60, 0};
        setsockopt(m_Socket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    }
    ~ServiceManager() { close(m_Socket); }

    vector<String> Starter() const { return {"env", "NOTIFY_SOCKET=" + m_Name}; }

    /// Returns an empty string if the program sends nothing.
    std::string Receive() const
    {
        char message[200];
        return std::string(message, std::max<ssize_t>(0, read(m_Socket, message, sizeof message)));
    }

private:
    std::string m_Name;
    int m_Socket = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
};

}

TEST(ProgramTest, AnswersQueriesAndExits)
{
    const String released = Sample({"--release-date-ms"}).Line();
    const std::pair<vector<String>, String> cases[] = {
        {{"--version"}, "Plonix 2027"},
        {{"--version-hex"}, "0x401B00F0"},
        {{"--from-time", released}, "2026/12/26 23:59:59.000"},
        {{"--to-time", "2026/12/26", "23:59:59.000"}, released},
    };
    for (const auto& [switches, answer] : cases) {
        Sample run(switches, {"env", "TZ=UTC"});
        EXPECT_EQ(run.Line(), answer);
        EXPECT_EQ(run.Line(), "") << "The main loop must not run";
        EXPECT_EQ(run.Result(), 0);
        EXPECT_FALSE(File::Exists(run.StartupLogFile()));
    }
}

TEST(ProgramTest, PrintsTheSameReleaseDateInEveryTimeZone)
{
    for (const char* zone : {"TZ=UTC", "TZ=XXX-14", "TZ=XXX+12"})
        EXPECT_EQ(Sample({"--release-date"}, {"env", zone}).Line(), "2026-12-26") << zone;
}

TEST(ProgramTest, ExitCodeReflectsTheFailure)
{
    struct Case {
        vector<String> switches;
        int result;
        const char* logged;
        bool isFault = false;
    };
    const Case cases[] = {
        {{"-Do", "return"}, 0, "sample Shut down"},
        {{"-Do", "throw"}, EIO, "*** Unhandled Exception! Exiting."},
        {{"-Do", "throw-number"}, 98, "*** Unhandled UNKNOWN Exception! Exiting."},
        {{"-Do", "thread-throw-number"}, 98, "Child thread unhandled exception! Exiting: Worker"},
        {{"-FailToStart", "throw"}, EIO, "The executable failed to start."},
        {{"-FailToStart", "throw-standard"}, 98, "Startup failed: Something went wrong"},
        {{"-FailToStop", "-Do", "return"}, 1, "Executable threw an exception in Stop!"},
        {{"-SendShutdown", "nobody"}, 1, ""},
        {{"--to-time", "2026/12/26", "at:noon:or.so"}, 1, ""},
        {{"-Do", "foreign-thread-throw"}, 128 + SIGABRT, "It went wrong"},
        {{"-Do", "pure-call"}, 128 + SIGABRT, "A Pure virtual method was called."},
        {{"-Do", "fault"}, SIGSEGV, "Access violation", true},
        {{"-Do", "thread-fault", "return"}, 0, "Access violation", true},
        {{"-Do", "foreign-fault"}, 128 + SIGSEGV, "Unhandled system exception!", true},
        {{"-Do", "abort"}, 128 + SIGABRT, "Unhandled system exception!", true},
    };
    for (const Case& c : cases) {
        if (c.isFault && !k_FaultsAreReported)
            continue;
        Sample run(c.switches);
        EXPECT_EQ(run.Result(), c.result) << c.switches.back();
        EXPECT_THAT(run.Log(), HasSubstr(c.logged));
    }
}

TEST(ProgramTest, PrintsOnceWhyItFailedUnlessItsReaderHasLeft)
{
    struct Case {
        vector<String> switches;
        const char* redirection;
        int result;
        std::string reason;
    };
    const char* const unread = test::k_ClosePipeScript;
    const char* const unreadSocket = R"(exec perl -MSocket -e '
        socket(SERVER, AF_INET, SOCK_STREAM, 0) and listen(SERVER, 1);
        socket(STDOUT, AF_INET, SOCK_STREAM, 0) and connect(STDOUT, getsockname(SERVER));
        accept(READER, SERVER) and syswrite(STDOUT, "unread") and close(READER);
        exec(@ARGV)' -- "$@")";
    const char* const full = R"(exec "$@" >/dev/full)";
    const char* const noErrors = R"(exec "$@" 2>/dev/full)";
    const Case cases[] = {
        {{"-FailToStart", "print"}, unread, EPIPE, ""},
        {{"-FailToStart", "print"}, full, ENOSPC, "No space left on device"},
        {{"--version"}, unread, EPIPE, ""},
        {{"--version"}, full, ENOSPC, "No space left on device"},
        {{"-Do", "return"}, unread, EPIPE, ""},
        {{"-Do", "return"}, unreadSocket, ECONNRESET, ""},
        {{"-Do", "return"}, full, ENOSPC, "No space left on device"},
        {{"-LogFolder", "/dev/null"}, R"(exec "$@")", ENOTDIR, "Not a directory"},
        {{"--to-time", "never"}, noErrors, 1, ""},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.switches.front() + " " + c.redirection);
        Sample run(c.switches, {"sh", "-c", c.redirection, "sh"});
        EXPECT_EQ(run.Result(), c.result);
        const std::string errors = run.Errors();
        EXPECT_THAT(errors, HasSubstr(c.reason));
        // An empty string is found at both ends unless nothing has been printed.
        EXPECT_EQ(errors.find(c.reason), errors.rfind(c.reason)) << errors;
    }
}

TEST(ProgramTest, ShutsDownCleanlyOnASignal)
{
    for (int signal : {SIGINT, SIGTERM, SIGQUIT, SIGHUP}) {
        Sample run({});
        EXPECT_EQ(run.Line(), "running");
        run.Send(signal);
        EXPECT_EQ(run.Result(), 0) << strsignal(signal);
        EXPECT_THAT(run.Log(),
                    AllOf(HasSubstr("Unhandled interrupt! Exiting."), HasSubstr("Shut down")));
    }
}

TEST(ProgramTest, KeepsIgnoringASignalThatWasIgnoredAtStartup)
{
    Sample run({}, {"sh", "-c", "trap '' HUP; exec \"$0\" \"$@\""});
    EXPECT_EQ(run.Line(), "running");
    run.Send(SIGHUP);
    ASSERT_TRUE(Application::SendShutdownRequest(SFormat("%lu", run.ID())));
    EXPECT_EQ(run.Result(), 0);
    EXPECT_THAT(run.Log(), Not(HasSubstr("Unhandled interrupt")));
}

TEST(ProgramTest, ExitsOnAnInterruptEvenIfItHangs)
{
    Sample run({"-Do", "hang"});
    EXPECT_EQ(run.Line(), "running");
    run.Send(SIGINT);
    EXPECT_EQ(run.Result(), 3);
    EXPECT_THAT(run.Log(), HasSubstr("timed out waiting for it to die."));
}

TEST(ProgramTest, ExecutesControlPipeCommands)
{
    const String pipe = SFormat("sample of %d", getpid());
    Sample run({"-ListenForShutdown", pipe});
    EXPECT_EQ(run.Line(), "running");
    ASSERT_EQ(Sample({"-SendToProc", SFormat("%lu", run.ID()), "REPORT"}).Result(), 0);
    ASSERT_EQ(Sample({"-SendShutdown", pipe}).Result(), 0);
    EXPECT_EQ(run.Result(), 0);
    EXPECT_THAT(run.Log(), HasSubstr("Received request to report statistics"));
    EXPECT_TRUE(run.Has("Statistics.log"));
}

TEST(ProgramTest, ReportsItsStateAsAService)
{
    for (const std::string& name : {test::Folder() + "/notify", "@" + test::Folder()}) {
        const ServiceManager manager(name);
        Sample run({"-Service"}, manager.Starter());
        EXPECT_EQ(manager.Receive(), "STATUS=Starting");
        EXPECT_THAT(manager.Receive(), StartsWith("READY=1\n"));
        EXPECT_EQ(run.Line(), "running");

        run.Send(SIGHUP); // as when the user logs out
        run.Send(SIGTERM);
        EXPECT_THAT(manager.Receive(), StartsWith("STOPPING=1\n"));
        EXPECT_EQ(run.Result(), 0) << run.Errors();
        EXPECT_THAT(run.Log(),
                    AllOf(HasSubstr("ServiceStatus reports status Running"),
                          HasSubstr("Service control has requested termination"),
                          Not(HasSubstr("Unhandled interrupt"))));
    }
}

TEST(ProgramTest, RunsAsAServiceWithoutAServiceManager)
{
    Sample run({"-Daemon", "-Do", "return"});
    EXPECT_EQ(run.Line(), "running");
    EXPECT_EQ(run.Result(), 0);
}

TEST(ProgramTest, LogsTheServicesSwitchesWithoutThePassword)
{
    Sample run({"-Service", "-Password", "geheim", "--to-time"});
    EXPECT_EQ(run.Result(), 1) << "Only a failed query keeps its startup log";
    const std::string log = test::ReadFile(run.StartupLogFile());
    EXPECT_THAT(log, HasSubstr("Storing Serivce commandline:\n\t--to-time"));
    EXPECT_THAT(log, Not(HasSubstr("geheim")));
}

TEST(ProgramTest, PrintsItsLogUpToTheDisplayLevel)
{
    const auto errorsOf = [](vector<String> switches) {
        const std::string errors = test::Folder() + "/errors";
        switches.insert(switches.end(), {"-Password", "geheim", "-Do", "info", "return"});
        Sample run(switches, {"sh", "-c", "exec \"$0\" \"$@\" 2>" + errors});
        EXPECT_EQ(run.Result(), 0);
        return test::ReadFile(errors);
    };
    EXPECT_THAT(errorsOf({"-LogDisplayLevel", "5", "-LogFileLevel", "2"}),
                AllOf(HasSubstr("-Password ****"), HasSubstr("> A line\n"),
                      HasSubstr("> sample Shut down\n"), Not(HasSubstr("     Debug]")),
                      Not(HasSubstr("geheim"))));
    EXPECT_THAT(errorsOf({"-LogDisplayLevel", "6", "-LogFileLevel", "2"}),
                HasSubstr("Executable starting"));
    EXPECT_EQ(errorsOf({"-LogFileLevel", "6"}), "");
}

TEST(ProgramTest, DoesNotWaitForWhoeverStopsReadingItsLog)
{
    const int terminal = posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC);
    ASSERT_EQ(grantpt(terminal) | unlockpt(terminal), 0);
    const vector<String> switches{"-LogDisplayLevel", "5", "-Do", "log", "return"};
    Sample toPipe(switches);
    Sample toTerminal(switches, {"sh", "-c", String("exec \"$0\" \"$@\" 2>") + ptsname(terminal)});
    for (Sample* run : {&toPipe, &toTerminal}) {
        EXPECT_EQ(run->Result(), 0);
        EXPECT_THAT(run->Log(), HasSubstr("> line 9999\r\n"));
    }
    close(terminal);
}

TEST(ProgramTest, DropsLinesIfItsLogIsReadSlowly)
{
    Sample run({"-LogDisplayLevel", "5", "-Do", "log"});
    std::string errors;
    const auto readSlowly = [&](Timeout timeout) {
        while (run.ErrorPipe().Poll(timeout)) {
            unsigned char block[4096];
            errors.append(block, block + run.ErrorPipe().Read(block, sizeof block));
            Platform::Sleep(0.1F); // all lines would take 18 seconds
        }
    };
    EXPECT_EQ(run.Line(), "running");
    EXPECT_EQ(run.Line(), "logged");
    readSlowly(1); // until the program has given up, so that there is room for its last lines
    run.Send(SIGTERM);
    readSlowly(100);

    int lines = 0;
    std::istringstream text(errors);
    for (std::string line; std::getline(text, line); ++lines)
        EXPECT_LT(line.rfind("] <") + 1, 40) << "two lines are joined: " << line;
    EXPECT_LT(lines, 9000);
}

TEST(ProgramTest, FlushesItsLogOnEveryKindOfExit)
{
    static constexpr int k_Lines = 10'000; // written by the action "log"
    const auto expectLines = [](const Sample& run, const char* how) {
        std::istringstream log(run.Log());
        int next = 0;
        for (std::string line; std::getline(log, line);)
            next += line.ends_with(SFormat("line %d\r", next).c_str());
        EXPECT_EQ(next, k_Lines) << how;
    };

    for (const char* end : {"return", "throw", "throw-number", "foreign-thread-throw"}) {
        Sample run({"-Do", "log", end});
        run.Result();
        expectLines(run, end);
    }

    Sample run({"-Do", "log"});
    EXPECT_EQ(run.Line(), "running");
    EXPECT_EQ(run.Line(), "logged");
    run.Send(SIGTERM);
    run.Result();
    expectLines(run, "a signal");
}

TEST(ProgramTest, RestartsAfterBeingKilledDuringStartup)
{
    const String lock = test::Folder() + "/lock";
    const auto start = [&](const vector<String>& more) {
        vector<String> switches{"-Lock", lock};
        switches.insert(switches.end(), more.begin(), more.end());
        return std::make_unique<Sample>(switches);
    };

    // A sanitizer intercepts SIGSEGV and may hang.
    const int signals[] = {
        SIGKILL, k_FaultsAreReported ? SIGSEGV : SIGKILL, SIGTERM, SIGABRT, SIGINT, SIGUSR1,
        SIGALRM};
    for (int i = 0; i < 42; ++i) {
        const auto run = start({});
        Platform::Sleep(0.001F * i); // hit each phase of the startup
        run->Send(signals[i % std::size(signals)]);
        run->Result();
    }

    const auto run = start({});
    EXPECT_EQ(run->Line(), "running");
    EXPECT_EQ(start({})->Result(), 98) << "Two programs got the lock";
}
