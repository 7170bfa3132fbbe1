#include <zelk/log.h>

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <utility>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/executable.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/platform.h>
#include <zelk/thread.h>

#include "report/logdisplay.h"
#include "report/logfile.h"
#include "report/loggingthread.h"
#include "report/logqueue.h"

namespace zelk {
namespace {

constexpr const char* k_LevelTags[] = {
    " [FatalError] ", " [ Error    ] ", " [ System   ] ", " [  Warning ] ",
    " [  Status  ] ", " [    Info  ] ", " [     Debug] ", " [ Excessive] ",
};

const char* LevelTag(LogLevel level)
{
    return k_LevelTags[std::clamp(static_cast<int>(level), 0, 7)];
}

/// All existing logs. Lock order: the registry's lock before a log's lock.
struct LogRegistry {
    CommonMutex<> lock;
    set<Log*> logs;
    bool open = false;

    static LogRegistry& Get()
    {
        static LogRegistry& registry = *new LogRegistry;
        return registry;
    }
};

/// Never destroyed, because threads may log during static destruction.
union GlobalLogHolder {
    std::shared_ptr<Log> log;
    constexpr GlobalLogHolder() : log() {}
    ~GlobalLogHolder() {}
};
constinit GlobalLogHolder s_GlobalLogHolder;
/// True between LogStartup and LogCleanup.
constinit std::atomic<bool> s_GlobalLogOpen = false;

/// Appends the log's location to the file that PLONIX_FIND_LOG names, if that variable is set.
void PublishLogLocation(const Path& file)
{
    const Path notes = Platform::GetEnv("PLONIX_FIND_LOG");
    const String line = Time::CurrentTime().Format() + SFormat(" %d : ", getpid()) + file + "\n";
    if (!notes.Empty() && !LogFile::Add(notes, line))
        LogWarning(SFormat("Could not write to PLONIX_FIND_LOG (%d): ", errno) + notes);
}

/// Returns the header that starts every log file.
String DescribeProgram(const Path& file)
{
    const Application* application = Application::GetApplication();
    const Executable* executable = Executable::GetExecutable();
    const bool service = executable && executable->IsService();
    const Time started = application ? application->StartTime() : Time();
    return Application::GetAppName() + " on " + Platform::GetComputerName() + " - "
        + (service ? "Service" : "Normal App") + SFormat(" (PID %d) started ", getpid())
        + started.Format() + " by user " + Platform::GetCurrentUserName() + k_NL
        + VER_STRING(k_PlonixVersion) + k_NL + file + k_NL
        + Application::GetCommandLine().GetPrintableCommandLine() + k_NL + k_NL;
}

}

/// `lock` guards the members that follow it.
struct Log::State {
    struct KeptLine {
        LogLevel level;
        String line;
    };

    bool KeepsLines() const { return keep && limit != 0; }
    bool Displays(LogLevel lineLevel) const { return display && display->Shows(lineLevel); }

    bool SwitchFile(const Path& next, const String& heading, LogLevel maxLevel, bool eraseOld);
    void WriteQueued();
    void AppendLine(String& lines, String& displayed, const LogItem& item);
    void Keep(LogLevel level, std::string_view line);
    void Trim(size_t count);
    String KeptLines(LogLevel maxLevel) const;

    LogDisplay* display = nullptr; // only the global log has one
    LogQueue queue;
    std::atomic<LogLevel> level = LogLevel::Info;
    std::atomic<bool> keep = true;
    std::atomic<int> limit = -1;

