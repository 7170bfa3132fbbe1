#pragma once

#include <array>
#include <optional>

#include <zelk/commandline.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class Job;

/// The switches "-Creator", "-Name", "-Pool", "-Type", "-Status" and "-ANY", which narrow a listing.
///
/// A job must satisfy every value. With "-ANY" it must satisfy one; with "-ANY Pool", one of those
/// of "-Pool" or of a switch that comes earlier in the list above.
///
/// Not thread-safe.
class JobFilter {
public:
    /// Prints the reason if it returns false.
    [[nodiscard]] bool Parse(const CommandLine& commandLine);

    /// Looks up the values of "-Type" among the installed products. Prints the reason if it returns
    /// false.
    [[nodiscard]] bool ResolveTypes();

    // A value of "-Pool" matches no job until one of these has resolved it.

    bool HasPools() const { return !m_Switches[k_Pool].values.empty(); }
    void ResolvePools(const map<UID, String>& pools);
    /// A job can name a single engine as its pool.
    void ResolveEngines(const UID& engine, const String& name);

    bool IsHidden(const Job& job) const;

private:
    enum Subject { k_Creator, k_Name, k_Pool, k_Type, k_Status, k_SubjectCount };

    struct Value {
        String text;
        bool negated = false;
        std::optional<UID> id = {}; // of the pool or product
    };

    struct Switch {
        vector<Value> values;
        bool namedAfterAny = false;
    };

    static bool ParseValues(const CommandLine& commandLine, const char* name,
                            vector<Value>& values);
    static bool Holds(Subject subject, const Value& value, const Job& job);

    std::array<Switch, k_SubjectCount> m_Switches;
    bool m_Any = false;
};

}
