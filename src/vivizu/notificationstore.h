#pragma once

#include <memory>

#include <zelk/path.h>

namespace plonix {
using namespace zelk;

class Notification;

using Notifications = vector<std::shared_ptr<Notification>>;

/// The file in the user's directory that keeps the rules between two runs.
///
/// Rules that could not be read are never lost: Save does not replace a file that exists but could
/// not be opened, and it keeps a copy of one that could not be read to its end.
class NotificationStore {
public:
    /// Appends the stored rules. A missing file holds none; then other directories are searched for
    /// a file of that name. Throws an Exception if the file cannot be read completely, after
    /// appending the rules before the damage.
    void Load(Notifications& rules);
    /// Replaces the file. Throws an Exception on failure.
    void Save(const Notifications& rules);

private:
    enum class State { Intact, Unopened, Damaged };

    void ProtectFile(const Path& file);

    State m_State = State::Intact; // of the file that Save replaces
};

}
