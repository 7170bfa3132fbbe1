#pragma once

#include <chrono>
#include <condition_variable>

#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// One non-recursive mutex for each ID, so that slow work on one job doesn't hold up the others.
///
/// Thread-safe. An ID takes memory only while it is locked.
class IDLocks {
public:
    /// Holds the lock of one ID until it is destroyed.
    class [[nodiscard]] Hold {
    public:
        /// Blocks until the ID is free.
        Hold(IDLocks& locks, const UID& id) : m_Locks(locks), m_ID(id), m_Owns(true)
        {
            auto locked = locks.m_Locked.Lock();
            locked.Wait(locks.m_Released, [&] { return locked->insert(id).second; });
        }

        /// Converts to false if the ID is still locked after `timeout`.
        Hold(IDLocks& locks, const UID& id, std::chrono::milliseconds timeout)
            : m_Locks(locks),
              m_ID(id)
        {
            auto locked = locks.m_Locked.Lock();
            m_Owns = locked.WaitFor(locks.m_Released, timeout,
                                    [&] { return locked->insert(id).second; });
        }

        ~Hold()
        {
            if (!m_Owns)
                return;
            m_Locks.m_Locked.Lock()->erase(m_ID);
            m_Locks.m_Released.notify_all();
        }

        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;

        explicit operator bool() const { return m_Owns; }

    private:
        IDLocks& m_Locks;
        const UID m_ID;
        bool m_Owns = false;
    };

private:
    Guarded<set<UID>> m_Locked;
    std::condition_variable m_Released;
};

}
