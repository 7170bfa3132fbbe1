#pragma once

#include "dispatch/stagger.h"

namespace plonix {

class UserLimits;

/// The dispatch settings of products, pools and users, each read once for one pass.
///
/// A positive limit counts units, a negative one engines; 0 means no limit. Not thread-safe.
class PassLimits {
public:
    explicit PassLimits(const UserLimits& users) : m_Users(users) {}

    int TypeLimit(const UID& type) { return OfType(type).limit; }
    int PoolLimit(const UID& pool) { return OfPool(pool).limit; }
    /// The product's option, unexpanded.
    const String& PriorityBoost(const UID& type) { return OfType(type).priorityBoost; }
    const vector<int>& CreatorLimits(const String& creator);

    /// Returns the job's own rule if that is on, or else its pool's, or else its product's.
    const StaggerSettings& Stagger(const StaggerSettings& own, const UID& pool, const UID& type);

private:
    struct Rules {
        int limit = 0;
        StaggerSettings stagger;
        String priorityBoost = {}; // only for products
    };

    const Rules& OfType(const UID& type);
    const Rules& OfPool(const UID& pool);

    const UserLimits& m_Users;
    map<UID, Rules> m_Types;
    map<UID, Rules> m_Pools;
    map<String, vector<int>> m_Creators;
};

}
