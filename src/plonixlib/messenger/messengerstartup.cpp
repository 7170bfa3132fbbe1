#include <plonix/appqueries.h>
#include <plonix/messenger.h>
#include <zelk/application.h>

#include "base/startup.h"
#include "messenger/client/clientthread.h"
#include "messenger/master/masterthread.h"

namespace plonix {
namespace {

void OpenMessageLogs(ClientState& state, const Path& directory)
{
    state.inbox.ReceivedLog().Open(directory / k_ReceivedLogName);
    state.outbox.SentLog().Open(directory / k_SentLogName);
    state.inbox.ProcessedLog().Open(directory / k_ProcessedLogName);
}

}

void PrepareMessenger(const CommandLine& commandLine)
{
    SetCurrentSettings(ConnectionSettings::FromCommandLine(commandLine));
    if (LoadConnectionINI()->logMessages)
        OpenMessageLogs(ClientThread::Instance().State(), Application::GetLogDir());
}

void StopMessengers()
{
    MasterThread::Instance().Stop();
    Messenger::Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/false);
    ReleaseZmqContext();
}

void ReportMessengers(FILE* out)
{
    ClientThread::Instance().Report(out);
    if (AppQueries::Current().IsMasterComponentProcess())
        MasterThread::Instance().Report(out);
}

}
