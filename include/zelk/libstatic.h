#pragma once

#include <atomic>

#include <zelk/string.h>

namespace zelk {

class CommandLine;

/// The base class of library singletons and threads. Registered objects are notified of program
/// startup and cleanup, on the main thread.
///
/// Registration is thread-safe, but an object must not be destroyed while it is being notified; see
/// Retire.
class LibStatic {
public:
    /// True from program startup until cleanup begins.
    static std::atomic<bool> g_ZelkStarted;
    static bool IsLibStarted() { return g_ZelkStarted; }

    const String& LibStaticName() const { return m_Name; }

protected:
    /// Pass false for `listed` to opt out of notifications. That suits objects that any thread may
    /// create or destroy, even during cleanup.
    explicit LibStatic(const String& name, bool listed = true);
    /// Registers the object for notifications, even if the constructor opted out.
    void List();
    virtual ~LibStatic();
    LibStatic(const LibStatic&) = delete;
    LibStatic& operator=(const LibStatic&) = delete;

    /// An exception from this method is logged and does not prevent startup.
    virtual void OnLibStartup(CommandLine& commandLine);
    /// An override may delete the object.
    virtual void OnLibCleanup();

    /// Deletes an object from any thread. If the object is being notified, deletion is deferred
    /// until the notification returns.
    static void Retire(LibStatic* object);

private:
    friend class Application;
    class Notification;

    static void NotifyStartup(CommandLine& commandLine);
    static void NotifyCleanup();

    String m_Name;
};

}
