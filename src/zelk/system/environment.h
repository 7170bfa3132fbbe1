#pragma once

#include <map>
#include <mutex>

#include <zelk/platform.h>

namespace zelk {

/// The environment variables of one thread.
///
/// The main thread's begin as the process got them, any other thread's as the main thread has them
/// at that moment. Only the lookup folds case: "http_proxy" may stand beside "HTTP_PROXY".
class Platform::Environment {
public:
    using Variables = std::multimap<String, String, String::ciless>;

    /// The calling thread's. Others may keep it longer than the thread lives.
    static const std::shared_ptr<Environment>& Current();

    explicit Environment(Variables variables) : m_Variables(std::move(variables)) {}
    explicit Environment(const std::shared_ptr<const Environment>& parent)
        : m_Parent(parent),
          m_Variables(parent->All())
    {
    }

    Variables All() const;
    String Get(const String& name) const;
    void Set(const String& name, const String& value);
    /// False when there was no such variable.
    bool Remove(const String& name);
    void SetOrRemove(const String& name, const String& value);
    /// Removes a variable, or gives it back the value that it has above this environment.
    bool Unset(const String& name);

private:
    const std::shared_ptr<const Environment> m_Parent;
    mutable std::mutex m_Lock; // a TempEnvMap may end on another thread
    Variables m_Variables;
};

}
