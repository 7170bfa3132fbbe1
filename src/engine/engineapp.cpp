#include "engineapp.h"

#include <plonix/appevents.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "consolerun.h"
#include "engineservice.h"
#include "handover.h"
#include "tools/arguments.h"
#include "tools/output.h"

namespace plonix {

EngineApp::EngineApp() = default;
EngineApp::~EngineApp() = default;

void EngineApp::SetLogDir(CommandLine& commandLine)
{
    ToolApp::SetLogDir(commandLine);
    if (IsService())
        m_LogDir += "-Service";
}

bool EngineApp::Startup(CommandLine& commandLine)
{
    PlonixAppStartupEvt::AddHandler(this, &EngineApp::OnPlonixAppStartupEvt);
    m_FullCommandLine = commandLine;
    CommandLine logged = WithoutOptionValues(commandLine);
    return ToolApp::Startup(logged);
}

void EngineApp::OnPlonixAppStartupEvt(PlonixAppStartupEvt& event)
{
    if (!event.success)
        LogDebug("Startup event aborted before EngineApp notified.");
    else if (IsService())
        m_Service = std::make_unique<EngineService>(*this);
    else
        event.success = StartConsoleRun(m_FullCommandLine);
}

bool EngineApp::StartConsoleRun(const CommandLine& commandLine)
{
    const bool help = AsksForUsage(commandLine);
    LogDebug(help ? "Getting help" : "Starting interactive mode");

    EngineRequest request;
    if (const auto refusal = help ? Refusal() : DetermineCommand(commandLine, request)) {
        EndWithRefusal(*this, *refusal);
        return false;
    }
    if (HandToService(request))
        return false;

    m_ConsoleRun = std::make_unique<ConsoleRun>(*this, request);
    return true;
}

void EngineApp::OnConnected(bool)
{
    if (m_Service)
        m_Service->OnConnected();
    else
        m_ConsoleRun->OnConnected();
}

bool EngineApp::Execute()
{
    if (m_ConsoleRun)
        m_ConsoleRun->Poll();
    return ToolApp::Execute();
}

void EngineApp::OnUnsentMessages(size_t count)
{
    const String text =
        SFormat("Engine stopped before %zu messages could be verified as sent.", count);
    LogWarning(text);
    TryPrintLine(text);
}

bool EngineApp::OnException(const Exception* e)
{
    return IsService() ? PlonixClientApp::OnException(e) : ToolApp::OnException(e);
}

void EngineApp::Cleanup()
{
    // The pipe thread must not use the messenger or the output once they are closed.
    m_Service.reset();
    ToolApp::Cleanup();
}

}
