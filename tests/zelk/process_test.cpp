#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>
#include <zelk/commandstring.h>
#include <zelk/format.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include <atomic>
#include <csignal>
#include <deque>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>
#include <thread>

#include "support/application.h"
#include "support/eventually.h"
#include "support/print.h"
#include "support/sample.h"
#include "support/sandbox.h"
#include "support/threads.h"

using namespace testing;
using namespace zelk;
namespace fs = std::filesystem;

/// Counts scans of /proc, each of which asks for the session of every process, including this one.
static std::atomic<int> s_ProcessScans = 0;

extern "C" pid_t getsid(pid_t id) noexcept
{
    s_ProcessScans += id == getpid();
    return static_cast<pid_t>(syscall(SYS_getsid, id));
}

namespace {

/// The sandbox re-executes the test program, so the library sees this limit when it is loaded. The
/// application then raises it.
[[maybe_unused]] const int s_FewFiles = [] {
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = 500;
    return setrlimit(RLIMIT_NOFILE, &limit);
}();

/// An alias of glibc's `clone` that the sanitizers do not intercept.
extern "C" int __clone(int (*function)(void*), void* stackEnd, int flags, void* data, ...) noexcept;

/// Moves to a new process group, starts a successor and exits, so that no process ID stays valid
/// for long. The processes share memory for speed, so they may only make raw system calls.
[[gnu::no_sanitize("address"), gnu::no_sanitize("thread"), gnu::no_sanitize("undefined")]] int
ForkAndExit(void* step)
{
    constexpr int k_MaxSteps = 1000; // in case Kill misses it
    constexpr int k_Stacks = 16;
    alignas(16) static char s_Stacks[k_Stacks + 1][4096];

    const intptr_t next = reinterpret_cast<intptr_t>(step) + 1;
    syscall(SYS_setpgid, 0, 0);
    if (next < k_MaxSteps)
        __clone(ForkAndExit, s_Stacks[next % k_Stacks + 1], CLONE_VM | SIGCHLD,
                reinterpret_cast<void*>(next));
    return syscall(SYS_exit_group, 0);
}

constexpr const char* k_ForkChainVariable = "PLONIX_TEST_FORK_CHAIN";

/// With that variable set, this program runs the fork chain instead of the tests.
[[maybe_unused]] const bool s_IsForkChain = [] {
    if (!getenv(k_ForkChainVariable))
        return false;
    // Have the kernel reap the exited processes.
    prctl(PR_SET_CHILD_SUBREAPER, 1);
    signal(SIGCHLD, SIG_IGN);
    if (fork() == 0)
        ForkAndExit(nullptr);
    static_cast<void>(write(1, "\n", 1));
    for (;;)
        pause();
}();

std::string ReadAll(Pipe* pipe)
{
    std::string text;
    unsigned char buffer[5000];
    while (const int count = pipe->Read(buffer, sizeof buffer))
        text.append(buffer, buffer + count);
    return text;
}

/// Runs a command, expects it to succeed, and returns its standard output.
template <class Command>
std::string OutputOf(const Command& command, const Path& folder = Path())
{
    Process process;
    process.Start(command, folder);
    process.InputPipe()->CeaseUsing();
    const std::string output = ReadAll(process.OutputPipe());
    EXPECT_EQ(ReadAll(process.ErrorPipe()), "");
    process.WaitFor();
    EXPECT_EQ(process.Result(), 0);
    return output;
}

std::string OutputOfShell(const String& script)
{
    return OutputOf(vector<String>{"sh", "-c", script});
}

int ResultOf(const String& script)
{
    Process process(0U);
    process.Start(vector<String>{"sh", "-c", script});
    process.WaitFor();
    return process.Result();
}

TEST(Process, SplitsACommandIntoArguments)
{
    const struct {
        const char* text;
        const char* arguments;
    } cases[] = {
        {"a b", "[a][b]"},
        {"  a\t b  ", "[a][b]"},
        {"\"a b\" c", "[a b][c]"},
        {"a\"b c\"d", "[ab cd]"},
        {"\"\" x", "[][x]"},
        {R"(C:\dir\file \\server\share)", R"([C:\dir\file][\\server\share])"},
        {R"(say \"hi\" "in \"it\"")", R"([say]["hi"][in "it"])"},
        {"$HOME `id` * ; |", "[$HOME][`id`][*][;][|]"},
        {"\"open to the end", "[open to the end]"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(OutputOf(String("printf [%s] ") + each.text), each.arguments) << each.text;
}

TEST(Process, SplitsAJoinedCommandIntoTheSameArguments)
{
    const vector<String> arguments{"a",          "",         "a b",         "a\tb\n",
                                   R"(5" disk)", R"(\"x\")", R"(C:\a b\\)", R"(C:\a\)"};
    EXPECT_EQ(SplitCommand(JoinCommand(arguments)), arguments) << JoinCommand(arguments);
}

TEST(Process, PassesArgumentsUnchanged)
{
    const vector<String> arguments{"printf",     "[%s]",          "",   "a b",
                                   "\"quoted\"", "back\\\"slash", "é\n"};
    EXPECT_EQ(OutputOf(arguments), "[][a b][\"quoted\"][back\\\"slash][é\n]");
}

TEST(Process, ReportsTheExitStatus)
{
    Process never;
    EXPECT_EQ(never.Result(), Process::k_NotStarted);
    EXPECT_FALSE(never.IsRunning());
    EXPECT_EQ(never.ProcessID(), 0);
    never.WaitFor();
    never.Kill();

    EXPECT_EQ(ResultOf("exit 0"), 0);
    EXPECT_EQ(ResultOf("exit 3"), 3);
    EXPECT_EQ(ResultOf("kill -SEGV $$"), 128 + SIGSEGV);

    Process process("cat");
    EXPECT_TRUE(process.IsRunning());
    EXPECT_THROW(process.Result(), ProcessException);
    EXPECT_THROW(process.SetOptions(0), ProcessException);
    process.InputPipe()->CeaseUsing();
    process.WaitFor();
    EXPECT_EQ(process.Result(), 0);
    EXPECT_EQ(process.Result(), 0);
}

TEST(Process, ReportsWhyItCannotStart)
{
    const std::string text = test::Folder() + "/text";
    std::ofstream(text) << "no program";

    const struct {
        String command;
        int error;
        int osError;
    } cases[] = {
        {"", Err::NotFound, 0},
        {"  ", Err::NotFound, 0},
        {"no-such-program -x", Err::NotCreated, ENOENT},
        {"/no/such/program", Err::NotCreated, ENOENT},
        {text, Err::NotCreated, EACCES},
    };
    for (const auto& each : cases) {
        Process process;
        try {
            process.Start(each.command);
            ADD_FAILURE() << each.command;
        } catch (const ProcessException& e) {
            EXPECT_EQ(e.Error(), each.error) << each.command;
            EXPECT_EQ(e.OSError(), each.osError) << each.command;
        }
        EXPECT_FALSE(process.IsRunning());
        EXPECT_EQ(process.Result(), Process::k_NotStarted);
    }
}

int64 StatOf(unsigned long id, int field)
{
    std::ifstream file(SFormat("/proc/%lu/stat", id).c_str());
    std::string text;
    std::getline(file, text);
    std::istringstream fields(text.substr(text.rfind(')') + 2));
    for (int i = 3; i < field; ++i)
        fields >> text;
    int64 value = -1;
    fields >> value;
    return value;
}

TEST(Process, InheritsNoSignalStateDescriptorsOrRaisedLimits)
{
    // None of this may leak into the child.
    sigset_t usr1;
    sigemptyset(&usr1);
    sigaddset(&usr1, SIGUSR1);
    pthread_sigmask(SIG_BLOCK, &usr1, nullptr);
    signal(SIGUSR2, SIG_IGN);
    const int leaked = dup(0);

    EXPECT_EQ(OutputOfShell("grep -E 'Sig(Blk|Ign)' /proc/self/status"),
              "SigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\n");
    EXPECT_EQ(OutputOf(String("ls /proc/self/fd")), "0\n1\n2\n3\n")
        << "3 is the directory that ls reads";
    EXPECT_EQ(OutputOfShell("ulimit -n"), "500\n");

    close(leaked);
    signal(SIGUSR2, SIG_DFL);
    pthread_sigmask(SIG_UNBLOCK, &usr1, nullptr);

    Process process(0U);
    process.Start(String("sleep 200"));
    EXPECT_EQ(StatOf(process.ProcessID(), 6), process.ProcessID()) << "leads its session";
    for (const char* stream : {"0", "1", "2"})
        EXPECT_EQ(fs::read_symlink(SFormat("/proc/%lu/fd/%s", process.ProcessID(), stream).c_str()),
                  "/dev/null");
    process.Kill();
}

TEST(Process, DoesNotReceiveSignalsForTheParentsGroup)
{
    // Signal the whole group, as Ctrl+C does. Use a new group to spare the test runner.
    const pid_t group = getpgrp();
    setpgid(0, 0);
    signal(SIGUSR1, SIG_IGN);
    std::atomic<bool> done = false;
    std::thread caller([&] {
        while (!done)
            kill(0, SIGUSR1);
    });
    for (int i = 0; i < 50; ++i) {
        Process process("true", 0);
        process.WaitFor();
        EXPECT_EQ(process.Result(), 0);
    }
    done = true;
    caller.join();
    signal(SIGUSR1, SIG_DFL);
    setpgid(0, group);
}

TEST(Process, InheritsTheStartingThreadsEnvironment)
{
    Platform::TempEnvMap changes;
    changes.Set("PLONIX_TEST_VALUE", "a=b \"c\"");
    EXPECT_EQ(OutputOfShell("echo $PLONIX_TEST_VALUE"), "a=b \"c\"\n");

    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(OutputOf(String("printenv PLONIX_COMMAND_LINE")),
                  "printenv PLONIX_COMMAND_LINE\n");
        EXPECT_EQ(Platform::GetEnv("PLONIX_COMMAND_LINE"), "");
    }
    EXPECT_EQ(OutputOf(vector<String>{"sh", "-c", "echo \"$PLONIX_COMMAND_LINE\""}),
              "sh -c \"echo \\\"$PLONIX_COMMAND_LINE\\\"\"\n");
    // A command that is too long for one environment variable.
    EXPECT_EQ(OutputOf(vector<String>{"test", String('x', 90'000), "!=", String('y', 90'000)}), "");
}

TEST(Process, UsesTheWorkingDirectoryIfItExists)
{
    const Path folder = test::Folder();
    EXPECT_EQ(OutputOf(String("pwd"), folder), test::Folder() + "\n");
    EXPECT_EQ(OutputOf(String("pwd"), folder / "missing"), fs::current_path().string() + "\n");
}

/// Returns nothing on a kernel without autogroups.
std::optional<int> AutogroupNiceness(unsigned long id)
{
    std::ifstream group(SFormat("/proc/%lu/autogroup", id).c_str());
    std::string name, word;
    int niceness;
    return group >> name >> word >> niceness ? std::optional(niceness) : std::nullopt;
}

void WaitForAutogroupNiceness(const Process& process, int expected)
{
    while (AutogroupNiceness(process.ProcessID()).value_or(expected) != expected)
        Platform::Sleep(0.01f);
}

/// Subjects the calling thread to the kernel's rate limit on autogroup changes.
void DropAdminCapability()
{
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct capabilities[2];
    ASSERT_EQ(syscall(SYS_capget, &header, capabilities), 0);
    capabilities[0].effective &= ~CAP_TO_MASK(CAP_SYS_ADMIN);
    ASSERT_EQ(syscall(SYS_capset, &header, capabilities), 0);
}

TEST(Process, StartDoesNotWaitForTheAutogroupRateLimit)
{
    // The kernel accepts one change in 100 ms and refuses those that follow sooner.
    constexpr int k_Postponed = 3;
    constexpr size_t k_MaxChildren = 100;
    std::deque<Process> low;
    int postponed = 0;
    test::Elsewhere([&] {
        DropAdminCapability();
        while (postponed < k_Postponed && low.size() < k_MaxChildren) {
            low.emplace_back("cat", Process::k_InputPipe | Process::k_LowPriority);
            postponed += AutogroupNiceness(low.back().ProcessID()) != 10;
        }
    });
    EXPECT_EQ(postponed, k_Postponed) << "Start waited until the kernel had accepted the change";
    for (const Process& process : low)
        WaitForAutogroupNiceness(process, 10);
}

TEST(Process, AppliesPriorityAndMemoryLimit)
{
    const struct {
        unsigned int options;
        int niceness;
        int scheduler;
    } cases[] = {
        {0, getpriority(PRIO_PROCESS, 0), SCHED_OTHER},
        {Process::k_LowPriority, 10, SCHED_OTHER},
        {Process::k_IdlePriority, 19, SCHED_IDLE},
        {Process::k_IdlePriority | Process::k_LowPriority, 19, SCHED_IDLE},
    };
    for (const auto& each : cases) {
        Process process("sleep 200", each.options);
        const int id = process.ProcessID();
        EXPECT_EQ(getpriority(PRIO_PROCESS, id), each.niceness);
        EXPECT_EQ(sched_getscheduler(id), each.scheduler);
        WaitForAutogroupNiceness(process, each.options ? each.niceness : 0);
        process.Kill();
    }

    Process process;
    process.SetMaxMemory(64);
    process.Start(vector<String>{"sh", "-c", "ulimit -d; ulimit -Hd"});
    EXPECT_EQ(ReadAll(process.OutputPipe()), "65536\n65536\n");
}

TEST(Process, IsLoggedWithDoubledPercentSignsAndWithoutPassword)
{
    EXPECT_EQ(OutputOf(String("printf 100%%")), "100%");
    EXPECT_THAT(test::Logged(), HasSubstr("> Trying to execute: printf 100%%%%\r\n"));

    EXPECT_EQ(OutputOf(String("echo C:\\ -Password Sesame")), "C:\\ -Password Sesame\n");
    EXPECT_THAT(test::Logged(), HasSubstr("> Trying to execute: echo C:\\ -Password ****\r\n"));
}

/// Returns an argument for `sleep` that outlasts the test and identifies its processes.
String MakeMark(int number)
{
    return SFormat("200.%d%07d", number, getpid());
}

/// Returns the processes whose command line contains `mark`.
std::vector<int> FindProcesses(const std::string& mark)
{
    std::vector<int> found;
    for (const auto& entry : fs::directory_iterator("/proc")) {
        std::ifstream file(entry.path() / "cmdline"); // the process may exit at any moment
        std::string command;
        std::getline(file, command);
        if (command.find(mark) != command.npos)
            found.push_back(std::stoi(entry.path().filename()));
    }
    return found;
}

/// Waits until all children have been reaped, then counts the open descriptors.
int CountDescriptors()
{
    for (;;) {
        int count = 0;
        bool child = false;
        for (const auto& entry : fs::directory_iterator("/proc/self/fd")) {
            std::error_code closed;
            const fs::path target = fs::read_symlink(entry, closed);
            child |= target == "anon_inode:[pidfd]";
            count += !closed;
        }
        if (!child)
            return count;
        std::this_thread::yield();
    }
}

bool HasChildren()
{
    return waitid(P_ALL, 0, nullptr, WEXITED | WNOHANG | WNOWAIT) == 0;
}

TEST(Process, KillTerminatesTheWholeSession)
{
    // The script ignores signals, leaves an orphan, creates process groups, closes its output, and
    // keeps forking while it is being killed.
    const char* const script = R"(
        trap "" HUP INT TERM
        (sleep $0 &)
        timeout 200 sleep $0 &
        exec >&- 2>&-
        for i in $(seq 100); do sleep $0 & sleep 0.001; done
        sleep $0
    )";
    const String mark = MakeMark(1);
    Process process;
    process.Start(vector<String>{"sh", "-c", script, mark});
    while (FindProcesses(mark).size() < 10)
        std::this_thread::yield();

    process.Kill();
    EXPECT_FALSE(process.IsRunning());
    EXPECT_EQ(process.Result(), 6);
    EXPECT_THAT(FindProcesses(mark), IsEmpty());
}

TEST(Process, KillCatchesAProcessThatKeepsForkingAndExiting)
{
    Platform::TempEnvMap changes;
    changes.Set(k_ForkChainVariable, "yes");
    const String self = fs::read_symlink("/proc/self/exe").string();
    for (int i = 0; i < 10; ++i) {
        Process process(Process::k_OutputPipe);
        process.Start(vector<String>{self});
        unsigned char begun;
        process.OutputPipe()->Read(&begun, 1);
        process.Kill();
        process.OutputPipe()->Poll(0);
        EXPECT_FALSE(process.OutputPipe()->IsUsable()) << "a surviving process holds the pipe";
    }
}

TEST(Process, KillUnblocksAWriter)
{
    Process process("sleep 200");
    std::thread writer([&] {
        const unsigned char text[1000]{};
        const auto writeForever = [&] {
            for (;;)
                process.InputPipe()->Write(text, sizeof text);
        };
        EXPECT_THROW(writeForever(), Exception);
    });
    process.Kill();
    writer.join();
}

TEST(Process, SeesEndOfFileWhileOtherChildrenRun)
{
    Process first("cat");
    Process second("cat");
    first.InputPipe()->CeaseUsing();
    first.WaitFor();
    EXPECT_TRUE(second.IsRunning());
    second.Kill();
}

TEST(Process, KillingAThousandTreesLeaksNothing)
{
    constexpr int k_Threads = 8;
    constexpr int k_Trees = 1000;
    const char* const script = "exec 3<&0; read word <&3 & echo; read word";
    const String mark = MakeMark(2);
    ResultOf("exit 0"); // opens the reaper's permanent descriptor
    const int descriptors = CountDescriptors();
    prctl(PR_SET_CHILD_SUBREAPER, 1); // inherit orphans, as PID 1 of a container does

    std::vector<std::thread> threads;
    for (int i = 0; i < k_Threads; ++i) {
        threads.emplace_back([&, i] {
            for (int tree = i; tree < k_Trees; tree += k_Threads) {
                Process process;
                process.Start(vector<String>{"sh", "-c", script, mark});
                if (tree % 2)
                    process.OutputPipe()->Poll(60); // the others are killed while they start
                process.Kill();
                EXPECT_EQ(process.Result(), 6);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();

    EXPECT_THAT(FindProcesses(mark), IsEmpty());
    EXPECT_EQ(CountDescriptors(), descriptors);
    EXPECT_FALSE(HasChildren());
    prctl(PR_SET_CHILD_SUBREAPER, 0);
}

TEST(Process, DiesWithItsParentOnlyIfAskedTo)
{
    for (const bool dependent : {true, false}) {
        test::Sample parent({"-Do", dependent ? "start-dependent-tree" : "start-tree"});
        ASSERT_EQ(parent.Line(), "running");
        Process grandchild(parent.Line().Uint(), /*mayTerminate=*/true);
        Process child(parent.Line().Uint(), /*mayTerminate=*/true);
        ASSERT_TRUE(child.IsRunning() && grandchild.IsRunning());

        parent.Send(SIGKILL);
        parent.Result();
        const Timeout timeout = dependent ? 60 : 0.05;
        EXPECT_EQ(child.WaitForActivity(timeout).exited, dependent);
        EXPECT_EQ(grandchild.WaitForActivity(timeout).exited, dependent);
        grandchild.Kill();
    }
}

TEST(Process, DescendantsSurviveANormalExit)
{
    Process process(Process::k_OutputPipe | Process::k_KillWithParent);
    process.Start(vector<String>{"sh", "-c", "sleep 200 >&- 2>&- & echo $!"});
    const std::string output = ReadAll(process.OutputPipe());
    process.WaitFor();
    process.Kill();
    EXPECT_EQ(process.Result(), 0);

    Process orphan(std::stoul(output), true);
    EXPECT_TRUE(orphan.IsRunning());
    orphan.Kill();
    EXPECT_FALSE(orphan.IsRunning());
    EXPECT_EQ(orphan.Result(), 6);
}

TEST(Process, DescendantsOfAFailedDependentChildAreKilled)
{
    const struct {
        const char* end;
        int result;
        unsigned int option;
        bool survives;
    } cases[] = {
        {"exit 3", 3, Process::k_KillWithParent, false},
        {"kill -SEGV $$", 128 + SIGSEGV, Process::k_KillWithParent, false},
        {"exit 3", 3, 0, true},
    };
    for (const auto& each : cases) {
        // `timeout` moves itself to another process group.
        const String script = String("timeout 200 sleep 200 >&- 2>&- & echo $!; ") + each.end;
        Process process(Process::k_OutputPipe | each.option);
        process.Start(vector<String>{"sh", "-c", script});
        Process descendant(std::stoul(ReadAll(process.OutputPipe())), /*mayTerminate=*/true);
        process.WaitFor();
        EXPECT_EQ(process.Result(), each.result);
        EXPECT_EQ(descendant.IsRunning(), each.survives) << each.end;
        descendant.Kill();
    }
}

TEST(Process, AttachesToARunningProcess)
{
    Process child("cat");
    Process other(child.ProcessID(), false);
    EXPECT_EQ(other.ProcessID(), child.ProcessID());
    EXPECT_TRUE(other.IsRunning());
    other.Kill();
    EXPECT_TRUE(other.IsRunning()) << "mayTerminate is false";
    EXPECT_THAT(test::Logged(),
                HasSubstr("Process::Kill() reports an error trying to terminate the Job: 1\r\n"));

    std::thread waiting([&] { other.WaitFor(); });
    child.InputPipe()->CeaseUsing();
    waiting.join();
    EXPECT_EQ(other.Result(), Process::k_NotStarted) << "only the parent gets the exit status";
    EXPECT_EQ(child.Result(), 0);

    Process(child.ProcessID(), true).WaitFor(); // already reaped
    EXPECT_TRUE(Process(getpid(), false).IsCurrentProcess());
}

TEST(Process, IsReapedAfterItsObjectIsDestroyed)
{
    Process("true", 0);
    CountDescriptors();
    EXPECT_FALSE(HasChildren());
}

TEST(Process, DoesNotReapOtherChildren)
{
    const pid_t own = fork();
    if (own == 0)
        _exit(7);
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(ResultOf("exit 3"), 3);
    int status = 0;
    EXPECT_EQ(waitpid(own, &status, 0), own);
    EXPECT_EQ(WEXITSTATUS(status), 7);

    // A program can inherit SIGCHLD as ignored.
    signal(SIGCHLD, SIG_IGN);
    EXPECT_EQ(ResultOf("exit 3"), 3);
    signal(SIGCHLD, SIG_DFL);
}

/// Blocks until the child has written one byte.
void ReadStep(Process& process)
{
    unsigned char step;
    EXPECT_EQ(process.OutputPipe()->Read(&step, 1), 1);
}

void WriteStep(Process& process)
{
    const unsigned char step = '\n';
    process.InputPipe()->Write(&step, 1);
}

/// Matches the fields of a Process::Activity: output, error, exited, interrupted.
const auto k_NoActivity = FieldsAre(false, false, false, false);
const auto k_OnlyInterrupted = FieldsAre(false, false, false, true);

TEST(Process, WaitForActivityReportsEachPipeAndTheExit)
{
    Process process;
    process.Start(vector<String>{"sh", "-c", "read x; echo; read x; echo >&2; read x"});
    EXPECT_THAT(process.WaitForActivity(std::chrono::milliseconds(1)), k_NoActivity);

    WriteStep(process);
    EXPECT_THAT(process.WaitForActivity(), FieldsAre(true, false, false, false));
    ReadStep(process);
    WriteStep(process);
    EXPECT_THAT(process.WaitForActivity(), FieldsAre(false, true, false, false));

    WriteStep(process);
    process.WaitFor();
    EXPECT_THAT(process.WaitForActivity(), FieldsAre(false, true, true, false))
        << "unread output must still be reported after the exit";
    EXPECT_TRUE(Process().WaitForActivity().exited);
}

TEST(Process, WaitForActivitySeesTheExitWhileADescendantHoldsThePipes)
{
    Process process;
    process.Start(vector<String>{"sh", "-c", "exec 3<&0; read x <&3 & sleep 0.05"});
    EXPECT_THAT(process.WaitForActivity(), FieldsAre(false, false, true, false));
    EXPECT_TRUE(process.OutputPipe()->IsUsable());
}

TEST(Process, WaitForActivityBlocksAfterEndOfFileUntilInterrupted)
{
    Process process(Process::k_InputPipe | Process::k_OutputPipe);
    process.InterruptWait();
    process.Start(vector<String>{"sh", "-c", "read x; exec >&-; read x"});
    EXPECT_THAT(process.WaitForActivity(), k_OnlyInterrupted) << "an early interrupt was lost";

    WriteStep(process);
    EXPECT_THAT(process.WaitForActivity(), k_NoActivity);
    EXPECT_FALSE(process.OutputPipe()->IsUsable());

    const std::jthread interrupter([&process, waiter = gettid()] {
        test::WaitUntilAsleep(waiter);
        process.InterruptWait();
    });
    EXPECT_THAT(process.WaitForActivity(), k_OnlyInterrupted);
}

TEST(Process, CountsTheProcessorTimeOfTheWholeSession)
{
    // Two workers run in turn. SIGCHLD is ignored, so their parent does not inherit their CPU time.
    const char* const script = R"(
        $| = 1;
        $SIG{CHLD} = "IGNORE";
        for (1, 2) {
            if (!fork) { print "\n"; <STDIN>; 1 while (times)[0] < 0.1; print "\n"; <STDIN>; exit }
            wait;
        }
    )";
    Process process;
    process.Start(vector<String>{"perl", "-e", script});
    for (int worker = 0; worker < 2; ++worker) {
        ReadStep(process);
        const Time before = process.ProcessorUsage();
        WriteStep(process);
        ReadStep(process);
        while (process.ProcessorUsage() < before + Time(80)) // until a scan has found the worker
            Platform::Sleep(0.01f);
        WriteStep(process);
    }
    process.WaitFor();
    EXPECT_GE(process.ProcessorUsage(), Time(160));
}

TEST(Process, UsageQueriesShareAScanButKillMakesItsOwn)
{
    using namespace std::chrono;
    const auto start = steady_clock::now();
    const int scansBefore = s_ProcessScans;
    std::deque<Process> processes;
    for (int i = 0; i < 20; ++i) {
        Process& process = processes.emplace_back("cat");
        WriteStep(process);
        ReadStep(process);
        process.ProcessorUsage();
        EXPECT_GT(process.PeakMemoryUsage(), 0) << "a child that is newer than the scan counts";
    }
    const int scans = s_ProcessScans - scansBefore;
    EXPECT_LE(scans, (steady_clock::now() - start) / 500ms + 1);

    processes.back().Kill();
    EXPECT_GT(s_ProcessScans, scansBefore + scans);
}

TEST(Process, CountsTheMemoryOfTheWholeSession)
{
    // After the fork both processes share the same 200 MB, which must be counted once.
    Process copied;
    copied.Start(vector<String>{"perl", "-e", "vec($x, 2e8, 8) = 1; fork; syswrite STDOUT, 1; <>"});
    ReadStep(copied);
    copied.Kill();
    EXPECT_THAT(copied.PeakMemoryUsage(), AllOf(Ge(190), Lt(300)));

    // A descendant that may exit before any sample is taken.
    Process large;
    large.Start(vector<String>{"sh", "-c", "dd bs=400M count=1 if=/dev/zero of=/dev/null; true"});
    large.WaitFor();
    EXPECT_GE(large.PeakMemoryUsage(), 400);

    // This child is smaller than we are, so only sampling can measure it.
    Process small("cat");
    WriteStep(small);
    ReadStep(small);
    const std::jthread closer([&small, before = s_ProcessScans.load()] {
        // A second scan shows that the first sample is complete.
        EXPECT_TRUE(test::Eventually([&] { return s_ProcessScans >= before + 2; }));
        small.InputPipe()->CeaseUsing();
    });
    small.WaitFor();
    EXPECT_GT(small.PeakMemoryUsage(), 0);
}

TEST(Process, CanBeAwaitedQueriedAndKilledConcurrently)
{
    for (int i = 0; i < 20; ++i) {
        Process process("cat");
        std::thread waiting([&] {
            process.WaitFor();
            EXPECT_EQ(process.Result(), 6);
        });
        std::thread querying([&] {
            while (process.IsRunning()) {
                process.ProcessorUsage();
                process.PeakMemoryUsage();
            }
        });
        process.Kill();
        waiting.join();
        querying.join();
    }
}

TEST(Process, FindsPrograms)
{
    const fs::path folder = fs::path(test::Folder()) / "programs";
    fs::create_directories(folder / "render");
    const auto create = [&](const char* name, fs::perms permissions) {
        std::ofstream(folder / name) << "#!/bin/sh\necho " << name << "\n";
        fs::permissions(folder / name, permissions);
    };
    create("tool", fs::perms(0755));
    create("data", fs::perms(0644));

    Platform::TempEnvMap changes;
    changes.Set("PATH", "/no/such/folder::" + folder.string() + ":" + Platform::GetEnv("PATH"));

    const auto find = [](bool (*function)(Path&), Path path) {
        return function(path) ? path : Path("-");
    };
    const Path full = (folder / "tool").string();
    EXPECT_EQ(find(Process::FindExecutable, full), full);
    EXPECT_EQ(find(Process::FindExecutable, (folder / "data").string()), "-");
    EXPECT_EQ(find(Process::FindExecutable, (folder / "render").string()), "-");
    EXPECT_EQ(find(Process::FindExecutableInPATH, full), full);
    EXPECT_EQ(find(Process::FindExecutableInPATH, "tool"), full);
    EXPECT_EQ(find(Process::FindExecutableInPATH, "data"), "-");
    EXPECT_EQ(find(Process::FindExecutableInPATH, "./tool"), "-");
    EXPECT_EQ(OutputOf(String("tool")), "tool\n");

    // Simulate another new child that still has the executable open for writing.
    const int writer = open((folder / "tool").c_str(), O_WRONLY | O_CLOEXEC);
    std::thread other([&] {
        Platform::Sleep(0.01f);
        close(writer);
    });
    EXPECT_EQ(OutputOf(String("tool")), "tool\n");
    other.join();

    // A relative path is resolved against our working directory, not the child's.
    const Path before = Platform::SetCurrentDir(folder.string());
    EXPECT_EQ(OutputOf(String("./tool"), "/"), "tool\n");
    Platform::SetCurrentDir(before);
}

}
