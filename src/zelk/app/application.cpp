#include <zelk/application.h>

#include <sched.h>
#include <unistd.h>

#include <utility>

#include <boost/crc.hpp>

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/libstatic.h>
#include <zelk/log.h>
#include <zelk/memory.h>
#include <zelk/platform.h>
#include <zelk/threadpool.h>

#include "app/controlpipe.h"
#include "app/prepare.h"
#include "app/startfailure.h"
#include "app/startuplog.h"
#include "report/statistics.h"

namespace zelk {
namespace {

LogLevel RequestedFileLevel(const CommandLine& commandLine)
{
    constexpr const char* k_Switch = "LogFileLevel";
    const LogLevel fallback =
        commandLine.HasSwitch(k_Switch) ? Log::s_GlobalLog->FileLevel() : LogLevel::Info;
    return RequestedLogLevel(commandLine, k_Switch, fallback);
}

void StartStatistics(const CommandLine& commandLine)
{
    constexpr const char* k_Switch = "ReportStatistics";
    constexpr float k_FallbackSeconds = 30;
    if (!commandLine.HasSwitch(k_Switch))
        return;
    const float seconds = commandLine.GetArgument(k_Switch, 0, "900").Float32();
    StartStatisticsThread(seconds > 0 ? seconds : k_FallbackSeconds);
}

/// The affinity applies to the calling thread and to threads that it creates later. The variable
/// passes it on to child programs.
void SetProcessorAffinity(const CommandLine& commandLine)
{
    constexpr const char* k_Switch = "SetProcAffinity";
    constexpr const char* k_Variable = "PLONIX_PROC_AFFINITY";
    if (commandLine.HasSwitch(k_Switch))
        Platform::SetEnv(k_Variable, commandLine.GetAllArguments(k_Switch));

    const uint64 mask = Platform::GetEnv(k_Variable).Uint64();
    if (mask <= 1)
        return;

    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (int i = 0; i < 64; ++i) {
        if (mask >> i & 1)
            CPU_SET(i, &processors);
    }
    sched_setaffinity(0, sizeof processors, &processors);
}

}

constinit const Time k_ReleaseDate(2026, 12, 26, 23, 59, 59, 0);

Application* Application::the_Application = nullptr;

Application::Application() : m_StartTime(Time::CurrentTime()), m_CleaningUp(false)
{
    the_Application = this; // before any thread can read it
    PrepareProcess();
    Log::LogStartup();
    OpenStartupLog();
    Platform::RandSeed();
}

Application::~Application()
{
    the_Application = nullptr;
}

bool Application::Startup(CommandLine& commandLine)
{
    _CallEntry here;

    try {
        LogSystem(commandLine.GetPrintableCommandLine());
        if (HandleCommandLine(commandLine))
            return false;

        m_CommandLine = commandLine;
        File::Startup(commandLine.GetArgument(nullptr, -1, "ZelkApp"), m_Name);
        m_FoldersStarted = true;
        SetLogDir(commandLine);
        OpenLog();
        SetProcessorAffinity(commandLine);
        OpenControlPipes();
        StartStatistics(commandLine);
        LibStatic::NotifyStartup(commandLine);
        return true;
    } catch (const std::exception& e) {
        ReportStartFailure("application", e);
        return false;
    }
}

void Application::SetLogDir(CommandLine& commandLine)
{
    _CallEntry here;

    const Path machineLogs = Platform::GetEnv("PLONIX_MACHINE_LOGS");
    m_LogDir = commandLine.GetArgument("LogFolder", 0);
    if (m_LogDir.Empty() && !machineLogs.Empty())
        m_LogDir = machineLogs / m_Name;
    if (m_LogDir.Empty())
        m_LogDir = File::GetUserDir().Branch(true, true) / "Logs" / m_Name;

    if (commandLine.HasSwitch("LogSubFolder"))
        m_LogDir /= Path(commandLine.GetAllArguments("LogSubFolder")).MakeSafe(false, "_");
    if (commandLine.HasSwitch("LogWithPID"))
        m_LogDir /= SFormat("%d", getpid());
    LogDebug("Set Log directory to " + m_LogDir);
}

void Application::OpenLog()
{
    Log& log = *Log::s_GlobalLog;
    log.SetFileLevel(RequestedFileLevel(m_CommandLine));
    try {
        log.SetFile(m_LogDir / "History.log", LogLevel::Unchanged, true);
    } catch (const Exception&) {
        if (!m_CommandLine.GetArgument("LogFolder", 0).Empty())
            throw;
        // The default directory may belong to another user, which must not prevent the start.
        LogWarning("The log folder can't be used. Logging goes on in: " + log.Filename());
        log.SetLogMemoryLimit(0);
    }
}

void Application::OpenControlPipes()
{
    constexpr const char* k_Switch = "ListenForShutdown";
    if (m_CommandLine.HasSwitch(k_Switch))
        m_ControlPipes.push_back(
            std::make_shared<ShutdownPipeThread>(m_CommandLine.GetAllArguments(k_Switch)));
    m_ControlPipes.push_back(std::make_shared<ShutdownPipeThread>(SFormat("%d", getpid())));
}

void Application::Cleanup()
{
    _CallEntry here;

    _Memory_StopLogging();
    m_CleaningUp.Signal();

    // Finish pending saves while all singletons still work, then those that cleanup queues.
    ThreadPool::Flush();
    LibStatic::NotifyCleanup();
    ThreadPool::Flush();

    try {
        ReportStatistics();
    } catch (const std::exception&) {
        // The final report is optional.
    } catch (...) {
        LogWarning("Unknown exceptino caught from ReportStatistics()");
    }
    LogSystem(m_Name + " Shut down");

    // The name and log directory are not cleared, because other threads may still read them.
    if (std::exchange(m_FoldersStarted, false))
        File::Cleanup();
    Log::LogCleanup();
    Path::RemoveAllTranslations();
}

bool Application::OnException(const Exception* e)
{
    _CallEntry here;

    LogFatal(e ? "\n\n\t*** Unhandled Exception! Exiting.\n"
               : "\n\n\t*** Unhandled UNKNOWN Exception! Exiting.\n");
    Log::DumpAll("<h1>" + m_Name + " Exception</h1>\r\n"
                 + (e ? "\r\n<p>Unhandled exception\r\n<p>\r\n" + e->DisplayAsHtml()
                      : String("<i>Unhandled unknown Exception!</i>"))
                 + "\r\n<p>\r\n");
    return false;
}

const String& Application::MachineName() const
{
    return Platform::GetComputerName();
}

const String& Application::GetMachineName()
{
    return Platform::GetComputerName();
}

const String& Application::GetAppName()
{
    return the_Application ? the_Application->m_Name : String::Null;
}

const Path& Application::GetLogDir()
{
    static const Path& none = *new Path;
    return the_Application ? the_Application->m_LogDir : none;
}

const CommandLine& Application::GetCommandLine()
{
    static const CommandLine& none = *new CommandLine;
    return the_Application ? the_Application->m_CommandLine : none;
}

unsigned int TheMachineNumber()
{
    static const unsigned int number = [] {
        const String& name = Platform::GetComputerName();
        boost::crc_optimal<32, 0x04C11DB7, 0xFFFFFFFF, 0, true, true> crc;
        crc.process_bytes(name.c_str(), name.Length());
        return crc.checksum();
    }();
    return number;
}

}
