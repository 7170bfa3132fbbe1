#include "app/startuplog.h"

#include <unistd.h>

#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "report/logfile.h"

namespace zelk {
namespace {

String StartupLogName()
{
    return SFormat("Startup-%04x.log", getpid());
}

}

void OpenStartupLog()
{
    try {
        Log::s_GlobalLog->SetFile(File::GetTempDir() / StartupLogName(), LogLevel::Unchanged,
                                  /*eraseOld=*/true);
    } catch (const Exception&) {
        // The exception is in the log's memory, and reaches the next file.
    }
}

void DiscardStartupLog()
{
    const Path file = Log::s_GlobalLog->Filename();
    if (file.Leaf() != StartupLogName())
        return;
    Log::s_GlobalLog->SetFile(Path());
    LogFile::Remove(file);
}

LogLevel RequestedLogLevel(const CommandLine& commandLine, const char* name, LogLevel otherwise)
{
    const int requested = commandLine.GetArgument(name, 0, static_cast<int>(otherwise));
    const bool known = requested >= static_cast<int>(LogLevel::Nothing)
        && requested <= static_cast<int>(LogLevel::Excessive);
    return known ? static_cast<LogLevel>(requested) : otherwise;
}

}
