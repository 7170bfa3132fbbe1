#pragma once

#include <zelk/guarded.h>
#include <zelk/path.h>

#include "base/tablefile.h"

namespace plonix {

/// The files that this program shares, and the options file that remembers them.
///
/// Thread-safe once Load has returned. Changes are saved in the background.
class ShareTable {
public:
    /// Restores the shares, and removes from the file those that are missing or listed twice.
    void Load(const Path& fileName);
    /// Saves the pending changes and withdraws all shares, which stay in the file. Add then fails.
    void Release();
    bool IsReleased() const { return m_State.Lock()->released; }

    /// Returns the path's existing ID or a new one; null after Release.
    UID Add(const Path& path);
    void Remove(const UID& id);
    /// Saves the pending changes now.
    void Flush() { m_File.Flush(); }

    /// These return an empty path or a null ID for a file that is not shared.
    Path PathOf(const UID& id) const;
    UID IDOf(const Path& path) const;

private:
    /// A worker shares a file for each unit of work, so every path is stored only once.
    struct State {
        /// Returns the path's ID, which is another one if the path is already shared.
        UID Insert(const UID& id, const Path& path);

        map<UID, Path> paths;
        map<std::string_view, UID> ids; // the keys belong to `paths`
        IniFile::Keys malformed; // what the file holds besides shares
        bool released = false; // the shares are kept, so that a late save does not lose them
    };

    /// Returns false if the share should be removed from the file.
    bool Restore(const UID& id, const Path& path);
    void Write(IniFile& file) const;

    Guarded<State> m_State;
    TableFile m_File{"FileServer", "File Server", [this](IniFile& file) { Write(file); }};
};

}
