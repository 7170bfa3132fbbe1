#include <zelk/executable.h>

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/memory.h>
#include <zelk/thread.h>

#include "app/exitcode.h"
#include "app/service.h"
#include "app/startfailure.h"
#include "app/startuplog.h"
#include "report/logdisplay.h"

namespace zelk {
namespace {

constexpr const char* k_DisplaySwitch = "LogDisplayLevel";
constexpr int k_CleanupThrew = 1;
constexpr int k_CleanupThrewUnknown = 2;

}

Executable* Executable::the_Executable = nullptr;

Executable::Executable(Application* application) : m_Application(application)
{
    std::atomic_ref(the_Executable).store(this);
}

Executable::~Executable()
{
    std::atomic_ref(the_Executable).store(nullptr);
}

bool Executable::Start(int argc, char** argv)
{
    _CallEntry here;

    try {
        CommandLine commandLine(argc, argv);
        if (commandLine.HasSwitch(k_DisplaySwitch))
            LogDisplay::Get().Start(
                RequestedLogLevel(commandLine, k_DisplaySwitch, LogLevel::FatalError));
        // The application logs the parameters, because only it knows which ones are secret.
        LogDebug("Executable starting with its own command line parameters");

        if (commandLine.HasSwitch("TrackMemory"))
            _Memory_StartLogging();

        String name;
        const String program = commandLine.GetArgument(nullptr, -1);
        File::Startup(program.Empty() ? "ZelkApp" : program, name);
        m_FoldersStarted = true;

        const bool service = commandLine.RemoveSwitch("Service");
        const bool daemon = commandLine.RemoveSwitch("Daemon");
        m_Service = service || daemon;
        if (m_Service) {
            ReportServiceStart(commandLine, name);
        } else if (RunServiceCommand(commandLine, name)) {
            Log::s_GlobalLog->SetFile(Path(), LogLevel::Unchanged, true);
            return false;
        }
        return m_Application->Startup(commandLine);
    } catch (const std::exception& e) {
        StartFailed(e);
        return false;
    }
}

void Executable::Go()
{
    _CallEntry here;

    if (m_Service)
        ReportServiceState(ServiceState::Running);
    m_Application->RunStarted.Emit();

    while (Running())
        RunIteration();
    m_Application->RunFinished.Emit();
}

void Executable::RunIteration()
{
    try {
        if (!m_Application->Execute())
            Signal(0);
        if (m_ThreadDied) {
            Fail(0);
            Signal(0);
        }
    } catch (...) {
        Exception::Current([this](const Exception* e) {
            if (m_Application->OnException(e))
                return;
            Fail(e ? e->OSError() : 0);
            if (e)
                ReportReason(*e);
            Signal(0);
        });
    }
}

void Executable::Stop()
{
    _CallEntry here;

    if (m_Service && !ReportServiceState(ServiceState::StopPending))
        LogError("Could not report service stopping");
    try {
        m_Application->Cleanup();
    } catch (...) {
        Exception::Current([this](const Exception* e) {
            if (!e) {
                LogError("Caught unknown exception in Executable Cleanup handler");
                m_ReturnCode = k_CleanupThrewUnknown;
                return;
            }
            LogFatal("Executable threw an exception in Stop!");
            Log::DumpAll("<h1>Executable threw an Exception in Stop</h1>" + e->DisplayAsHtml()
                         + "\r\n");
            m_ReturnCode = k_CleanupThrew;
        });
    }

    if (m_FoldersStarted)
        File::Cleanup();
    m_Application->Stopped.Emit();
}

int Executable::Signal(int level)
{
    if (m_Service)
        ReportServiceState(ServiceState::StopPending);
    return m_RunLevel.exchange(level);
}

bool Executable::OnInterrupt()
{
    LogFatal("Unhandled interrupt! Exiting.");
    return false;
}

bool Executable::ThreadException(Thread* thread)
{
    _CallEntry here;

    LogFatal("Child thread unhandled exception! Exiting: " + thread->Name());
    Log::DumpAll("<h1>" + Application::GetAppName() + " Child Thread Exception</h1>\r\nThread <b>"
                 + (thread->Name().Empty() ? String("Unknown") : thread->Name())
                 + "</b> Thread ID <b>" + SFormat("%04lX", thread->ThreadID())
                 + "</b>\r\n<p>\r\nUnhandled exception\r\n<p>\r\n<b>Executable Exiting</b>\r\n");
    return false;
}

void Executable::SetThreadException(Thread* thread)
{
    Executable* executable = GetExecutable();
    if (!executable) {
        LogWarning(thread->Name()
                   + " reported an unhandled exception, but there's no Executable object!");
        return;
    }
    if (!executable->ThreadException(thread))
        executable->m_ThreadDied = true;
}

void Executable::StartFailed(const std::exception& e)
{
    ReportStartFailure("executable", e);
}

void Executable::Fail(int code)
{
    Executable* executable = GetExecutable();
    if (executable && executable->m_ReturnCode % 256 == 0)
        executable->m_ReturnCode = FailureCode(code);
}

}
