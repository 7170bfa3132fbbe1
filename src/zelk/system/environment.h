#pragma once

#include <mutex>
#include <optional>

#include <zelk/platform.h>

namespace zelk {

/// The environment variables of one thread.
///
/// The main thread starts with the process's environment, and other threads with a copy of the main
/// thread's. Only lookup ignores case, so "http_proxy" and "HTTP_PROXY" can both exist.
///
/// Thread-safe.
class Platform::Environment {
public:
    /// A name and its value.
    using Variable = std::pair<String, String>;

    /// Returns the calling thread's environment. A copy of the pointer may outlive the thread.
    static const std::shared_ptr<Environment>& Current();

    explicit Environment(EnvVariables variables) : m_Variables(std::move(variables)) {}
    explicit Environment(const std::shared_ptr<const Environment>& parent)
        : m_Parent(parent),
          m_Variables(parent->All())
    {
    }

    EnvVariables All() const;
    /// Prefers an exact match to a case-insensitive one.
    std::optional<Variable> Find(const String& name) const;
    String Get(const String& name) const;
    void Set(const String& name, const String& value);
    /// Like Set, but matches the name case-sensitively. An empty value removes the variable.
    void Put(const Variable& variable);
    /// Restores the parent's value of a variable, or removes it if the parent has none. Returns
    /// false if the variable was not set.
    bool Unset(const String& name);

private:
    const std::shared_ptr<const Environment> m_Parent;
    mutable std::mutex m_Lock; // a TempEnvMap may be destroyed on another thread
    EnvVariables m_Variables;
};

}
