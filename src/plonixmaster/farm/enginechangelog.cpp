#include "farm/enginechangelog.h"

#include <zelk/application.h>
#include <zelk/log.h>

namespace plonix {

void EngineChangeLog::Write(const String& line)
{
    LogInfo(line);
    std::call_once(m_Opened, &EngineChangeLog::Open, this);
    if (m_Log)
        m_Log->DoLog(LogLevel::Info, line);
}

void EngineChangeLog::Open()
{
    const Path& directory = Application::GetLogDir();
    if (directory.Empty())
        return;

    try {
        m_Log = std::make_shared<Log>(directory / "EngineChanges.log", LogLevel::Unchanged,
                                      /*eraseOld=*/false);
    } catch (const Exception& e) {
        LogWarning("Changes to Engines are logged only here: " + e.Message());
    }
}

}
