#pragma once

#include <cstdio>
#include <functional>
#include <memory>

#include <zelk/exception.h>
#include <zelk/lock.h>
#include <zelk/path.h>
#include <zelk/signal.h>

namespace zelk {

/// A log file, and the items that it keeps in memory for a later dump.
///
/// A log that a shared pointer owns is written by the process's logging thread: DoLog only queues
/// the line. Any other log is written by its callers.
class Log : public std::enable_shared_from_this<Log> {
public:
    /// The process's log, called "History". Made by the application object and never taken away.
    static std::shared_ptr<Log>& s_GlobalLog;

    /// Emitted with the new file after every SetFile.
    Signal1<const Path&, ThreadPolicy::LocalThreaded> FileChanged;

    /// A log without a file keeps its items in memory. `Unchanged` takes the global log's level.
    /// Throws an Exception after the program's logs were closed.
    explicit Log(LogLevel level = LogLevel::Unchanged);
    Log(const Path& file, LogLevel level, bool eraseOld);
    virtual ~Log();
    Log(const Log&) = delete;
    Log& operator=(const Log&) = delete;

    /// Returns whether a line of this level would be written to the file or kept in memory.
    [[nodiscard]] bool WouldLog(LogLevel level) const;
    /// Logs a text. Does nothing for an empty one.
    void DoLog(LogLevel level, const String& text);

    /// Goes on in `file`. What it held moves to a copy named "_old"; the new file begins with a
    /// header and the items kept in memory. `eraseOld` deletes the file written so far. An empty
    /// path leaves the log without a file and deletes nothing. Throws a FileException, and goes on
    /// as before, when the file can't be opened.
    void SetFile(const Path& file, LogLevel level = LogLevel::Unchanged, bool eraseOld = false);
    Path Filename() const;

    String Name() const;
    void Name(const String& name);

    LogLevel FileLevel() const;
    void SetFileLevel(LogLevel level);

    bool KeepLogInMemory() const;
    /// Throws an Exception when a log without a file is told to keep nothing.
    void KeepLogInMemory(bool keep);
    int MemoryLimit() const;
    /// A negative limit keeps everything.
    void SetLogMemoryLimit(int items);

    /// Writes the items kept in memory to a file of their own; its path, empty when there are none.
    Path Dump(LogLevel level);
    /// Writes all threads' call traces to the global log and dumps every log. `heading` says why.
    static void DumpAll(const String& heading, LogLevel level = LogLevel::Excessive);

    static void ReportStatistics(FILE* out);

private:
    friend class Application;
    friend class _LoggingThread;
    struct State;

    static void LogStartup();
    static void LogCleanup();
    /// No log is made or destroyed meanwhile, except by `visit` itself.
    static void ForEach(const std::function<void(Log&)>& visit);

    void WriteWaiting();
    Path Dump(LogLevel level, const String& heading);

    const std::unique_ptr<State> m_State;
};

/// Returns whether the global log would write or keep a line of this level. Takes no lock, so that
/// callers can use it to skip building a debug string.
[[nodiscard]] bool WouldLog(LogLevel level);

/// These write to the global log, and do nothing before there is one.
void GlobalLog(LogLevel level, const String& text);
/// Also swallows a failure to log: it is the last thing that many a program does.
void LogFatal(const String& text);
inline void LogError(const String& text)
{
    GlobalLog(LogLevel::Error, text);
}
inline void LogSystem(const String& text)
{
    GlobalLog(LogLevel::System, text);
}
inline void LogWarning(const String& text)
{
    GlobalLog(LogLevel::Warning, text);
}
inline void LogStatus(const String& text)
{
    GlobalLog(LogLevel::Status, text);
}
inline void LogInfo(const String& text)
{
    GlobalLog(LogLevel::Info, text);
}
inline void LogDebug(const String& text)
{
    GlobalLog(LogLevel::Debug, text);
}

}
