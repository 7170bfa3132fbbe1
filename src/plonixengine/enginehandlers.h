#pragma once

#include <plonix/engine.h>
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

    /// Forgets the master's options for products that its list no longer contains.
    void OnEndOfOptions();
    /// Puts a product's options where jobs find them.
    void StoreOptions(const UID& product);

    EngineRecord& m_Engine;
    CleanupThread* const m_Cleanup;
    ProductOptions m_FileOptions; // from this worker's own options file, for each product below
    ProductOptions m_MasterOptions; // override those of the file
    /// Received since the last EngineMsg, which precedes the master's list.
    set<UID> m_ListedProducts;
};

}
