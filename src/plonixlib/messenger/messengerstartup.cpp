// What the messengers do when the program starts, reports its statistics and exits.

#include <plonix/appqueries.h>
#include <plonix/handlerlist.h>
#include <plonix/messenger.h>
#include <zelk/application.h>
#include <zelk/libstatic.h>

#include "messenger/client/clientthread.h"
#include "messenger/master/masterthread.h"

namespace plonix {
namespace {

class MessengerLifetime : public LibStatic, public Receiver {
public:
    MessengerLifetime() : LibStatic("MessengerReporter") {}

private:
    void OnLibStartup(CommandLine& commandLine) override
    {
        Application::GetApplication()->StatisticsReport.Connect(this, &MessengerLifetime::Report);
        SetCurrentSettings(ConnectionSettings::FromCommandLine(commandLine));
        if (LoadConnectionINI()->logMessages)
            OpenMessageLogs(ClientThread::Instance().State(), Application::GetLogDir());
    }

    void OnLibCleanup() override
    {
        MasterThread::Instance().Stop();
        Messenger::Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/false);
        ReleaseZmqContext();
    }

    static void OpenMessageLogs(ClientState& state, const Path& directory)
    {
        state.inbox.ReceivedLog().Open(directory / k_ReceivedLogName);
        state.outbox.SentLog().Open(directory / k_SentLogName);
        state.inbox.ProcessedLog().Open(directory / k_ProcessedLogName);
    }

    void Report(FILE* file)
    {
        ClientThread::Instance().Report(file);
        if (AppQueries::Current().IsMasterComponentProcess())
            MasterThread::Instance().Report(file);
    }
};

[[maybe_unused]] MessengerLifetime& s_MessengerLifetime = *new MessengerLifetime;

}
}
