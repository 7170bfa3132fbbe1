#include "jobapp.h"

#include <plonix/appevents.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "commandtable.h"
#include "problems.h"
#include "tools/arguments.h"
#include "tools/output.h"

namespace plonix {

bool JobApp::Startup(CommandLine& commandLine)
{
    PlonixAppStartupEvt::AddHandler(this, &JobApp::OnPlonixAppStartupEvt);
    return ToolApp::Startup(commandLine);
}

void JobApp::OnPlonixAppStartupEvt(PlonixAppStartupEvt& event)
{
    if (!event.success)
        return;

    const bool help = AsksForUsage(event.commandLine);
    if (help || !DetermineCommand(event.commandLine, m_Request)) {
        event.success = false;
        if (!m_Request.showsUsage)
            return Finish(k_ExitUsage);
        ShowUsage();
        // Last, because the usage fills several screens.
        if (const String word = event.commandLine.GetArgument(" ", 0);
            m_Request.name.Empty() && !word.Empty() && !help)
            ReportError("Unknown command: " + word);
        return;
    }
    LogDebug(SFormat("Detected IDs: %zu", m_Request.ids.size()));
    LogStatus("Job starting up with command: " + m_Request.name);
}

void JobApp::OnConnected(bool first)
{
    _CallEntry here;

    if (first) {
        if (!m_Request.filter.ResolveTypes())
            return ShowUsage();
        m_Command = m_Request.create(*this, m_Request);
    }
    m_Command->Ask();
}

void JobApp::ShowUsage()
{
    Finish(k_ExitUsage);
    Print(JobUsage());
}

}
