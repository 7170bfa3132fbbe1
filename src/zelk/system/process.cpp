#include <zelk/process.h>

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <mutex>
#include <span>
#include <system_error>

#include <zelk/calltrace.h>
#include <zelk/commandline.h>
#include <zelk/commandstring.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

#include "system/childprocess.h"
#include "system/environment.h"

namespace zelk {

ProcessException::ProcessException(const String& module, const String& method, int error,
                                   const String& message, int osError, const String& debugMessage,
                                   LogLevel level)
    : Exception(module, method, error, message, osError, debugMessage, level)
{
}

void ProcessException::Throw(const String& module, const String& method, int error,
                             const String& message, int osError, const String& debugMessage,
                             LogLevel level)
{
    LogAndThrow(ProcessException(module, method, error, message, osError, debugMessage, level));
}

namespace {

/// The kernel limits a single environment variable to 128 KiB.
constexpr size_t k_MaxCommandVariableLength = 100'000;

constexpr unsigned int k_StreamOptions[] = {Process::k_InputPipe, Process::k_OutputPipe,
                                            Process::k_ErrorPipe};

/// Returns the command with any "-Password" argument masked.
String MaskPassword(const vector<String>& arguments, const String& command)
{
    vector<const char*> argv;
    for (const String& argument : arguments)
        argv.push_back(argument.c_str());
    const CommandLine commandLine(static_cast<int>(argv.size()), argv.data());
    return commandLine.HasSwitch("Password") ? commandLine.GetPrintableCommandLine() : command;
}

bool IsBareName(const Path& program)
{
    return !program.ContainsOneOf(k_AnySlash);
}

/// Returns the calling thread's environment plus PLONIX_COMMAND_LINE.
Platform::ProcessEnvBlock MakeChildEnvironment(const String& command)
{
    Platform::Environment environment(Platform::Environment::Current());
    environment.Set("PLONIX_COMMAND_LINE", command.Left(k_MaxCommandVariableLength));
    return Platform::ProcessEnvBlock(environment);
}

rlimit MakeMemoryLimit(int megabytes)
{
    rlimit limit{RLIM_INFINITY, RLIM_INFINITY};
    getrlimit(RLIMIT_DATA, &limit);
    limit.rlim_max = std::min<rlim_t>(limit.rlim_max, static_cast<rlim_t>(megabytes) << 20);
    limit.rlim_cur = limit.rlim_max;
    return limit;
}

/// Returns false, with errno set, on failure. A timeout is not a failure.
bool PollAll(std::span<pollfd> descriptors, Timeout timeout)
{
    using namespace std::chrono;
    const auto deadline = steady_clock::now() + timeout.Duration();
    for (;;) {
        const nanoseconds left = std::max<nanoseconds>(deadline - steady_clock::now(), 0ns);
        const timespec limit{left / 1s, (left % 1s).count()};
        if (ppoll(descriptors.data(), descriptors.size(), &limit, nullptr) >= 0)
            return true;
        if (errno != EINTR)
            return false;
    }
}

pollfd WatchPipe(const Pipe* pipe)
{
    return {pipe ? pipe->ReadHandle() : -1, POLLIN, 0};
}

}

struct Process::State {
    explicit State(unsigned int withOptions) : options(withOptions) {}

    void Start(const vector<String>& arguments, const String& command, const Path& folder);
    std::shared_ptr<ChildProcess> StartChild(const vector<String>& arguments, const String& command,
                                             const Path& folder);
    void CreatePipes();
    void CloseChildEnds();
    int InterruptEvent();

    Pipe* GetPipe(int stream) const
    {
        std::lock_guard hold(lock);
        return pipes[stream].get();
    }
    std::shared_ptr<ChildProcess> GetProcess() const
    {
        std::lock_guard hold(lock);
        return process;
    }
    [[noreturn]] void Fail(const char* method, int error, const char* message,
                           int osError = 0) const
    {
        ProcessException::Throw("Process", method, error, message, osError, String::Null,
                                exceptionLevel);
    }

    std::atomic<unsigned int> options;
    std::atomic<int> maxMemoryMB = 0;
    std::atomic<LogLevel> exceptionLevel = LogLevel::Error;
    std::atomic<LogLevel> startLogLevel = LogLevel::Info;
    bool mayTerminate = true;

