#include "net/namecache.h"

#include <algorithm>

#include <zelk/ipaddress.h>
#include <zelk/libstatic.h>
#include <zelk/lock.h>
#include <zelk/log.h>

#include "net/hostlookup.h"

namespace zelk {
namespace {

/// Peers can add names, so the size of the cache must be bounded.
constexpr size_t k_MaxNames = 10'000;

struct NameTables final : LibStatic {
    NameTables() : LibStatic("NameCache") {}
    void OnLibCleanup() override { _RFlushNameCache(); }

    void Clear()
    {
        names.clear();
        addresses.clear();
        guesses.clear();
    }

    RWLock lock; // guards the other members
    map<unsigned int, String> names;
    map<String, unsigned int> addresses;
    set<String> guesses; // the names in `addresses` that the resolver did not know
};

NameTables& Tables()
{
    static NameTables& tables = *new NameTables;
    return tables;
}

template <class Map, class Key>
std::optional<typename Map::mapped_type> FindIn(const Map& map, const Key& key)
{
    RWLock::ReadHold hold(Tables().lock);
    const auto found = map.find(key);
    if (found == map.end())
        return {};
    return found->second;
}

bool IsCacheable(unsigned int address)
{
    return address != 0 && address != IPAddress::k_None && !IsLoopback(address);
}

}

std::optional<String> NameCache::FindName(unsigned int address)
{
    return FindIn(Tables().names, address);
}

std::optional<unsigned int> NameCache::FindAddress(const String& name)
{
    return FindIn(Tables().addresses, name);
}

bool NameCache::IsGuess(const String& name)
{
    RWLock::ReadHold hold(Tables().lock);
    return Tables().guesses.contains(name);
}

void NameCache::Save(unsigned int address, const String& name, bool isGuess)
{
    if (!LibStatic::IsLibStarted() || !IsCacheable(address))
        return;

    const String text = DottedAddress(address);
    if (name.Empty()) {
        LogDebug("Not saving empty name for address " + text);
        return;
    }
    LogDebug("Saving host " + name + " = " + text);

    NameTables& tables = Tables();
    RWLock::WriteHold hold(tables.lock);
    if (std::max(tables.addresses.size(), tables.names.size()) >= k_MaxNames)
        tables.Clear();
    tables.addresses[name] = address;
    tables.names[address] = name;
    if (isGuess)
        tables.guesses.insert(name);
    else
        tables.guesses.erase(name);
}

void _RFlushNameCache()
{
    NameTables& tables = Tables();
    RWLock::WriteHold hold(tables.lock);
    tables.Clear();
}

}
