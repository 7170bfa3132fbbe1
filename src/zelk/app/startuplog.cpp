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

}
