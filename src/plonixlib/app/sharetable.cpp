#include "app/sharetable.h"

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>

namespace plonix {
namespace {

String DescribeShare(const UID& id, const Path& path)
{
    return "{" + id.ToString() + "}: " + path;
}

}

UID ShareTable::State::Insert(const UID& id, const Path& path)
{
    if (const auto known = ids.find(path); known != ids.end())
        return known->second;
    const auto share = paths.insert_or_assign(id, path).first;
    ids[share->second] = id;
    return id;
}

void ShareTable::Load(const Path& fileName)
{
    _CallEntry here;

    bool changed = false;
    for (const auto& [key, path] : m_File.Load(fileName)) {
        if (const UID id(key, /*throwOnError=*/false); id) {
            changed |= !Restore(id, path);
        } else {
            LogWarning("Malformed share ID in File Server options: " + key);
            m_State.Lock()->malformed[key] = path;
        }
    }
    if (changed)
        m_File.ScheduleSave();
}

bool ShareTable::Restore(const UID& id, const Path& path)
{
    if (!File::Exists(path)) {
        LogDebug("Removing unfound shared file " + DescribeShare(id, path));
        return false;
    }

    const UID owner = m_State.Lock()->Insert(id, path);
    if (owner != id)
        LogDebug(path + " already shared as {" + owner.ToString() + "}");
    LogStatus("Share " + DescribeShare(id, path));
    return owner == id;
}

void ShareTable::Release()
{
    _CallEntry here;

    m_State.Lock()->released = true;
    m_File.Flush();
}

UID ShareTable::Add(const Path& path)
{
    const UID id(/*generate=*/true);
    {
        const auto state = m_State.Lock();
        if (state->released)
            return UID::Null;
        if (const UID owner = state->Insert(id, path); owner != id)
            return owner;
    }
    m_File.ScheduleSave();
    LogInfo("Share " + DescribeShare(id, path));
    return id;
}

void ShareTable::Remove(const UID& id)
{
    Path path;
    {
        const auto state = m_State.Lock();
        const auto share = state->paths.find(id);
        if (state->released || share == state->paths.end())
            return;
        state->ids.erase(share->second);
        path = std::move(share->second);
        state->paths.erase(share);
    }
    m_File.ScheduleSave();
    LogStatus("Unshare " + DescribeShare(id, path));
}

Path ShareTable::PathOf(const UID& id) const
{
    const auto state = m_State.Lock();
    const auto share = state->paths.find(id);
    return state->released || share == state->paths.end() ? Path() : share->second;
}

UID ShareTable::IDOf(const Path& path) const
{
    const auto state = m_State.Lock();
    const auto share = state->ids.find(path);
    return state->released || share == state->ids.end() ? UID::Null : share->second;
}

void ShareTable::Write(IniFile& file) const
{
    const auto state = m_State.Lock();
    for (const auto& [key, value] : state->malformed)
        file.SetValue(key, value);
    for (const auto& [id, path] : state->paths)
        file.SetValue(id.ToString(), path);
}

}