    mutable std::mutex lock;
    std::unique_ptr<Pipe> pipes[3]; // indexed by the child's descriptor number
    std::shared_ptr<ChildProcess> process; // null before Start
    _AutoHandle interruptEvent; // an eventfd, created on first use
};

void Process::State::Start(const vector<String>& arguments, const String& command,
                           const Path& folder)
{
    _CallEntry here;

    if (arguments.empty() || arguments.front().Empty())
        Fail("Start", Err::NotFound, "No command to start");

    CreatePipes();
    GlobalLog(startLogLevel,
              "Trying to execute: " + MaskPassword(arguments, command).Replace("%", "%%"));
    try {
        const auto child = StartChild(arguments, command, folder);
        CloseChildEnds();
        std::lock_guard hold(lock);
        process = child;
    } catch (const std::system_error& e) {
        CloseChildEnds();
        Fail("Start", Err::NotCreated, "Could not create process", e.code().value());
    }
}

std::shared_ptr<ChildProcess> Process::State::StartChild(const vector<String>& arguments,
                                                         const String& command, const Path& folder)
{
    Path program = arguments.front();
    if (IsBareName(program) && !FindExecutableInPATH(program))
        throw std::system_error(ENOENT, std::generic_category(), program);

    // The child would resolve a relative path against its own working directory.
    if (program.IsAbsolute() == Path::NoRoot)
        program = Platform::GetCurrentDir() / program;

    const String file = program.SystemName();
    const String startFolder = folder.SystemName();
    const Platform::ProcessEnvBlock environment = MakeChildEnvironment(command);
    const rlimit memory = MakeMemoryLimit(maxMemoryMB);
    vector<char*> pointers;
    for (const String& argument : arguments)
        pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);

    SpawnPlan plan{};
    plan.program = file.c_str();
    plan.arguments = pointers.data();
    plan.environment = environment.Data();
    plan.folder = File::IsDirectory(folder) ? startFolder.c_str() : nullptr;
    plan.memory = maxMemoryMB > 0 ? &memory : nullptr;
    plan.idle = options & k_IdlePriority;
    plan.niceness = plan.idle ? 19 : options & k_LowPriority ? 10 : 0;
    plan.killWithParent = options & k_KillWithParent;
    plan.allProcessors = Platform::GetEnv("PLONIX_PROC_AFFINITY").Bool();
    for (int stream = 0; stream < 3; ++stream) {
        const Pipe* pipe = pipes[stream].get();
        if (!pipe)
            plan.streams[stream] = -1;
        else
            plan.streams[stream] = stream == 0 ? pipe->ReadHandle() : pipe->WriteHandle();
    }
    return ChildProcess::Start(plan);
}

void Process::State::CreatePipes()
{
    for (int stream = 0; stream < 3; ++stream) {
        if (!(options & k_StreamOptions[stream]))
            continue;
        auto pipe = std::make_unique<Pipe>();
        pipe->BeginUsing();
        std::lock_guard hold(lock);
        pipes[stream] = std::move(pipe);
    }
}

/// While we hold the child's ends open, neither side can see end of file or a broken pipe.
void Process::State::CloseChildEnds()
{
    for (int stream = 0; stream < 3; ++stream) {
        if (!pipes[stream])
            continue;
        if (stream == 0)
            pipes[stream]->CloseRead();
        else
            pipes[stream]->CloseWrite();
    }
}

