#include "system/environment.h"

#include <unistd.h>

#include <cstring>

#include <zelk/log.h>
#include <zelk/thread.h>

#include "threads/atthreadend.h"

namespace zelk {
namespace {

using EnvVariables = Platform::EnvVariables;

/// Prefers an exact match; otherwise returns the first case-insensitive match.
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

/// Sets a variable, matching its name case-sensitively.
void PutVariable(EnvVariables& variables, const String& name, const String& value)
{
    const auto found = FindVariable(variables, name);
    if (found != variables.end() && found->first == name)
        found->second = value;
    else
        variables.emplace(name, value);
}

EnvVariables ReadProcessEnvironment()
{
    EnvVariables variables;
    for (char** entry = environ; entry && *entry; ++entry) {
        if (const char* equals = **entry ? std::strchr(*entry + 1, '=') : nullptr)
            PutVariable(variables, String(*entry, equals - *entry), equals + 1);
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

/// Captured when the library is loaded, before the program can modify `environ`.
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

void RequireVariableName(const String& name, const char* method, const char* purpose)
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

Platform::EnvVariables Platform::Environment::All() const
{
    std::lock_guard hold(m_Lock);
    return m_Variables;
}

std::optional<Platform::Environment::Variable> Platform::Environment::Find(const String& name) const
{
    std::lock_guard hold(m_Lock);
    const auto found = FindVariable(m_Variables, name);
    if (found == m_Variables.end())
        return std::nullopt;
    return *found;
}

String Platform::Environment::Get(const String& name) const
{
    const std::optional<Variable> found = Find(name);
    return found ? found->second : String();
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

void Platform::Environment::Put(const Variable& variable)
{
    const auto& [name, value] = variable;
    std::lock_guard hold(m_Lock);
    const auto found = FindVariable(m_Variables, name);
    if (!value.Empty())
        PutVariable(m_Variables, name, value);
    else if (found != m_Variables.end() && found->first == name)
        m_Variables.erase(found);
}

bool Platform::Environment::Unset(const String& name)
{
    const EnvVariables inherited = m_Parent ? m_Parent->All() : EnvVariables();
    std::lock_guard hold(m_Lock);
    const auto found = FindVariable(m_Variables, name);
    const bool existed = found != m_Variables.end();
    const String spelling = existed ? found->first : name;
    if (existed)
        m_Variables.erase(found);
    if (const auto old = FindVariable(inherited, spelling); old != inherited.end())
        PutVariable(m_Variables, old->first, old->second);
    return existed;
}

String Platform::GetEnv(const String& name)
{
    return Environment::Current()->Get(name);
}

bool Platform::SetEnv(const String& name, const String& value, bool replace)
{
    RequireVariableName(name, "SetEnv", "set");
    Environment& environment = *Environment::Current();
    if (!replace && !environment.Get(name).Empty())
        return false;
    environment.Set(name, value);
    return true;
}

bool Platform::UnsetEnv(const String& name)
{
    RequireVariableName(name, "UnsetEnv", "remove");
    return Environment::Current()->Unset(name);
}

Platform::EnvVariables Platform::GetLiveEnv()
{
    return Environment::Current()->All();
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
        change->environment->Put(change->before);
}

void Platform::TempEnvMap::Set(const String& name, const String& value)
{
    RequireVariableName(name, "SetEnv", "set");
    const std::shared_ptr<Environment>& environment = Environment::Current();
    const Pair before = environment->Find(name).value_or(Pair(name, String::Null));
    m_Changes.push_back({environment, before});
    environment->Put({before.first, value});
}

vector<Platform::TempEnvMap::Pair> Platform::TempEnvMap::Take()
{
    vector<Pair> pairs;
    for (Change& change : std::exchange(m_Changes, {}))
        pairs.push_back(std::move(change.before));
    return pairs;
}

}
