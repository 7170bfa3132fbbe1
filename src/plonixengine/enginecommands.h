#pragma once

#include <plonix/eventprocess.h>
#include <plonix/handlerlist.h>

namespace plonix {

class EngineRecord;
struct WorkParameterChangedEvt;

/// Runs the commands that the engine's settings name for the events of its work, on the thread that
/// triggers the event. Thread-safe.
class EngineCommands : public Receiver {
public:
    explicit EngineCommands(const EngineRecord& engine);
    ~EngineCommands() override { DisconnectAll(); }

private:
    template <class... WorkEventType>
    void RunFor(CommandWait wait);
    void OnWorkParameterChanged(WorkParameterChangedEvt& event);
    void RunEventCommand(const char* event, Job& job, CommandWait wait) const;

    const EngineRecord& m_Engine;
};

}
