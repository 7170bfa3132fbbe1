#include "app/controlpipe.h"

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/executable.h>
#include <zelk/instream.h>
#include <zelk/ipaddress.h>
#include <zelk/log.h>
#include <zelk/memory.h>
#include <zelk/outstream.h>

namespace zelk {
namespace {

/// A built-in command. `pipe` is the name of the pipe on which the request arrived.
struct PipeCommand {
    const char* request;
    void (*execute)(const String& pipe);
    bool needsExecutable = false;
};

constexpr PipeCommand k_PipeCommands[] = {
    {"STOP",
     [](const String& pipe) {
         LogFatal("Received Shutdown request on listening port " + pipe);
         Executable::GetExecutable()->Signal(0);
     },
     true},
    {"DUMP",
     [](const String& pipe) {
         const String text = "Received log dump reqeust on listening port " + pipe;
         LogInfo(text);
         Log::DumpAll(text);
     }},
    {"IPFLUSH",
     [](const String&) {
         LogInfo("Received request to dump the IP address name cache");
         _RFlushNameCache();
     }},
    {"REPORT",
     [](const String&) {
         LogInfo("Received request to report statistics");
         Application::GetApplication()->ReportStatistics();
     }},
    {"mem-start",
     [](const String&) {
         LogInfo("Received request to start memory logging");
         _Memory_StartLogging();
     }},
    {"mem-stop",
     [](const String&) {
         LogInfo("Received request to stop memory logging");
         _Memory_StopLogging();
     }},
};

/// Returns null for an unknown command.
const PipeCommand* FindPipeCommand(const String& request)
{
    for (const PipeCommand& command : k_PipeCommands) {
        if ((request %= command.request)
            && (!command.needsExecutable || Executable::GetExecutable()))
            return &command;
    }
    return nullptr;
}

void HandleRequest(NamedPipe& connection)
{
    _CallEntry here;

    InStream in(-1, true);
    in.Attach(&connection);
    String request;
    in.Get(request);
    LogDebug("Received ShutdownPipe message: " + request);

    const Application::PipeHandler handler =
        Application::GetApplication()->FindPipeHandler(request);
    if (handler && handler(request)) {
        LogInfo("Plugin handler handled command: " + request);
        return;
    }

    if (const PipeCommand* command = FindPipeCommand(request))
        command->execute(connection.GetName());
    else
        LogWarning("Unknown shutdown pipe command: " + request);
}

}

ShutdownPipeThread::ShutdownPipeThread(const String& name) : m_Pipe(name, HandleRequest) {}

void Application::AddPipeHandler(const String& command, const PipeHandler& handler)
{
    std::lock_guard hold(m_PipeHandlersLock);
    m_PipeHandlers[command] = handler;
}

Application::PipeHandler Application::FindPipeHandler(const String& command) const
{
    std::lock_guard hold(m_PipeHandlersLock);
    const auto found = m_PipeHandlers.find(command);
    return found == m_PipeHandlers.end() ? PipeHandler() : found->second;
}

bool Application::SendRequest(const Path& pipe, const String& request)
{
    _CallEntry here;

    LogDebug("Sending a request to: " + pipe); // its text can hold a password
    try {
        NamedPipe connection(pipe);
        connection.ExceptionLevel(LogLevel::Debug); // often nobody is listening
        connection.BeginUsing();
        OutStream out;
        out.Attach(&connection);
        out.Put(request);
        out.Flush();
        return true;
    } catch (const Exception& e) {
        LogStatus("... Failed to send signal: " + e.Message());
        return false;
    }
}

}
