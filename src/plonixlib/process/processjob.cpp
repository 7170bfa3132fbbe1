#include <plonix/processjob.h>

#include <cerrno>

#include <plonix/processinfo.h>
#include <zelk/calltrace.h>
#include <zelk/commandstring.h>
#include <zelk/failure.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "jobs/expansion.h"
#include "process/errordetector.h"
#include "process/processwatcher.h"

namespace plonix {

namespace {

struct ElapsedTotal {
    const char* name;
    const char* description;
};

constexpr ElapsedTotal k_ElapsedTotals[] = {
    {p_ElapsedProcessTime, "process"},
    {p_ElapsedRealTime, "real"},
};

unsigned int PriorityOption(const String& priority)
{
    if (priority %= "Idle Priority")
        return Process::k_IdlePriority;
    if (priority %= "Low Priority")
        return Process::k_LowPriority;
    return 0;
}

String DescribeProgram(const String& commandLine)
{
    const int closingQuote = commandLine.StartsWith("\"") ? commandLine.Find('"', 1) : 0;
    if (closingQuote < 0)
        return "The program executable file";
    const Path program = commandLine.LeftFirst(" ", /*include=*/false, closingQuote);
    return "'" + program.Dequote().Leaf() + "'";
}

String DescribeRunFailure(const Exception& e, const String& commandLine)
{
    if (e.OSError() == ENOENT) {
        // A script's interpreter or the loader of a binary can also be what is missing.
        Path program = SplitCommand(commandLine).front();
        return e.Message() + ": " + DescribeProgram(commandLine)
            + (Process::FindExecutableInPATH(program)
                   ? " exists, but its interpreter is missing. In a script, check the first line, "
                     "also for a Windows line end."
                   : " cannot be found. Check the executable and PATH.");
    }
    if (e.OSError() != 0)
        return e.Message() + ": " + Exception::TranslateOSError(e.OSError());
    return e.Message();
}

void ReportUsage(Job& unit, Process& process, Time elapsed)
{
    unit.DoWorkParameterChange(p_ElapsedRealTime, SFormat("%lld", elapsed.TotalMilliseconds()));
    unit.DoWorkParameterChange(p_ElapsedProcessTime,
                               SFormat("%lld", process.ProcessorUsage().TotalMilliseconds()));
    unit.DoWorkParameterChange(p_PeakMemoryUsage, SFormat("%u", process.PeakMemoryUsage()));
}

}

ProcessJob::ProcessJob() = default;

ProcessJob::ProcessJob(const ProcessJob& other)
    : Job(other),
      m_Run(other.m_Run.Copy()),
      m_ErrorSeen(other.ErrorSeen()),
      m_Errors(other.m_Errors)
{
}

ProcessJob::~ProcessJob()
{
    if (const Process* process = GetProcess(); process && process->IsRunning())
        LogWarning("Job '" + Name() + "' Process was still running when Job was deleted!");
}

bool ProcessJob::PreExecute()
{
    return ValidateResources();
}

int ProcessJob::Execute()
{
    _CallEntry here;

    LogDebug("====== ProcessJob::Execute ======");
    if (InterruptStatus() != 0 || !PreExecute())
        return InterruptStatus() != 0 ? InterruptStatus() : JobStatus::Unsuccessful;

    // The title is saved and served to anyone, so it is masked if the command has read a secret.
    String commandLine;
    String title;
    const auto failure = FailureOf([&] {
        const Expansion expansion;
        commandLine = CreateRealCommandLine();
        title = Expansion::Loggable(commandLine);
    });
    if (failure) {
        ReportFailure(*failure);
        return JobStatus::Unsuccessful;
    }

    int status = JobStatus::Unsuccessful;
    try {
        status = RunProgram(commandLine, title);
    } catch (const std::exception& e) {
        const auto* ours = dynamic_cast<const Exception*>(&e);
        DoWorkParameterChange(p_LastError,
                              ours ? DescribeRunFailure(*ours, commandLine) : String(e.what()));
        LogError("Process execution unsuccessful because of exception");
        // A stop can be the cause: it breaks the pipe that OnProcessSpawned writes to.
        if (const int interrupt = InterruptStatus(); IsCanceled(interrupt))
            status = interrupt;
    }
    m_Run.With([](Run& run) { return std::move(run.process); });
    return status;
}

int ProcessJob::RunProgram(const String& commandLine, const String& title)
{
    const std::shared_ptr<ProcessInfo> info = CreateProcessObject();
    Process& process = info->process;
    LogDebug("... Allocated Process");
    if (title != commandLine)
        process.StartLogLevel(LogLevel::Nothing);

    ProcessWatcher watcher(*this, process, title);
    if (const int status = InterruptStatus())
        return status;

    const auto start = std::chrono::steady_clock::now();
    StartProgram(info, commandLine);
    watcher.Begin();
    OnProcessSpawned();
    process.InputPipe()->CloseWrite(); // or the program may wait for an answer to a question
    LogDebug("... Returned from OnProcessSpawned");

    process.WaitFor();
    OnProcessEnded();
    ReportUsage(*this, process, std::chrono::steady_clock::now() - start);
    LogDebug("... Process has finished");
    watcher.WaitFor();
    LogDebug("... ProcessWatcher has finished");

    const float minimumTime = GetParameterOrOption(p_MinimumTime).Float32();
    const int status = DecideStatus(process, watcher, minimumTime);
    LogInfo("ProcessJob::Execute result: " + StatusAsString() + "(processor usage "
            + process.ProcessorUsage().FormatSpan() + SFormat(" - min %g)", minimumTime));
    return status;
}

void ProcessJob::StartProgram(const std::shared_ptr<ProcessInfo>& info, const String& commandLine)
{
    // Without this check, the program would run in the worker's own directory. The "." exists only in
    // a directory that can be entered.
    const Path directory = ProcessJob::DetermineStartDirectory();
    if (!directory.Empty() && !File::Exists(directory / "."))
        Exception::Throw("ProcessJob", "StartProgram", Err::NotFound,
                         "The start directory '" + directory
                             + "' does not exist or is not accessible");

    // A program that outlived the worker would write frames that the master has reassigned.
    Process& process = info->process;
    process.SetOptions(process.Options() | Process::k_KillWithParent);
    process.Start(commandLine, directory);
    LogDebug("... Started Process");

    m_Run.Lock()->process = info;
    if (InterruptStatus() != 0)
        process.Kill();
}

int ProcessJob::DecideStatus(Process& process, const ProcessWatcher& watcher, float minimumTime)
{
    if (const int status = InterruptStatus()) {
        const bool hasSucceeded = status == JobStatus::Complete && watcher.HasKilledAfterSuccess();
        return hasSucceeded ? CheckResult(/*exitCode=*/0) : status;
    }

    if (!watcher.SuccessSatisfied()) {
        ReportFailure("Failed to detect required success message: "
                      + GetParameterOrOption(p_SuccessMessage));
        return JobStatus::Unsuccessful;
    }

    if (const Time used = process.ProcessorUsage(); minimumTime > 0 && used < Time(minimumTime)) {
        ReportFailure(SFormat("Work failed because it took less time (%.1f seconds) than our "
                              "minimum successful time (%.1f seconds)",
                              static_cast<double>(used.TotalMilliseconds()) / 1000, minimumTime));
        return JobStatus::TimedOut;
    }
    return CheckResult(process.Result());
}

void ProcessJob::ReportFailure(const String& reason)
{
    LogWarning(reason);
    DoWorkParameterChange(p_LastError, reason);
}

void ProcessJob::Interrupt(int status)
{
    _CallEntry here;

    const auto info = m_Run.With([&](Run& run) {
        run.interruptStatus = status;
        return run.process;
    });
    if (info)
        info->process.Kill();
}

Process* ProcessJob::GetProcess() const
{
    const auto run = m_Run.Lock();
    return run->process ? &run->process->process : nullptr;
}

std::shared_ptr<ProcessInfo> ProcessJob::CreateProcessObject()
{
    std::shared_ptr<ProcessInfo> info = Job::CreateProcessObject();
    Process& process = info->process;

    unsigned int options = PriorityOption(GetOption(p_ProcessPriority, /*expand=*/false));
    if (GetParameterOrOption(p_ShowProcess, /*expand=*/false).Bool())
        options |= Process::k_ShowWindow;
    process.SetOptions(process.Options() | options);

    if (GetParameterOrOption(p_LimitMemoryUsage, /*expand=*/false).Bool())
        process.SetMaxMemory(std::max(Get(p_RAM).Int(), 0));
    return info;
}

String ProcessJob::OnChildChange(const Job& unit, const String& name, const String& value)
{
    for (const ElapsedTotal& total : k_ElapsedTotals) {
        if (!(name %= total.name))
            continue;
        // Unsigned, because the sum of untrusted values may overflow.
        const uint64 sum = static_cast<uint64>(Get(total.name).Int64()) + value.Int64();
        const String text = SFormat("%lld", static_cast<int64>(sum));
        Set(total.name, text);
        if (WouldLog(LogLevel::Debug))
            LogDebug(Name() + " updated total elapsed " + total.description + " time: " + text);
        return total.name;
    }
    return Job::OnChildChange(unit, name, value);
}

bool ProcessJob::ProcessCommand(const String& command, void* data)
{
    if (command != c_Output && command != c_OutputTrunc)
        return Job::ProcessCommand(command, data);

    if (!data)
        Exception::Throw("ProcessJob", "ProcessCommand", Err::BadArgument,
                         "You must provide the address of a valid TCPSocket object to connect to "
                         "output from a ProcessJob");
    const IPPeer server(Get(p_OutputPeer));
    if (!server.IsValidAddress())
        Exception::Throw(
            "ProcessJob", "ProcessCommand", Err::WrongState,
            "Asked to connect to output, but we do not have a server address to connect to.");

    ConnectToOutput(*static_cast<TCPSocket*>(data), server,
                    command == c_Output ? OutputRequest::All : OutputRequest::New);
    return true;
}

}
