#include "consolerun.h"

#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/messenger.h>
#include <plonix/poolmessages.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "tools/output.h"

namespace plonix {

ConsoleRun::ConsoleRun(ToolApp& app, const EngineRequest& request) : m_App(app), m_Request(request)
{
    const auto store = [this](const Message& message) { m_Engines.Apply(message); };
    app.Handle<PoolMsg>([this](const PoolMsg& message) { OnPools(message.m_Pools); });
    app.Handle<StartEngineInfoMsg>([this](const auto&) { m_Engines = {}; });
    app.Handle<EngineMsg>(store);
    app.Handle<EngineOptionsMsg>(store);
    app.Handle<StartedWorkMsg>(store);
    app.Handle<EndEngineInfoMsg>([this](const auto&) { OnEndOfEngines(); });
}

void ConsoleRun::OnConnected()
{
    _CallEntry here;

    if (m_FollowUp)
        return m_FollowUp->Ask();
    if (m_Request.command->Has(EngineCommand::k_NeedsPools))
        Messenger::Send(GetPoolsMsg::Create());
    if (m_Request.setsDefaults)
        return;
    if (m_Request.command->Has(EngineCommand::k_NeedsFailures))
        Messenger::Send(GetFailureArchiveMsg::Create());
    RequestAllEngines(m_Request.needsWork);
}

/// The master answers in order, so this precedes the end of the engines.
void ConsoleRun::OnPools(const map<UID, String>& pools)
{
    if (const auto refusal = ResolveLists(m_Request, pools))
        EndWithRefusal(m_App, *refusal);
    else if (m_Request.setsDefaults)
        Act({});
}

void ConsoleRun::OnEndOfEngines()
{
    _CallEntry here;

    if (m_FollowUp)
        return m_FollowUp->OnEngines(m_Engines);
    // The products and the failure table are discarded with the connection.
    if (!m_App.IsConnected())
        return;
    if (const auto refusal = ResolveProduct(m_Request))
        return EndWithRefusal(m_App, *refusal);

    const SelectedEngines engines = m_Engines.Select(m_Request.targets);
    if (engines.empty() && !m_Request.command->Has(EngineCommand::k_AllByDefault)) {
        return EndWithRefusal(m_App,
                              Refuse("No Engines matched the given names or IDs", k_ExitFailure));
    }
    Act(engines);
}

void ConsoleRun::Act(const SelectedEngines& engines)
{
    if (const auto* start = std::get_if<EngineCommand::Starter>(&m_Request.command->handler)) {
        m_FollowUp = (*start)(m_App, m_Request, engines);
        if (m_FollowUp)
            m_FollowUp->Ask();
        return LogProcessed(m_Request, engines);
    }

    const Effects effects = CarryOut(m_Request, engines);
    for (const auto& message : effects.messages)
        m_App.Send(message);
    Print(effects.output);
    m_App.Finish();
}

void ConsoleRun::Poll()
{
    if (m_FollowUp)
        m_FollowUp->Poll();
}

void RequestAllEngines(bool withWork)
{
    Messenger::Send(GetDefaultEngineMsg::Create());

    const auto question = GetEngineInfoMsg::Create();
    question->AddAll();
    question->m_Options = true;
    question->m_Work = withWork;
    LogWarning("Sending " + question->DisplayAsString());
    Messenger::Send(question);
}

void EndWithRefusal(ToolApp& app, const Refusal& refusal)
{
    app.Finish(refusal.exitCode);
    Print(refusal.showsUsage ? refusal.output + EngineUsage() : refusal.output);
}

}
