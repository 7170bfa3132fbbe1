#pragma once

#include <plonix/engine.h>
#include <plonix/event.h>

/// Events about engines. Those that derive from Engine are a copy of the engine's record.
namespace plonix {

struct EngineConnectedEvt : EventType<EngineConnectedEvt, "a2662962-2ba3-4aab-9bab-2793543c411c">,
                            Engine {};

struct EngineDisconnectedEvt
    : EventType<EngineDisconnectedEvt, "f37279fa-58a1-4a51-a6a3-f12b1b1cccf8">,
      Engine {};

struct EngineUpdatedEvt : EventType<EngineUpdatedEvt, "6e7ab5dc-81eb-4d60-a198-6c6bb9ce09b3">,
                          Engine {};

struct EngineRemovedEvt : EventType<EngineRemovedEvt, "4983554f-69fc-4e6b-95bb-35714bea9b4e"> {
    UID engineID;
};

/// Clients subscribe to its type ID to follow the per-product options of engines.
struct EngineOptionUpdatedEvt
    : EventType<EngineOptionUpdatedEvt, "7876f602-cb0a-4fa8-a4bb-38c0ce85467d">,
      Engine {
    /// Triggers EngineUpdatedEvt if `engineModified` is set.
    ~EngineOptionUpdatedEvt() override;

    bool engineModified = false;
};

/// Triggered after `current` has become the default engine.
struct EngineDefaultChangedEvt
    : EventType<EngineDefaultChangedEvt, "8c49b214-23df-4a73-b6be-cece271676ad"> {
    CommonEngine previous;
    CommonEngine current;
};

}
