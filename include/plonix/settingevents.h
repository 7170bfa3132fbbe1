#pragma once

#include <plonix/event.h>

/// Events about the master's settings and pools. The master triggers each before it stores the
/// change, and drops the change if a handler clears `allow`.
namespace plonix {

struct OptionChangedEvt : EventType<OptionChangedEvt, "dba42b8a-446a-48d3-a4f9-df5de2af9ebf"> {
    String section;
    String name;
    String value;
    bool allow = true;
};

struct RestrictionChangedEvt
    : EventType<RestrictionChangedEvt, "d49b524f-5ffc-483f-8862-87c381042667"> {
    String name;
    bool restricted = false;
    bool allow = true;
};

struct TypeLimitChangedEvt
    : EventType<TypeLimitChangedEvt, "9366475e-1438-4272-bac4-e189cf5ba143"> {
    UID typeID;
    int limit = -1;
    bool allow = true;
};

/// A pool is created or renamed.
struct ChangePoolEvt : EventType<ChangePoolEvt, "84cf2dbc-fc33-4fff-95c8-679be47d47da"> {
    UID poolID;
    String name;
    bool allow = true;
};

struct DeletePoolEvt : EventType<DeletePoolEvt, "fc80da7f-2a72-490f-9c72-b48428ffeab9"> {
    UID poolID;
    String name; ///< Empty for an unknown pool.
    bool allow = true;
};

}
