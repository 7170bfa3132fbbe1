#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <zelk/log.h>

#include "base/startup.h"

namespace plonix {
namespace {

void UpdateDefaultEngine(const std::shared_ptr<DefaultEngineMsg>& message)
{
    _CallEntry here;

    EngineDefaultChangedEvt event;
    event.previous = CommonEngine::GetDefault();
    event.current = *message;
    CommonEngine::ApplyDefault(event.current);
    event.Trigger();
    LogInfo("Updated default Engine settings");
}

}

/// Keeps this program's default engine in step with the master's.
void ConnectDefaultEngine(Receiver& library)
{
    DefaultEngineMsg::s_Signal.Connect(&library, UpdateDefaultEngine);
}

}
