#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <zelk/libstatic.h>
#include <zelk/log.h>

namespace plonix {

namespace {

/// Keeps this program's default engine in step with the master's.
class DefaultEngine final : public LibStatic, public Receiver {
public:
    DefaultEngine() : LibStatic("DefaultEngine") {}

private:
    void OnLibStartup(CommandLine&) override
    {
        DefaultEngineMsg::s_Signal.Connect(this, &DefaultEngine::Update);
    }

    void Update(const std::shared_ptr<DefaultEngineMsg>& message)
    {
        _CallEntry here;

        EngineDefaultChangedEvt event;
        event.previous = CommonEngine::GetDefault();
        event.current = *message;
        CommonEngine::ApplyDefault(event.current);
        event.Trigger();
        LogInfo("Updated default Engine settings");
    }
};

[[maybe_unused]] const DefaultEngine& s_DefaultEngine = *new DefaultEngine;

}

}
