#include "system/environment.h"

#include <unistd.h>

#include <cstring>

#include <zelk/calltrace.h>
#include <zelk/log.h>
#include <zelk/thread.h>

#include "threads/atthreadend.h"

namespace zelk {
namespace {

using EnvVariables = Platform::Environment::Variables;

/// The exact spelling where there is one, else the first that differs only in case.
template <class Map>
auto FindVariable(Map& variables, const String& name)
{
    const auto [first, last] = variables.equal_range(name);
    for (auto i = first; i != last; ++i) {
        if (i->first == name)
            return i;
    }
    return first == last ? variables.end() : first;
}

EnvVariables ReadProcessEnvironment()
{
    EnvVariables variables;
    for (char** entry = environ; entry && *entry; ++entry) {
        const char* equals = **entry ? std::strchr(*entry + 1, '=') : nullptr;
        if (!equals)
            continue;
        const String name(*entry, equals - *entry);
        const auto found = FindVariable(variables, name);
        if (found != variables.end() && found->first == name)
            found->second = equals + 1;
        else
            variables.emplace(name, equals + 1);
    }
    return variables;
}

const std::shared_ptr<Platform::Environment>& MainEnvironment()
{
    using Environment = Platform::Environment;
    static const auto& environment = *new std::shared_ptr<Environment>(
        std::make_shared<Environment>(std::make_shared<Environment>(ReadProcessEnvironment())));
    return environment;
}

/// Read while the library loads: later the program may change its `environ`.
[[maybe_unused]] const auto& s_EnvironmentAtLoad = MainEnvironment();

constinit thread_local const std::shared_ptr<Platform::Environment>* t_Environment = nullptr;

void DropThreadEnvironment(void*)
{
    delete std::exchange(t_Environment, nullptr);
}

void MakeThreadEnvironment()
{
    using Environment = Platform::Environment;
    const std::shared_ptr<const Environment> parent = MainEnvironment();
    t_Environment = new std::shared_ptr<Environment>(std::make_shared<Environment>(parent));
    AtThreadEnd(DropThreadEnvironment, nullptr);
    LogDebug("Established environment overrides for thread " + Thread::CurrentThreadName());
}

void FailWithoutEnvName(const String& name, const char* method, const char* purpose)
{
    if (name.Empty())
        Exception::Throw("Platform", method, Err::BadArgument,
                         String("You must supply a name for the environment variable you want to ")
                             + purpose);
}

}

const std::shared_ptr<Platform::Environment>& Platform::Environment::Current()
{
    if (!t_Environment && gettid() == getpid())
        t_Environment = &MainEnvironment();
    if (!t_Environment)
        MakeThreadEnvironment();
    return *t_Environment;
}

Platform::Environment::Variables Platform::Environment::All() const
{
    std::lock_guard hold(m_Lock);
    return m_Variables;
}

String Platform::Environment::Get(const String& name) const
{
    std::lock_guard hold(m_Lock);
    const auto found = FindVariable(m_Variables, name);
    return found == m_Variables.end() ? String() : found->second;
}

void Platform::Environment::Set(const String& name, const String& value)
{
    std::lock_guard hold(m_Lock);
    const auto found = FindVariable(m_Variables, name);
    if (found == m_Variables.end())
        m_Variables.emplace(name, value);
    else
        found->second = value;
}

bool Platform::Environment::Remove(const String& name)
{
    std::lock_guard hold(m_Lock);
    const auto found = FindVariable(m_Variables, name);
    if (found == m_Variables.end())
        return false;
    m_Variables.erase(found);
    return true;
}

void Platform::Environment::SetOrRemove(const String& name, const String& value)
{
    if (value.Empty())
        Remove(name);
    else
        Set(name, value);
}

bool Platform::Environment::Unset(const String& name)
{
    const bool removed = Remove(name);
    if (m_Parent) {
        const Variables above = m_Parent->All();
        if (const auto found = FindVariable(above, name); found != above.end())
            Set(found->first, found->second);
    }
    return removed;
}

String Platform::GetEnv(const String& name)
{
    return Environment::Current()->Get(name);
}

bool Platform::SetEnv(const String& name, const String& value, bool replace)
{
    FailWithoutEnvName(name, "SetEnv", "set");
    Environment& environment = *Environment::Current();
    if (!replace && !environment.Get(name).Empty())
        return false;
    environment.Set(name, value);
    return true;
}

bool Platform::UnsetEnv(const String& name)
{
    FailWithoutEnvName(name, "UnsetEnv", "remove");
    return Environment::Current()->Unset(name);
}

Platform::ProcessEnvBlock::ProcessEnvBlock() : ProcessEnvBlock(*Environment::Current()) {}

Platform::ProcessEnvBlock::ProcessEnvBlock(const Environment& environment)
{
    for (const auto& [name, value] : environment.All())
        m_Texts.push_back(name + '=' + value);
    for (String& text : m_Texts)
        m_Pointers.push_back(text.GetBuffer(text.Length()));
    m_Pointers.push_back(nullptr);
}

Platform::TempEnvMap::~TempEnvMap()
{
    for (auto change = m_Changes.rbegin(); change != m_Changes.rend(); ++change)
        change->environment->SetOrRemove(change->before.first, change->before.second);
}

void Platform::TempEnvMap::Set(const String& name, const String& value)
{
    FailWithoutEnvName(name, "SetEnv", "set");
    const std::shared_ptr<Environment>& environment = Environment::Current();
    m_Changes.push_back({environment, {name, environment->Get(name)}});
    environment->SetOrRemove(name, value);
}

vector<Platform::TempEnvMap::Pair> Platform::TempEnvMap::Take()
{
    vector<Pair> pairs;
    for (Change& change : std::exchange(m_Changes, {}))
        pairs.push_back(std::move(change.before));
    return pairs;
}

}
