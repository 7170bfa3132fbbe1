#pragma once

#include <plonix/saver.h>
#include <zelk/guarded.h>
#include <zelk/optionsfile.h>

namespace plonix {

/// The files that this program shares, and the options file that remembers them.
///
/// Thread-safe once Load has returned. Changes are saved in the background, within a second.
class ShareTable {
public:
    /// Restores the shares, and removes from the file those that are missing or listed twice.
    void Load(const Path& fileName);
    /// Saves the pending changes and drops all shares, which stay in the file. Add then fails.
    void Release();
    bool IsReleased() const { return m_State.Lock()->released; }

    /// Returns the path's existing ID or a new one; null after Release.
    UID Add(const Path& path);
    void Remove(const UID& id);

    /// These return an empty path or a null ID for a file that is not shared.
    Path PathOf(const UID& id) const;
    UID IDOf(const Path& path) const;

private:
    struct State {
        map<UID, Path> paths;
        map<Path, UID> ids;
        map<UID, Path> unsaved; // an empty path stands for a removal
        bool released = false;
    };

    /// Returns false if the share should be removed from the file.
    bool Restore(const UID& id, const Path& path);
    void ScheduleSave();
    void Save();

    Guarded<State> m_State;
    OptionsFile m_File; // after Load, only the saver uses it
    Saver m_Saver{"FileServer", [this](const UID&) { Save(); }};
};

}
