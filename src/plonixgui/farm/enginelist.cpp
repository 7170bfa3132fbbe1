#include "farm/enginelist.h"

#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/engineoptions.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/setupoptions.h>
#include <zelk/guarded.h>
#include <zelk/log.h>

#include "farm/changefeed.h"
#include "farm/engineinfo.h"
#include "farm/farmstatus.h"
#include "farm/refresh.h"
#include "farm/watcher.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

struct EngineState {
    EngineList::Engines engines;
    uint64 report = 0;
    ChangeFeed changes;

    /// The same engines, for other threads.
    SharedGuarded<map<UID, std::shared_ptr<const Engine>>> shared;
};

EngineState& GetEngineState()
{
    static auto& state = *new EngineState;
    return state;
}

template <class Evt>
void TriggerEngineEvent(const Engine& engine)
{
    Evt event;
    event.Clone(engine);
    event.Trigger();
}

}

std::shared_ptr<EngineInfo> EngineList::FindEngine(const UID& id)
{
    const Engines& engines = GetEngineState().engines;
    const auto found = engines.find(id);
    return found == engines.end() ? nullptr : found->second;
}

const EngineList::Engines& EngineList::GetAllEngines()
{
    return GetEngineState().engines;
}

EngineList::Counts EngineList::GetCounts()
{
    Counts counts{.total = GetEngineState().engines.size()};
    for (const auto& [id, engine] : GetEngineState().engines) {
        counts.online += engine->Online();
        counts.active += WorkList::GetEngineCurrentCount(id) > 0;
    }
    return counts;
}

std::shared_ptr<const Engine> EngineList::GetSharedEngine(const UID& id)
{
    const auto engines = GetEngineState().shared.Read();
    const auto found = engines->find(id);
    return found == engines->end() ? nullptr : found->second;
}

vector<std::shared_ptr<const Engine>> EngineList::GetSharedEngines()
{
    const auto engines = GetEngineState().shared.Read();
    vector<std::shared_ptr<const Engine>> all;
    all.reserve(engines->size());
    for (const auto& [id, engine] : *engines)
        all.push_back(engine);
    return all;
}

ChangeFeed& EngineList::Changes()
{
    return GetEngineState().changes;
}

void EngineList::SendEngine(const Engine& engine)
{
    const auto message = EngineMsg::Create(engine);
    Messenger::Send(message);
    if (const std::shared_ptr<EngineInfo> info = FindEngine(engine.ID()))
        info->OnSent(engine);
}

void EngineList::SendOptions(const set<UID>& engines, const UID& product, const OptionMap& options)
{
    const auto message = EngineOptionsMsg::Create();
    message->m_Engines = engines;
    message->AddOptions(product, options);
    Messenger::Send(message);
    for (const UID& engine : engines) {
        if (const std::shared_ptr<EngineInfo> info = FindEngine(engine))
            info->OnSent(product, message->m_Options);
    }
}

void EngineList::ForgetSent()
{
    for (const auto& [id, info] : GetEngineState().engines) {
        info->m_SentSettings = {};
        info->m_SentOptions.clear();
    }
}

void EngineList::InsertEngine(const Engine& engine)
{
    EngineState& state = GetEngineState();
    const UID id = engine.ID();
    std::shared_ptr<EngineInfo>& info = state.engines[id];
    const bool isNew = !info;
    if (isNew) {
        info = std::make_shared<EngineInfo>(engine);
        state.shared.Lock()->emplace(id, info);
    } else {
        info->Clone(engine);
        info->OnReported();
    }
    // A report contains no options that have been reset.
    if (std::exchange(info->m_Report, state.report) != state.report)
        info->m_Options.clear();
    RefreshEngine(id);

    const String address = engine.InfoPeer().PeerAsString();
    if (isNew) {
        LogInfo("Notified of new Engine " + engine.Name() + "  {" + id.ToString()
                + "}  InfoPeer: " + address);
        TriggerEngineEvent<EngineConnectedEvt>(engine);
    } else {
        LogInfo("Notified of change to existing Engine " + engine.Name() + " InfoPeer: " + address);
        TriggerEngineEvent<EngineUpdatedEvt>(engine);
    }
}

void EngineList::RemoveEngine(const UID& id)
{
    EngineState& state = GetEngineState();
    const std::shared_ptr<EngineInfo> info = FindEngine(id);
    if (!info)
        return;

    state.engines.erase(id);
    state.shared.Lock()->erase(id);
    LogInfo("Removing Engine: " + info->Name());
    RefreshEngine(id);

    EngineRemovedEvt event;
    event.engineID = id;
    event.Trigger();
}

void EngineList::RefreshEngine(const UID& id)
{
    FarmStatus::MarkChanged(FarmStatus::Engines);
    GetEngineState().changes.Mark(id);
    WorkList::Changes().Mark(id);
    EngineWatcher::MarkChanged(id);
}

bool EngineList::SetOptions(const UID& id, const UID& product, const OptionMap& options)
{
    const std::shared_ptr<EngineInfo> info = FindEngine(id);
    if (!info)
        return false;
    info->m_Options[product] = options;
    info->OnReported(product);
    EngineWatcher::MarkChanged(id);
    return true;
}

void EngineList::ConformDefaults()
{
    for (const auto& [id, info] : GetEngineState().engines)
        info->ConformDefaults();
}

void EngineList::ConformOptions(const UID& product, const OptionMap& defaults)
{
    for (const auto& [id, info] : GetEngineState().engines)
        plonix::ConformOptions(info->m_Options, product, defaults);
}

void EngineList::SetHistory(const UID& id, const deque<EngineHistoryElement>& history)
{
    const std::shared_ptr<EngineInfo> info = FindEngine(id);
    if (!info || !info->m_KeepsHistory)
        return;
    static_cast<deque<EngineHistoryElement>&>(info->m_History) = history;
    EngineWatcher::MarkChanged(id);
}

void EngineList::AppendHistory(const UID& id, const EngineHistoryElement& element)
{
    const std::shared_ptr<EngineInfo> info = FindEngine(id);
    if (!info || !info->m_KeepsHistory)
        return;
    info->m_History.Push(element,
                         PlonixApp::GetOptions().GetValue(o_Setup, o_MaxEngineHistoryItems,
                                                          o_MaxEngineHistoryItemsDefault));
    EngineWatcher::MarkChanged(id);
}

void EngineList::RenewHistories()
{
    for (const auto& [id, info] : GetEngineState().engines) {
        if (info->m_KeepsHistory)
            RequestEngineHistory(id);
    }
}

void EngineList::Clear()
{
    EngineState& state = GetEngineState();
    state.engines.clear();
    state.shared.Exchange({});
    state.changes.MarkAll();
    FarmStatus::MarkChanged(FarmStatus::Engines);
}

void EngineList::BeginReport()
{
    ++GetEngineState().report;
}

void EngineList::EndReport()
{
    const EngineState& state = GetEngineState();
    vector<UID> gone;
    for (const auto& [id, info] : state.engines) {
        if (info->m_Report != state.report)
            gone.push_back(id);
    }
    for (const UID& id : gone)
        RemoveEngine(id);
}

String GetEngineName(const UID& engine)
{
    const std::shared_ptr<const Engine> found = EngineList::GetSharedEngine(engine);
    return found ? found->Name() : engine.ToString();
}

}
