#include "store/pools.h"

#include <plonix/poolmessages.h>
#include <plonix/settingevents.h>
#include <plonix/wire.h>
#include <zelk/application.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "base/masters.h"
#include "base/watchers.h"

namespace plonix {
namespace {

std::shared_ptr<PoolMsg> MakePoolMsg(map<UID, String> pools)
{
    const auto message = PoolMsg::Create();
    message->m_Pools = std::move(pools);
    return message;
}

}

Pools::Pools(const Database& database, Masters& masters, Watchers& watchers)
    : m_Database(database),
      m_Masters(masters),
      m_Watchers(watchers),
      m_Saver("PoolSaver", [this](const UID&) { WriteFile(); })
{
}

void Pools::Insert(const UID& id, const String& name)
{
    LogInfo("Updated Pool name {" + id.ToString() + "}: " + name);

    const CommonMutex<>::Hold lock(m_ObjectLock);
    m_Names.Lock()->insert_or_assign(id, name);
    m_Masters.Update([&] { return MasterInsertPoolMsg::Create(id, name); });
    MarkDirty();
    m_Watchers.Notify({ChangePoolEvt::TYPE()}, MakePoolMsg({{id, name}}));
}

void Pools::Erase(const UID& id)
{
    const CommonMutex<>::Hold lock(m_ObjectLock);
    const bool erased = m_Names.Lock()->erase(id) > 0;
    m_Masters.Update([&] { return MasterErasePoolMsg::Create(id); });
    if (!erased)
        return;

    MarkDirty();
    m_Watchers.Notify({DeletePoolEvt::TYPE()}, DeletePoolMsg::Create(id));
}

bool Pools::Has(const UID& id) const
{
    return m_Names.Lock()->contains(id);
}

UID Pools::Find(const String& name) const
{
    const auto names = m_Names.Lock();
    const auto found = std::ranges::find(*names, name, &Names::value_type::second);
    return found == names->end() ? UID::Null : found->first;
}

String Pools::Get(const UID& id) const
{
    const auto names = m_Names.Lock();
    const auto found = names->find(id);
    return found == names->end() ? id.ToString() : found->second;
}

map<UID, String> Pools::GetAll() const
{
    return m_Names.Copy();
}

void Pools::SendAll(Host& host, const Client& client) const
{
    const CommonMutex<>::Hold lock(m_ObjectLock);
    host.SendTo(client, MakePoolMsg(GetAll()));
}

// The file

Path Pools::FilePath() const
{
    return m_Database.Directory() / "pools.db";
}

/// Of a damaged file, keeps a copy and returns the pools before the damage.
Pools::Names Pools::ReadFile() const
{
    Names names;
    if (!File::Exists(FilePath())) {
        LogInfo("Did not load Pool Database: No such file or directory");
        return names;
    }

    try {
        InFile in(FilePath(), /*useAltFolders=*/false, /*bufferSize=*/-1, /*binaryString=*/true);
        unsigned int version = 0;
        unsigned int count = 0;
        in.Get(version);
        in.Get(count);
        while (count-- > 0) {
            UID id;
            String name;
            Wire(in, version)(id, name);
            names[id] = name;
        }
    } catch (const Exception& e) {
        LogInfo("Did not load Pool Database: " + e.DebugMessage());
        LogWarning("The Pool Database is damaged: " + FilePath());
        m_Database.CopyAside(FilePath());
    }
    return names;
}

void Pools::WriteFile() const
{
    Names names = GetAll();
    const auto write = [&](OutFile& out) {
        out.Put(k_PlonixVersion);
        Wire(out, k_PlonixVersion)(names);
    };
    ReplaceFile(FilePath(), write, /*binaryString=*/true);
    LogDebug("Saved Pools to: " + FilePath());
}

void Pools::MarkDirty()
{
    if (m_Database.IsUsed() && !m_InFullUpdate)
        m_Saver.MarkDirty(UID::Full);
}

void Pools::Load()
{
    _CallEntry here;

    if (!m_Database.IsUsed())
        return LogStatus("Not loading pools in multiple mode");

    LogStatus("Loading Pools from: " + FilePath());
    m_Names.Exchange(ReadFile());
}

bool Pools::Flush()
{
    return m_Saver.Flush();
}

void Pools::Clear()
{
    // The retry of a failed save would write the empty list.
    m_Saver.Discard();
    m_Names.Exchange({});
}

void Pools::BeginFullUpdate()
{
    LogStatus("Erasing all Pool data from the database disk cache");
    Clear();
    m_InFullUpdate = true;
    if (File::Exists(FilePath()))
        m_Database.CopyAside(FilePath());
}

void Pools::EndFullUpdate()
{
    m_InFullUpdate = false;
    MarkDirty();
    Flush();
}

void Pools::AbandonFullUpdate()
{
    if (m_Database.IsUsed()) {
        Names older = ReadFile();
        m_Names.Lock()->merge(older);
    }
    EndFullUpdate();
}

}
