#include "queries.h"

#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/messenger.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "tools/output.h"

namespace plonix {
namespace {

/// Prints one answer for each engine, even if a reconnection repeats it, and then ends the run.
class EngineQuery : public FollowUp {
protected:
    EngineQuery(ToolApp& app, const SelectedEngines& engines) : m_App(app)
    {
        for (const KnownEngine& engine : engines) {
            m_Names[engine.record.ID()] = engine.record.Name();
            m_Awaited.insert(engine.record.ID());
        }
    }

    void PrintAnswer(const UID& engine, const String& text)
    {
        if (m_Awaited.erase(engine))
            PrintLine(text);
        FinishIfAnswered();
    }

    void FinishIfAnswered()
    {
        if (m_Awaited.empty())
            m_App.Finish();
    }

    ToolApp& m_App;
    map<UID, String> m_Names;
    set<UID> m_Awaited;
};

class HistoryQuery final : public EngineQuery {
public:
    HistoryQuery(ToolApp& app, const SelectedEngines& engines) : EngineQuery(app, engines)
    {
        for (const auto& [id, name] : m_Names)
            LogInfo("Will get history for: " + name + " { " + id.ToString() + "}");
        app.Handle<EngineHistoryMsg>([this](const auto& message) { OnHistory(message); });
    }

    void Ask() override
    {
        LogDebug(SFormat("Getting history for %zu matching engines now", m_Awaited.size()));
        const auto question = GetEngineInfoMsg::Create();
        question->m_IDs.assign(m_Awaited.begin(), m_Awaited.end());
        question->m_History = true;
        Messenger::Send(question);
    }

    void OnEngines(const EngineTable& engines) override
    {
        // The master says nothing about an engine that has been removed meanwhile.
        std::erase_if(m_Awaited, [&](const UID& id) { return !engines.Contains(id); });
        FinishIfAnswered();
    }

private:
    void OnHistory(const EngineHistoryMsg& message)
    {
        const UID& engine = message.m_EngineID;
        String text = "History for Engine: " + m_Names[engine] + "\ntime\tjob\tmessage\n";
        for (const EngineHistoryElement& element : message.m_History)
            text +=
                element.time.Format() + "\t" + element.id.ToString() + "\t" + element.text + "\n";
        PrintAnswer(engine, text);
    }
};

class DispatchLogQuery final : public EngineQuery {
public:
    DispatchLogQuery(ToolApp& app, const SelectedEngines& engines) : EngineQuery(app, engines)
    {
        app.Handle<DispatchResultMsg>([this](const auto& message) { OnResult(message); });
    }

    void Ask() override
    {
        for (const UID& engine : m_Awaited)
            Messenger::Send(WatchEngineDispatchMsg::Create(engine));
    }

private:
    void OnResult(const DispatchResultMsg& result)
    {
        const String id = result.m_ID.ToString();
        if (m_Names.contains(result.m_ID))
            return PrintAnswer(result.m_ID, "Report for: " + id + "\n" + result.m_Text);

        LogWarning("Cannot request dispatch log for missing engine: " + id);
        m_App.Finish(k_ExitFailure);
    }
};

}

std::unique_ptr<FollowUp> StartHistory(ToolApp& app, const EngineRequest&,
                                       const SelectedEngines& engines)
{
    return std::make_unique<HistoryQuery>(app, engines);
}

std::unique_ptr<FollowUp> StartDispatchLog(ToolApp& app, const EngineRequest&,
                                           const SelectedEngines& engines)
{
    return std::make_unique<DispatchLogQuery>(app, engines);
}

}
