#include "engineservice.h"

#include <plonix/appevents.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/messenger.h>
#include <plonix/product.h>
#include <plonix/productevents.h>
#include <plonix/workevents.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/instream.h>
#include <zelk/log.h>

#include "commands.h"
#include "consolerun.h"
#include "handover.h"
#include "tools/output.h"

namespace plonix {
namespace {

constexpr UID k_FollowedEvents[] = {
    EngineConnectedEvt::TYPE(),     WorkStartedEvt::TYPE(),         WorkFinishedEvt::TYPE(),
    EngineUpdatedEvt::TYPE(),       EngineDisconnectedEvt::TYPE(),  EngineRemovedEvt::TYPE(),
    EngineOptionUpdatedEvt::TYPE(), EngineDefaultChangedEvt::TYPE()};

/// Returns false, after saying why, if the service cannot carry out the line.
bool ReadServiceRequest(const String& line, EngineRequest& request)
{
    request.inService = true;
    if (const auto refusal = DetermineCommand(SplitServiceLine(line), request)) {
        LogWarning("Could not determine requested command");
        Print(refusal->output);
        return false;
    }
    if (!request.command->Has(EngineCommand::k_Forwarded)) {
        LogWarning(String("Ignoring request because the Engine Service cannot carry out ")
                   + request.command->word);
        return false;
    }
    if (const auto refusal = ResolveProduct(request)) {
        Print(refusal->output);
        return false;
    }
    return true;
}

}

EngineService::EngineService(ToolApp& app)
    : m_Pipe(k_EngineServicePipe, [this](NamedPipe& connection) { OnPipeClient(connection); })
{
    const auto receive = [this](const Message& message) {
        m_Tables.Lock()->Receive(message);
        m_TablesChanged.notify_all();
    };
    app.Handle<StartEngineInfoMsg>(receive);
    app.Handle<EndEngineInfoMsg>(receive);
    app.Handle<EngineMsg>(receive);
    app.Handle<EngineOptionsMsg>(receive);
    app.Handle<RemoveEngineMsg>(receive);
    app.Handle<StartedWorkMsg>(receive);
    app.Handle<FinishedWorkMsg>(receive);
    EngineDefaultChangedEvt::AddHandler(
        this, [this](auto&) { m_Tables.Lock()->Engines().ConformDefaults(); });
    EngineDefaultOptionChangedEvt::AddHandler(this, [this](EngineDefaultOptionChangedEvt& event) {
        m_Tables.Lock()->Engines().ConformOptions(event.product->GetType(), event.options);
    });
    MessengerDisconnectedEvt::AddHandler(this, [this](auto&) { m_Tables.Exchange({}); });

    app.RunUntilStopped();
    LogSystem("Engine Service listening for client requests on named pipe '" + m_Pipe.GetName()
              + "' (" + m_Pipe.GetRealName() + ")");
}

EngineService::~EngineService()
{
    DisconnectAll();
}

void EngineService::OnConnected()
{
    _CallEntry here;

    // Messages of the previous connection may have been handled after it ended.
    m_Tables.Exchange({});

    const auto subscription = NotifyOnEventMsg::Create();
    subscription->m_IDs.assign(std::begin(k_FollowedEvents), std::end(k_FollowedEvents));
    Messenger::Send(subscription);
    RequestAllEngines(/*withWork=*/true);
}

void EngineService::OnPipeClient(NamedPipe& connection)
{
    InStream in(-1, /*binaryString=*/true);
    in.Attach(&connection);
    String line;
    in.Get(line);
    if (!line.Trim().Empty())
        ProcessCommand(line);
}

bool EngineService::WaitForEngines()
{
    constexpr std::chrono::seconds k_Limit(10);

    if (!Messenger::IsConnected())
        return false;
    auto tables = m_Tables.Lock();
    return tables.WaitFor(m_TablesChanged, k_Limit, [&] { return tables->IsComplete(); });
}

void EngineService::ProcessCommand(const String& line)
{
    _CallEntry here;

    LogInfo("Client requested: " + PrintableServiceLine(line));
    if (!WaitForEngines())
        return LogWarning(
            "Ignoring request because the Engine Service is not connected to a Master");

    EngineRequest request;
    if (!ReadServiceRequest(line, request))
        return;
    const SelectedEngines engines = m_Tables.Lock()->Engines().Select(request.targets);
    if (engines.empty())
        return;

    Effects effects = CarryOut(request, engines);
    if (const auto question = m_Tables.Lock()->ApplyOwnChanges(effects.messages))
        effects.messages.push_back(question);
    for (const auto& message : effects.messages)
        Messenger::Send(message);
    Print(effects.output);
}

}
