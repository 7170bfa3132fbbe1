#pragma once

#include <cstdio>
#include <functional>
#include <memory>

#include <zelk/exception.h>
#include <zelk/lock.h>
#include <zelk/path.h>
#include <zelk/signal.h>

namespace zelk {

/// A log file, with an optional history in memory that can be dumped later.
///
/// If the log is owned by a shared_ptr, DoLog only queues the line and the logging thread writes
/// it. Otherwise DoLog writes on the calling thread.
///
/// Thread-safe.
class Log : public std::enable_shared_from_this<Log> {
public:
    /// The global log, named "History". The Application creates it, and it is never destroyed.
    static std::shared_ptr<Log>& s_GlobalLog;

    /// Emitted with the new file after every SetFile.
    Signal1<const Path&, ThreadPolicy::LocalThreaded> FileChanged;

    /// Creates a log without a file, which keeps its lines in memory. `Unchanged` selects the
    /// global log's level. Throws an Exception after Application::Cleanup.
    explicit Log(LogLevel level = LogLevel::Unchanged);
    Log(const Path& file, LogLevel level, bool eraseOld);
    virtual ~Log();
    Log(const Log&) = delete;
    Log& operator=(const Log&) = delete;

    /// Returns whether a line of this level would be written to the file or kept in memory.
    [[nodiscard]] bool WouldLog(LogLevel level) const;
    /// Logs a line. An empty string is ignored.
    void DoLog(LogLevel level, const String& text);

    /// Switches to `file`, starting it with a header and the lines kept in memory. An existing file
    /// of that name is first renamed with the suffix "_old", unless another log has it open or it
    /// cannot be renamed: then the log is appended to it. Passing the current file always rotates it.
    /// `eraseOld` deletes the log's previous file. An empty path closes the current file and deletes
    /// nothing.
    ///
    /// Throws a FileException, and keeps the current file, if the new one cannot be opened.
    void SetFile(const Path& file, LogLevel level = LogLevel::Unchanged, bool eraseOld = false);
    Path Filename() const;

    String Name() const;
    void Name(const String& name);

    LogLevel FileLevel() const;
    void SetFileLevel(LogLevel level);

    bool KeepLogInMemory() const;
    /// Throws an Exception if `keep` is false and the log has no file.
    void KeepLogInMemory(bool keep);
    int MemoryLimit() const;
    /// Limits the number of lines kept in memory. A negative value means no limit.
    void SetLogMemoryLimit(int items);

    /// Writes the lines kept in memory to a separate file. Returns its path, or an empty path if
    /// there are no lines or the file cannot be written.
    Path Dump(LogLevel level);
    /// Logs the call traces of all threads, then dumps every log. `heading` gives the reason.
    static void DumpAll(const String& heading, LogLevel level = LogLevel::Excessive);

    static void ReportStatistics(FILE* out);

private:
    friend class Application;
    friend class _LoggingThread;
    struct State;

    static void LogStartup();
    static void LogCleanup();
    /// Other threads cannot create or destroy a log until this returns.
    static void ForEach(const std::function<void(Log&)>& visit);

    void WriteQueued();
    Path Dump(LogLevel level, const String& heading);

    const std::unique_ptr<State> m_State;
};

/// Returns whether the global log would write or keep a line of this level. Takes no lock, so that
/// callers can use it to skip building a debug string.
[[nodiscard]] bool WouldLog(LogLevel level);

/// These functions write to the global log. They do nothing while it is not open.
void GlobalLog(LogLevel level, const String& text);
/// Never throws, so that it is safe to call while handling a fatal error.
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
