#pragma once

#include <plonix/handlerlist.h>

namespace plonix {

class CleanupThread;
class EngineMsg;
class EngineOptionsMsg;
class EngineRecord;
class ExecuteCommandMsg;
class SetMasterOptionsMsg;

/// Handles the master's messages about this engine and its settings, on the main thread.
class EngineHandlers : public Receiver {
public:
    /// `cleanup` may be null.
    EngineHandlers(EngineRecord& engine, CleanupThread* cleanup);

private:
    void OnEngineMessage(const std::shared_ptr<EngineMsg>& message);
    void OnEngineOptionsMsg(const std::shared_ptr<EngineOptionsMsg>& message);
    void OnSetMasterOptionsMsg(const std::shared_ptr<SetMasterOptionsMsg>& message);
    void OnExecuteCommandMsg(const std::shared_ptr<ExecuteCommandMsg>& message);

    EngineRecord& m_Engine;
    CleanupThread* const m_Cleanup;
};

}
