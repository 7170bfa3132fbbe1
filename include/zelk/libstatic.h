#pragma once

#include <atomic>

#include <zelk/string.h>

namespace zelk {

class CommandLine;

/// The base of the libraries' singletons, and of every thread: it hears when the program starts
/// and when it ends.
class LibStatic {
public:
    /// True from the program's start until its clean-up begins.
    static std::atomic<bool> g_ZelkStarted;
    static bool IsLibStarted() { return g_ZelkStarted; }

    const String& LibStaticName() const { return m_Name; }

protected:
    /// Without `listed` it hears nothing: for what comes and goes on any thread, also while the
    /// program ends.
    explicit LibStatic(const String& name, bool listed = true);
    /// From now on it hears, whatever was asked for.
    void List();
    virtual ~LibStatic();
    LibStatic(const LibStatic&) = delete;
    LibStatic& operator=(const LibStatic&) = delete;

    /// An exception is logged; the program starts all the same.
    virtual void OnLibStartup(CommandLine& commandLine);
    /// May delete the object.
    virtual void OnLibCleanup();

    /// Deletes an object that ends by itself on a thread of its own: now, or right after it was
    /// told what it is being told.
    static void Retire(LibStatic* object);

private:
    friend class Application;
    class Telling;

    static void NotifyStartup(CommandLine& commandLine);
    static void NotifyCleanup();

    String m_Name;
};

}