int Process::State::InterruptEvent()
{
    std::unique_lock hold(lock);
    if (!interruptEvent)
        interruptEvent.Set(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    const int event = interruptEvent.Get();
    hold.unlock();
    if (event < 0)
        Fail("WaitForActivity", Err::NotCreated, "Could not create an event", k_LastOSError);
    return event;
}

Process::Process(unsigned int options) : m_State(std::make_unique<State>(options)) {}

Process::Process(const String& command, unsigned int options, const Path& folder) : Process(options)
{
    Start(command, folder);
}

Process::Process(unsigned long processID, bool mayTerminate) : Process(0U)
{
    m_State->mayTerminate = mayTerminate;
    m_State->process = std::make_shared<ChildProcess>(static_cast<int>(processID));
}

Process::~Process() = default;

void Process::Start(const String& command, const Path& folder)
{
    m_State->Start(SplitCommand(command), command, folder);
}

void Process::Start(const vector<String>& arguments, const Path& folder)
{
    m_State->Start(arguments, JoinCommand(arguments), folder);
}

bool Process::IsRunning() const
{
    const auto process = m_State->GetProcess();
    return process && process->IsRunning();
}

void Process::WaitFor()
{
    _CallEntry here;

    if (const auto process = m_State->GetProcess())
        process->WaitFor();
}

Process::Activity Process::WaitForActivity(Timeout timeout)
{
    _CallEntry here;

    const auto process = m_State->GetProcess();
    const int interrupt = m_State->InterruptEvent();
    const bool running = process && process->IsRunning();
    pollfd watched[] = {WatchPipe(OutputPipe()),
                        WatchPipe(ErrorPipe()),
                        {interrupt, POLLIN, 0},
                        {running ? process->ExitDescriptor() : -1, POLLIN, 0}};
    if (running && !PollAll(watched, timeout))
        m_State->Fail("WaitForActivity", Err::PollFailed, "poll failed", k_LastOSError);

    // The exit is checked before the pipes, so that the child's last output cannot be missed.
    Activity activity;
    activity.exited = !IsRunning();
    activity.output = OutputPipe() && OutputPipe()->Poll(0);
    activity.error = ErrorPipe() && ErrorPipe()->Poll(0);
    eventfd_t count;
    activity.interrupted = eventfd_read(interrupt, &count) == 0;
    return activity;
}

void Process::InterruptWait()
{
    eventfd_write(m_State->InterruptEvent(), 1);
}

void Process::Kill()
{
    _CallEntry here;

    const auto process = m_State->GetProcess();
    if (!process || !process->IsRunning())
        return;
    const int error = m_State->mayTerminate ? process->Kill() : EPERM;
    if (error != 0)
        LogError(
            SFormat("Process::Kill() reports an error trying to terminate the Job: %u", error));
    // A process that is stuck in the kernel now counts as exited, but wakes no waiter.
    if (error == ETIMEDOUT)
        InterruptWait();
}

int Process::Result() const
{
    const auto process = m_State->GetProcess();
    if (!process)
        return k_NotStarted;
    if (process->IsRunning())
        m_State->Fail("Result", Err::WrongState, "Process is still running");
    return process->Result().value_or(k_NotStarted);
}

unsigned long Process::ProcessID() const
{
    const auto process = m_State->GetProcess();
    return process ? process->ID() : 0;
}

unsigned long Process::CurrentProcessID()
{
    return getpid();
}

unsigned int Process::Options() const
{
    return m_State->options;
}

void Process::SetOptions(unsigned int options)
{
    if (ProcessID() != 0)
        ProcessException::Throw("Process", "SetOptions", Err::WrongState,
                                "You cannot change process options after the process has started");
    m_State->options = options;
}

int Process::MaxMemoryMB() const
{
    return m_State->maxMemoryMB;
}

void Process::SetMaxMemory(int megabytes)
{
    m_State->maxMemoryMB = megabytes;
}

LogLevel Process::ExceptionLevel() const
{
    return m_State->exceptionLevel;
}

void Process::ExceptionLevel(LogLevel level)
{
    m_State->exceptionLevel = level;
}

LogLevel Process::StartLogLevel() const
{
    return m_State->startLogLevel;
}

void Process::StartLogLevel(LogLevel level)
{
    m_State->startLogLevel = level;
}

Pipe* Process::InputPipe() const
{
    return m_State->GetPipe(0);
}

Pipe* Process::OutputPipe() const
{
    return m_State->GetPipe(1);
}

Pipe* Process::ErrorPipe() const
{
    return m_State->GetPipe(2);
}

Time Process::ProcessorUsage()
{
    const auto process = m_State->GetProcess();
    return Time(process ? process->Usage().ProcessorTime() : 0);
}

unsigned int Process::PeakMemoryUsage() const
{
    const auto process = m_State->GetProcess();
    return process ? process->Usage().PeakMemory() >> 10 : 0;
}

bool Process::FindExecutable(Path& program)
{
    const String name = program.SystemName();
    struct stat file;
    return stat(name.c_str(), &file) == 0 && S_ISREG(file.st_mode)
        && faccessat(AT_FDCWD, name.c_str(), X_OK, AT_EACCESS) == 0;
}

bool Process::FindExecutableInPATH(Path& program)
{
    _CallEntry here;

    if (!IsBareName(program))
        return FindExecutable(program);

    const StringTokenizer folders(Platform::GetEnv("PATH"), ':', false, 0, 0);
    for (const String& folder : folders.GetAll()) {
        Path candidate = Path(folder) / program;
        if (!folder.Empty() && FindExecutable(candidate)) {
            program = candidate;
            return true;
        }
    }
    return false;
}

}
