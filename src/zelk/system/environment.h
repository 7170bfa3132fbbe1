#pragma once

#include <mutex>
#include <optional>

#include <zelk/platform.h>

namespace zelk {

/// The environment variables of one thread.
///
/// The main thread's begin as the process got them, any other thread's as the main thread has them
/// at that moment. Only the lookup folds case: "http_proxy" may stand beside "HTTP_PROXY".
class Platform::Environment {
public:
    /// A name and its value.
    using Variable = std::pair<String, String>;

    /// The calling thread's. Others may keep it longer than the thread lives.
    static const std::shared_ptr<Environment>& Current();

    explicit Environment(EnvVariables variables) : m_Variables(std::move(variables)) {}
    explicit Environment(const std::shared_ptr<const Environment>& parent)
        : m_Parent(parent),
          m_Variables(parent->All())
    {
    }

    EnvVariables All() const;
    /// Of exactly this spelling where there is one, else in any case.
    std::optional<Variable> Find(const String& name) const;
    String Get(const String& name) const;
    void Set(const String& name, const String& value);
    /// Sets the variable of exactly this spelling. An empty value removes it.
    void Put(const Variable& variable);
    /// Removes a variable, or gives it back the value that it has above this environment. False
    /// when there was none.
    bool Unset(const String& name);

private:
    const std::shared_ptr<const Environment> m_Parent;
    mutable std::mutex m_Lock; // a TempEnvMap may end on another thread
    EnvVariables m_Variables;
};

}