    mutable std::mutex lock;
    LogFile file;
    String name;
    deque<KeptLine> kept;
    Time cachedTime;
    String cachedTimeText;
};

/// Returns false, with errno set, if the file cannot be opened.
bool Log::State::SwitchFile(const Path& next, const String& heading, LogLevel maxLevel,
                            bool eraseOld)
{
    WriteQueued();
    if (next.Empty()) {
        file.End();
        return true;
    }

    // Delete the file instead of rotating it, so that the previous run's "_old" copy survives.
    if (eraseOld && next == file.Name())
        LogFile::Remove(next);
    if (!file.Begin(next, heading + KeptLines(maxLevel)))
        return false;
    name = next.Leaf(false);
    return true;
}

void Log::State::WriteQueued()
{
    vector<std::string> blocks = queue.Take();
    String lines;
    String displayed;
    for (std::string_view block : blocks) {
        lines.Clear();
        while (!block.empty())
            AppendLine(lines, displayed, LogQueue::Unpack(block));
        if (!lines.Empty())
            file.Append(lines);
    }
    if (!displayed.Empty())
        display->Print(std::move(displayed));
    queue.Recycle(std::move(blocks));
}

void Log::State::AppendLine(String& lines, String& displayed, const LogItem& item)
{
    const size_t begin = lines.Length();
    std::string& text = lines; // appends a string_view without a temporary

    // Cache the formatted time, because a busy log has many lines per millisecond.
    if (item.time != cachedTime) {
        cachedTime = item.time;
        cachedTimeText = item.time.Format("%y.%m.%d %H:%M:%S.%F");
    }
    text += cachedTimeText;
    text += LevelTag(item.level);
    text += '<';
    lines.AppendHex(item.threadID, 8, true, true);
    text += ": ";
    text += item.threadName.empty() ? "Unnamed" : item.threadName;
    text += "> ";
    text += item.text;
    text += k_NL;

    const std::string_view line = std::string_view(text).substr(begin);
    if (KeepsLines())
        Keep(item.level, line);
    if (Displays(item.level))
        displayed += line;
    if (item.level > level)
        lines.Erase(begin);
}

void Log::State::Keep(LogLevel itemLevel, std::string_view line)
{
    kept.push_back({itemLevel, line});
    if (limit > 0)
        Trim(limit);
}

void Log::State::Trim(size_t count)
{
    while (kept.size() > count)
        kept.pop_front();
}

String Log::State::KeptLines(LogLevel maxLevel) const
{
    String lines;
    for (const KeptLine& item : kept) {
        if (item.level <= maxLevel)
            lines += item.line;
    }
    return lines;
}

constinit std::shared_ptr<Log>& Log::s_GlobalLog = s_GlobalLogHolder.log;

Log::Log(LogLevel level) : m_State(new State)
{
    LogRegistry& registry = LogRegistry::Get();
    CommonMutex<>::Hold hold(registry.lock);
    if (!registry.open)
        Exception::Throw("Log", "_ConstructLog", Err::WrongState,
                         "Logs cannot be created after log cleanup", k_LastOSError);

    if (level != LogLevel::Unchanged)
        m_State->level = level;
    else if (s_GlobalLog)
        m_State->level = s_GlobalLog->FileLevel();
    registry.logs.insert(this);
}

Log::Log(const Path& file, LogLevel level, bool eraseOld) : Log(level)
{
    SetFile(file, level, eraseOld);
}

Log::~Log()
{
    {
        LogRegistry& registry = LogRegistry::Get();
        CommonMutex<>::Hold hold(registry.lock);
        registry.logs.erase(this);
    }
    WriteQueued();
}

bool Log::WouldLog(LogLevel level) const
{
    return level >= LogLevel::FatalError
        && (level <= m_State->level || m_State->Displays(level) || m_State->KeepsLines());
}

void Log::DoLog(LogLevel level, const String& text)
{
    if (!WouldLog(level) || text.Empty())
        return;

    const LogItem item{Time::CurrentTime(), level, Thread::CurrentThreadID(),
                       Thread::CurrentThreadName(), text};
    if (m_State->queue.Add(item))
        return;

    const std::shared_ptr<Log> self = weak_from_this().lock();
    if (!self || !_LoggingThread::Get().Write(self, m_State->queue))
        WriteQueued();
}

void Log::WriteQueued()
{
    std::lock_guard hold(m_State->lock);
    m_State->WriteQueued();
}

void Log::SetFile(const Path& file, LogLevel level, bool eraseOld)
{
    _CallEntry here;

    const Path next = file.Empty() ? Path() : file.Dequote().MakeAbsolute();
    if (!next.Empty()) {
        PublishLogLocation(file);
        LogFile::MakeFolder(next);
    }

    // Build the header before locking, because the functions that it calls may log.
    const String heading = DescribeProgram(next);
    const LogLevel maxLevel = level == LogLevel::Unchanged ? FileLevel() : level;
    std::unique_lock hold(m_State->lock);
    const Path before = m_State->file.Name();
    const bool done = m_State->SwitchFile(next, heading, maxLevel, eraseOld);
    hold.unlock();
    if (!done)
        FileException::Throw(next, "Log", "SetFile", Err::NotOpened,
                             "Could not open log file to save: " + next, LogLevel::Error,
                             k_LastOSError);

    SetFileLevel(level);
    // By default, a log with a file keeps no lines in memory.
    if (!next.Empty() && MemoryLimit() < 0)
        SetLogMemoryLimit(0);

    eraseOld = eraseOld && !next.Empty();
    if (eraseOld && before != next && !LogFile::Remove(before))
        LogWarning("Could not removeold log file: " + before);

    DoLog(LogLevel::System,
          "Setting Log file to " + file + " (level " + LevelTag(FileLevel()) + ")"
              + (eraseOld ? "\n\terased old file: " + before : String()));
    FileChanged.Emit(Filename());
}

Path Log::Filename() const
{
    std::lock_guard hold(m_State->lock);
    return m_State->file.Name();
}

String Log::Name() const
{
    std::lock_guard hold(m_State->lock);
    return m_State->name;
}

void Log::Name(const String& name)
{
    std::lock_guard hold(m_State->lock);
    m_State->name = name;
}

LogLevel Log::FileLevel() const
{
    return m_State->level;
}

void Log::SetFileLevel(LogLevel level)
{
    if (level != LogLevel::Unchanged)
        m_State->level = level;
}

bool Log::KeepLogInMemory() const
{
    return m_State->keep;
}

void Log::KeepLogInMemory(bool keep)
{
    _CallEntry here;

    if (!keep && Filename().Empty())
        Exception::Throw("Log", "KeepLogInMemory", Err::WrongState,
                         "Cannot set log not to stay in memory without a valid output file",
                         k_LastOSError);

    m_State->keep = keep;
    DoLog(LogLevel::Debug,
          keep ? "Setting Log to stay in memory" : "Setting Log to not stay in memory");
    if (!keep) {
        std::lock_guard hold(m_State->lock);
        m_State->kept.clear();
    }
}

int Log::MemoryLimit() const
{
    return m_State->limit;
}

void Log::SetLogMemoryLimit(int items)
{
    std::lock_guard hold(m_State->lock);
    m_State->WriteQueued();
    m_State->limit = items;
    if (items >= 0)
        m_State->Trim(items);
}

Path Log::Dump(LogLevel level)
{
    return Dump(level, String::Null);
}

Path Log::Dump(LogLevel level, const String& heading)
{
    _CallEntry here;

    std::unique_lock hold(m_State->lock);
    m_State->WriteQueued();
    if (m_State->kept.empty())
        return Path();
    const Path file = m_State->file.Name();
    const String name = m_State->name;
    const String lines = m_State->KeptLines(level);
    hold.unlock();

    Path dump = file.CutExtension();
    if (file.Empty())
        dump = Application::GetLogDir()
            / (name.Empty() ? SFormat("PrivateLog0x%08lX", reinterpret_cast<uintptr_t>(this))
                            : String(Path(name).MakeSafe(false, "_")));
    dump += this == s_GlobalLog.get() ? "_GlobalLog_Dump.log" : "_Dump.log";

    const String text = (heading.Empty() ? String() : heading + k_NL) + "Log Dump "
        + Time::CurrentTime().Format() + ":\r\n\tLog Name: " + (name.Empty() ? "Unnamed" : name)
        + "\r\n\r\n" + DescribeProgram(file) + lines;
    return LogFile::Replace(dump, text) ? dump : Path();
}

void Log::DumpAll(const String& heading, LogLevel level)
{
    _CallEntry here;

    if (!s_GlobalLogOpen)
        return;

    GlobalLog(LogLevel::Warning,
              ">>>>>>>> Dumping All Logs <<<<<<<<" + (heading.Empty() ? String() : "\n" + heading)
                  + _GetCallStack() + "\n" + _CallStackSnapshot());
    _LoggingThread::Flush();
    if (level < LogLevel::FatalError)
        return;

    // If another thread is already dumping, it writes the same files.
    static constinit std::mutex s_Dumping;
    const std::unique_lock dumping(s_Dumping, std::try_to_lock);
    if (dumping)
        ForEach([&](Log& log) { log.Dump(level, heading); });
}

void Log::ReportStatistics(FILE* out)
{
    _CallEntry here;

    size_t total = 0;
    ForEach([&](Log& log) {
        std::lock_guard hold(log.m_State->lock);
        const State& state = *log.m_State;
        _DoFTrace(out, "Log '%s'\n\t%zu items\n\tLogging to: %s\n",
                  state.name.Empty() ? "Unnamed Log" : state.name.c_str(), state.kept.size(),
                  state.file.Name().Empty() ? "n/a" : state.file.Name().c_str());
        total += state.kept.size();
    });
    _DoFTrace(out, "\nLogs Total Usage: %zu items\n\n", total);
}

void Log::ForEach(const std::function<void(Log&)>& visit)
{
    LogRegistry& registry = LogRegistry::Get();
    CommonMutex<>::Hold hold(registry.lock);
    for (Log* log : registry.logs)
        visit(*log);
}

void Log::LogStartup()
{
    {
        LogRegistry& registry = LogRegistry::Get();
        CommonMutex<>::Hold hold(registry.lock);
        registry.open = true;
    }
    if (!s_GlobalLog) {
        s_GlobalLog = std::make_shared<Log>(LogLevel::Debug);
        s_GlobalLog->Name("History");
        s_GlobalLog->m_State->display = &LogDisplay::Get();
        _LoggingThread::Get(); // registers it for the startup notification
    }
    s_GlobalLogOpen = true;
}

void Log::LogCleanup()
{
    _CallEntry here;

    s_GlobalLogOpen = false;
    _LoggingThread::Get().Shutdown();

    LogRegistry& registry = LogRegistry::Get();
    CommonMutex<>::Hold hold(registry.lock);
    registry.open = false;
}

bool WouldLog(LogLevel level)
{
    return s_GlobalLogOpen && Log::s_GlobalLog->WouldLog(level);
}

void GlobalLog(LogLevel level, const String& text)
{
    if (s_GlobalLogOpen)
        Log::s_GlobalLog->DoLog(level, text);
}

void LogFatal(const String& text)
{
    try {
        GlobalLog(LogLevel::FatalError, text);
    } catch (...) {
        _DoTrace("Caught exception in LogFatal!\n");
    }
}

}
