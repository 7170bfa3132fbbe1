#include "store/engines.h"

#include <plonix/enginemessages.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "base/masters.h"
#include "base/secretfiles.h"

namespace plonix {
namespace {

constexpr const char* k_EngineExtension = ".engine";
constexpr const char* k_EnginePattern = "*.engine";
constexpr std::chrono::seconds k_EngineHistoryDelay(10);

signed char PriorityOf(const Engine& engine)
{
    return static_cast<signed char>(engine.Priority());
}

/// Not done to a record from the primary, whose defaults a mirror may not have applied yet.
void RemoveDefaults(ClientEngine& engine)
{
    engine.ConformDefaults();
    for (auto [type, options] : engine.TypeOptions()) {
        if (const auto product = JobFactory::GetProduct(type))
            product->FilterOutDefaults(options);
        engine.SetTypeOptions(type, options);
    }
}

/// Returns null on failure. A file that merely could not be opened stays where it is.
std::shared_ptr<ClientEngine> ReadEngineFile(const Database& database, const Path& file)
{
    std::optional<InFile> in;
    try {
        in.emplace(file, /*useAltFolders=*/false, /*bufferSize=*/-1, /*binaryString=*/true);
        unsigned int version = 0;
        in->Get(version);
        const auto engine = std::make_shared<ClientEngine>();
        engine->DoUnpack(*in, version);
        return engine;
    } catch (const std::exception&) {
        if (in) {
            LogWarning("... Setting Engine aside because of exception: " + file);
            database.MoveAside(file);
        } else {
            LogWarning("... Skipping Engine that could not be opened: " + file);
        }
        return nullptr;
    }
}

}

Engines::Engines(const Database& database, Masters& masters)
    : m_Database(database),
      m_Masters(masters),
      m_Stash(database, k_EngineExtension),
      m_Saver("EngineSaver", [this](const UID& id) { WriteFile(id); })
{
}

// Lookups

Engines::Record Engines::Find(const UID& id) const
{
    const auto table = m_Table.Read();
    const auto found = table->entries.find(id);
    return found == table->entries.end() ? nullptr : found->second.record;
}

vector<Engines::Record> Engines::GetAllEngines() const
{
    const auto table = m_Table.Read();
    vector<Record> all;
    all.reserve(table->entries.size());
    for (const auto& [id, entry] : table->entries)
        all.push_back(entry.record);
    return all;
}

std::shared_ptr<const vector<Engines::Record>> Engines::GetIndex() const
{
    const auto table = m_Table.Lock();
    if (table->index)
        return table->index;

    vector<const Entry*> entries;
    for (const auto& [id, entry] : table->entries)
        entries.push_back(&entry);
    std::ranges::stable_sort(entries, std::greater(), &Entry::priority);

    const auto index = std::make_shared<vector<Record>>();
    for (const Entry* entry : entries)
        index->push_back(entry->record);
    return table->index = index;
}

vector<Engines::Record> Engines::AwaitedEngines() const
{
    vector<Record> awaited;
    for (const auto table = m_Table.Read(); const UID& id : table->awaited)
        awaited.push_back(table->entries.at(id).record);
    return awaited;
}

// Changes

std::pair<Engines::Record, bool> Engines::InsertIfAbsent(const Record& engine)
{
    const UID id = engine->ID();
    const Entry entry{engine, PriorityOf(*engine)};

    const auto table = m_Table.Lock();
    const auto [held, inserted] = table->entries.try_emplace(id, entry);
    if (inserted)
        table->index.reset();
    return {held->second.record, inserted};
}

std::pair<Engines::Record, bool> Engines::FindOrInsert(const Engine& engine)
{
    const auto record = std::make_shared<ClientEngine>(engine);
    record->SetStatus(Engine::k_Offline);
    record->Clear(p_ReadyGPUs);
    return InsertIfAbsent(record);
}

void Engines::InsertFromPrimary(const Record& engine)
{
    const auto [held, inserted] = InsertIfAbsent(engine);
    Edit(held, [&, isNew = inserted](ClientEngine& record) {
        if (!isNew)
            record.CopyStoredState(*engine);
    });
}

/// Brings the table in line with a changed record. Returns false if the record has been erased.
bool Engines::UpdateEntry(const Record& engine)
{
    const UID id = engine->ID();
    const signed char priority = PriorityOf(*engine);
    const bool online = engine->Online();

    // A connecting engine is offline between FindOrInsert and Save, so it may have been erased.
    if (online)
        InsertIfAbsent(engine);

    const auto table = m_Table.Lock();
    const auto found = table->entries.find(id);
    if (found == table->entries.end() || found->second.record != engine)
        return false;

    if (std::exchange(found->second.priority, priority) != priority)
        table->index.reset();
    if (online)
        table->awaited.erase(id);
    return true;
}

void Engines::Save(const Record& engine, Change change)
{
    const auto lock = engine->Lock();
    const UID id = engine->ID();
    const bool historyOnly = change == Change::HistoryOnly;
    if (historyOnly ? Find(id) != engine : !UpdateEntry(engine))
        return;

    if (historyOnly)
        m_Masters.Update([&] { return engine->NewestHistoryElement(); });
    else
        m_Masters.Update([&] { return MasterEngineMsg::Create(engine); });
    if (id && m_Database.IsUsed())
        m_Saver.MarkDirty(id, historyOnly ? k_EngineHistoryDelay : Saver::Delay());
}

bool Engines::Erase(const UID& id)
{
    _CallEntry here;

    const Record engine = Find(id);
    if (!engine)
        return false;

    const auto lock = engine->Lock();
    if (engine->Online() || Find(id) != engine)
        return false;

    // Relayed first: once the entry is gone, a new record with this ID can be added and relayed
    // under a lock of its own.
    m_Masters.Update([&] { return MasterEraseEngineMsg::Create(id); });
    m_Table.With([&](Table& table) {
        table.entries.erase(id);
        table.awaited.erase(id);
        table.index.reset();
    });
    m_Saver.Post(id, [this, id] {
        if (m_Database.IsUsed() && !Find(id))
            File::Delete(m_Database.FileOf(id, k_EngineExtension));
    });
    return true;
}

void Engines::EngineDefaultChanged()
{
    _CallEntry here;

    for (const Record& engine : GetAllEngines()) {
        const auto lock = engine->Lock();
        const bool conformed = engine->ConformDefaults();
        if (engine->RefreshReadyGPUs() || conformed)
            Save(engine);
        else
            UpdateEntry(engine); // its priority may be inherited
    }
}

void Engines::EngineDefaultOptionChanged(const UID& type, const OptionMap& defaults)
{
    _CallEntry here;

    for (const Record& engine : GetAllEngines()) {
        Edit(engine,
             [&](ClientEngine& record) { return record.ConformTypeOptions(type, defaults); });
    }
}

// Files

void Engines::WriteFile(const UID& id) const
{
    const Record engine = Find(id);
    if (!engine)
        return;

    ClientEngine state;
    state.CopyStoredState(*engine);
    const auto write = [&](OutFile& out) {
        out.Put(k_PlonixVersion);
        state.DoPack(out);
    };
    ReplaceFile(m_Database.FileOf(id, k_EngineExtension), write, /*binaryString=*/true,
                PermissionsFor(state.TypeOptions()));
}

void Engines::LoadFile(const Path& file)
{
    const Record engine = ReadEngineFile(m_Database, file);
    if (!engine)
        return;

    const UID id = engine->ID();
    if (!id)
        return LogDebug("   Ignored Engine " + engine->Name() + " with NULL ID");

    const bool wasOnline = engine->Online();
    engine->SetStatus(Engine::k_Offline);
    engine->Clear(p_ReadyGPUs);
    RemoveDefaults(*engine);
    if (InsertIfAbsent(engine).second && wasOnline)
        m_Table.Lock()->awaited.insert(id);
    LogInfo("   Loaded Engine '" + engine->Name() + "' {" + id.ToString() + "} from " + file);
}

void Engines::Load()
{
    _CallEntry here;

    if (!m_Database.IsUsed())
        return LogStatus("Not loading Engines in multiple mode.");

    m_Stash.Recover();
    LogStatus("Searching for engines to load in " + m_Database.Directory());
    m_Database.LoadInParallel(k_EnginePattern, [this](const Path& file) { LoadFile(file); });
}

bool Engines::Flush()
{
    return m_Saver.Flush();
}

void Engines::Clear()
{
    LogDebug("Engines list clearing all data");
    m_Table.Exchange({});
}

void Engines::BeginFullUpdate()
{
    LogStatus("Erasing all Engine data from the database disk cache");
    m_Saver.Discard();
    Clear();
    m_Stash.Recover();
    m_Stash.StashOldData();
}

void Engines::EndFullUpdate()
{
    Flush();
    m_Stash.CleanOldData([this](const UID& id) { return Find(id) != nullptr; });
}

void Engines::AbandonFullUpdate()
{
    Flush();
    m_Stash.Restore([this](const UID& id) { return Find(id) != nullptr; });
}

void Engines::ReportStatistics(FILE* out) const
{
    const vector<Record> all = GetAllEngines();
    std::fprintf(out, "Master Engine database:  %zu engines\n", all.size());
    for (const Record& engine : all)
        std::fputs(engine->Report().c_str(), out);
    std::fputs("\n", out);
}

}
