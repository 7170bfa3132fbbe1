#include "messenger/transport/messagelog.h"

#include <plonix/clientmessages.h>
#include <zelk/application.h>
#include <zelk/format.h>

namespace plonix {
namespace {

/// The name comes from the client, and must not lead out of the log directory.
Path ClientLogDirectory(const String& clientName)
{
    Path name = Path(clientName).MakeSafe(/*keepRoot=*/false, "_");
    if (!name.ContainsOneNotOf("."))
        name = "_" + name;
    return Application::GetLogDir() / "Clients" / name;
}

}

String GetMessageString(const Message& message)
{
    return message.MessageID().ToString() + " | " + message.SyncID().ToString()
        + SFormat(" | %8lld | ", message.Position()) + message.DisplayAsString();
}

void DebugMessage(const char* prefix, const Message& message)
{
    if (WouldLog(LogLevel::Debug))
        LogDebug(prefix + GetMessageString(message));
}

void MessageLog::Open(const Path& file, const String& name)
{
    const auto log = std::make_shared<Log>(file, LogLevel::Unchanged, /*eraseOld=*/true);
    log->SetLogMemoryLimit(0);
    if (!name.Empty())
        log->Name(name);
    m_Log.Exchange(log);
}

void MessageLog::Write(const Message& message) const
{
    if (const std::shared_ptr<Log> log = m_Log.Copy())
        log->DoLog(LogLevel::Info, GetMessageString(message));
}

void MasterMessageLogs::Enable(bool enabled)
{
    m_Enabled = enabled;
    m_Entries.Exchange({});
}

void MasterMessageLogs::Write(const ClientConnectMsg& client, const Message& message)
{
    if (!m_Enabled)
        return;

    const std::shared_ptr<Entry> entry = m_Entries.With([&](auto& entries) {
        std::shared_ptr<Entry>& held = entries[client.Name()];
        return held ? held : held = std::make_shared<Entry>();
    });
    std::call_once(entry->opened, [&] { Open(entry->log, client.Name()); });
    entry->log.Write(message);
}

void MasterMessageLogs::Remove(const ClientConnectMsg& client)
{
    // The node is destroyed, and the file closed, after the lock is released.
    m_Entries.With([&](auto& entries) { return entries.extract(client.Name()); });
}

void MasterMessageLogs::Open(MessageLog& log, const String& clientName) const
{
    try {
        log.Open(ClientLogDirectory(clientName) / m_FileName, clientName);
    } catch (const Exception&) {
        LogWarning("Aborting message logging for: " + clientName);
    }
}

}
