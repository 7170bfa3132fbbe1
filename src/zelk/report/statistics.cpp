#include "report/statistics.h"

#include <sys/resource.h>

#include <cstdlib>
#include <utility>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "report/logfile.h"
#include "report/periodicthread.h"

namespace zelk {
namespace {

class StatisticsThread final : public PeriodicThread {
public:
    explicit StatisticsThread(float interval) : PeriodicThread("Statistics Thread", interval) {}

private:
    void OnLibCleanup() override
    {
        LogInfo("Statistics stopped");
        PeriodicThread::OnLibCleanup();
    }

    bool Startup() override
    {
        LogInfo(SFormat("Statistics will be reported every %g seconds", m_Interval));
        return true;
    }

    void Tick() override
    {
        LogDebug("About to report statistics");
        const String name = Time::CurrentTime().Format("%y-%m-%d-%H-%M-%S") + m_Suffix;
        m_Suffix = ".log";
        const Path file = Application::GetLogDir() / "Statistics" / name;
        LogInfo("Reported: " + Application::GetApplication()->ReportStatistics(file));
    }

    const char* m_Suffix = "_Startup.log";
};

/// A FILE that writes to a buffer in memory.
class TextStream {
public:
    TextStream() : m_Stream(open_memstream(&m_Text, &m_Length)) {}
    ~TextStream()
    {
        fclose(m_Stream);
        free(m_Text);
    }
    TextStream(const TextStream&) = delete;
    TextStream& operator=(const TextStream&) = delete;

    operator FILE*() { return m_Stream; }

    String Text()
    {
        fflush(m_Stream);
        return String(m_Text, m_Length);
    }

private:
    char* m_Text = nullptr;
    size_t m_Length = 0;
    FILE* m_Stream;
};

uint64 Milliseconds(const timeval& time)
{
    return static_cast<uint64>(time.tv_sec) * 1000 + time.tv_usec / 1000;
}

}

void StartStatisticsThread(float interval)
{
    (new StatisticsThread(interval))->Start();
}

Path Application::ReportStatistics(const Path& file)
{
    _CallEntry here;

    Path report = file;
    if (file.Branch(true, true).Empty()) {
        if (m_LogDir.Empty())
            return Path();
        report = m_LogDir / (file.Empty() ? Path("Statistics.log") : file);
    }
    report = report.MakeAbsolute();

    TextStream text;
    try {
        LogFile::MakeFolder(report);
        OnStatistics(text);
        Log::ReportStatistics(text);
        StatisticsReport.Emit(text);
        fputs(_CallStackSnapshot().c_str(), text);
    } catch (const std::exception&) {
        LogError("Exception during statistics!");
    }
    return LogFile::Replace(report, text.Text()) ? report : Path();
}

void Application::OnStatistics(FILE* file)
{
    const Time now = Time::CurrentTime();
    const Time elapsed = now - m_StartTime;
    _DoFTrace(file, "%s: Started %s, Analyzed %s, Elapsed %s\n", m_Name.c_str(),
              m_StartTime.Format().c_str(), now.Format().c_str(),
              elapsed.FormatSpan("%H:%m:%s.%x").c_str());

    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const uint64 kernel = Milliseconds(usage.ru_stime);
    const uint64 user = Milliseconds(usage.ru_utime);
    _DoFTrace(file, "CPU Usage: %llu ms total CPU time (%llu ms kernel time %llu ms user time)\n",
              kernel + user, kernel, user);

    const int64 total = elapsed.TotalMilliseconds();
    _DoFTrace(file, "Average: %lld%%\n\n", total > 0 ? int64(kernel + user) * 100 / total : 0);
}

}
