#include <zelk/libstatic.h>

#include <mutex>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/exception.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace zelk {
namespace {

struct LibStatics {
    std::mutex lock;
    set<LibStatic*> all;
    LibStatic* current = nullptr; // the object that is being notified
    bool retireCurrent = false; // Retire was called for it during the notification

    static LibStatics& Get()
    {
        static LibStatics& statics = *new LibStatics;
        return statics;
    }

    set<LibStatic*> Copy()
    {
        std::lock_guard hold(lock);
        return all;
    }
};

}

std::atomic<bool> LibStatic::g_ZelkStarted = false;

LibStatic::LibStatic(const String& name, bool listed) : m_Name(name)
{
    if (listed)
        List();
}

void LibStatic::List()
{
    LibStatics& statics = LibStatics::Get();
    std::lock_guard hold(statics.lock);
    statics.all.insert(this);
}

LibStatic::~LibStatic()
{
    LibStatics& statics = LibStatics::Get();
    std::lock_guard hold(statics.lock);
    statics.all.erase(this);
}

void LibStatic::OnLibStartup(CommandLine&) {}

void LibStatic::OnLibCleanup() {}

void LibStatic::Retire(LibStatic* object)
{
    {
        LibStatics& statics = LibStatics::Get();
        std::lock_guard hold(statics.lock);
        if (statics.current == object) {
            statics.retireCurrent = true;
            return;
        }
        statics.all.erase(object); // unregister before destruction begins
    }
    delete object;
}

/// Defers Retire for an object while it is being notified.
class LibStatic::Notification {
public:
    explicit Notification(LibStatic* object)
    {
        LibStatics& statics = LibStatics::Get();
        std::lock_guard hold(statics.lock);
        if (!statics.all.contains(object))
            return;
        statics.current = m_Object = object;
        m_Name = object->m_Name;
    }
    ~Notification()
    {
        LibStatics& statics = LibStatics::Get();
        std::unique_lock hold(statics.lock);
        statics.current = nullptr;
        const bool retired = std::exchange(statics.retireCurrent, false);
        hold.unlock();
        if (retired)
            delete m_Object;
    }
    Notification(const Notification&) = delete;
    Notification& operator=(const Notification&) = delete;

    /// False if the object was unregistered after the list was copied.
    explicit operator bool() const { return m_Object; }
    String Description() const
    {
        return SFormat("LibStatic %p (%s)", static_cast<void*>(m_Object), m_Name.c_str());
    }

private:
    LibStatic* m_Object = nullptr;
    String m_Name;
};

void LibStatic::NotifyStartup(CommandLine& commandLine)
{
    _CallEntry here;

    g_ZelkStarted = true;
    for (LibStatic* object : LibStatics::Get().Copy()) {
        const Notification notification(object);
        if (!notification)
            continue;
        try {
            object->OnLibStartup(commandLine);
        } catch (const std::exception&) {
            LogWarning("Caught Exception in lib startup method of: " + notification.Description());
        } catch (...) {
            LogError("Unknown exception caught in lib startup method of: "
                     + notification.Description());
        }
    }
}

void LibStatic::NotifyCleanup()
{
    _CallEntry here;

    // Copy the list first: an object that registers after cleanup has begun may not be fully
    // constructed.
    const set<LibStatic*> all = LibStatics::Get().Copy();
    g_ZelkStarted = false;
    for (LibStatic* object : all) {
        const Notification notification(object);
        if (!notification)
            continue;
        // The object may delete itself in this call.
        try {
            object->OnLibCleanup();
        } catch (const std::exception&) {
            LogWarning("Caught exception in lib cleanup method of: " + notification.Description());
        }
    }
}

}
