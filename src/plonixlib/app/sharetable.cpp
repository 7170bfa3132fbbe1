#include "app/sharetable.h"

#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {
namespace {

constexpr const char* o_FileServer = "File Server";

String DescribeShare(const UID& id, const Path& path)
{
    return "{" + id.ToString() + "}: " + path;
}

}

void ShareTable::Load(const Path& fileName)
{
    _CallEntry here;

    m_File.SetName(fileName);
    if (!m_File.SetSection(o_FileServer))
        return;

    vector<String> obsolete;
    for (String key, path; m_File.GetNextValue(key, path);) {
        const UID id(key, /*throwOnError=*/false);
        if (!id)
            LogWarning("Malformed share ID in File Server options: " + key);
        else if (!Restore(id, path))
            obsolete.push_back(key);
    }

    const OptionsFile::PauseAutoWrite pause(m_File);
    for (const String& key : obsolete)
        m_File.ClearKey(o_FileServer, key);
}

bool ShareTable::Restore(const UID& id, const Path& path)
{
    if (!File::Exists(path)) {
        LogDebug("Removing unfound shared file " + DescribeShare(id, path));
        return false;
    }

    const UID owner = m_State.With([&](State& state) {
        const auto [share, added] = state.ids.emplace(path, id);
        if (added)
            state.paths[id] = path;
        return share->second;
    });
    if (owner != id)
        LogDebug(path + " already shared as {" + owner.ToString() + "}");
    LogStatus("Share " + DescribeShare(id, path));
    return owner == id;
}

void ShareTable::Release()
{
    _CallEntry here;

    m_State.With([](State& state) {
        state.released = true;
        state.paths.clear();
        state.ids.clear();
    });
    m_Saver.Flush();
}

UID ShareTable::Add(const Path& path)
{
    const UID id(/*generate=*/true);
    {
        const auto state = m_State.Lock();
        if (state->released)
            return UID::Null;
        if (const auto [known, added] = state->ids.emplace(path, id); !added)
            return known->second;
        state->paths[id] = path;
        state->unsaved[id] = path;
    }
    ScheduleSave();
    LogInfo("Share " + DescribeShare(id, path));
    return id;
}

void ShareTable::Remove(const UID& id)
{
    Path path;
    {
        const auto state = m_State.Lock();
        const auto share = state->paths.extract(id);
        if (!share)
            return;
        path = share.mapped();
        state->ids.erase(path);
        state->unsaved[id] = Path();
    }
    ScheduleSave();
    LogStatus("Unshare " + DescribeShare(id, path));
}

Path ShareTable::PathOf(const UID& id) const
{
    const auto state = m_State.Lock();
    const auto share = state->paths.find(id);
    return share == state->paths.end() ? Path() : share->second;
}

UID ShareTable::IDOf(const Path& path) const
{
    const auto state = m_State.Lock();
    const auto share = state->ids.find(path);
    return share == state->ids.end() ? UID::Null : share->second;
}

void ShareTable::ScheduleSave()
{
    m_Saver.MarkDirty(UID::Null, std::chrono::seconds(1));
}

void ShareTable::Save()
{
    _CallEntry here;

    const auto changes = std::exchange(m_State.Lock()->unsaved, {});
    const OptionsFile::PauseAutoWrite pause(m_File);
    for (const auto& [id, path] : changes) {
        if (path.Empty())
            m_File.ClearKey(o_FileServer, id.ToString());
        else
            m_File.SetValue(o_FileServer, id.ToString(), path);
    }
}

}
