#pragma once

#include <atomic>

#include <zelk/guarded.h>
#include <zelk/log.h>

namespace plonix {
using namespace zelk;

class ClientConnectMsg;
class Message;

inline constexpr const char* k_ReceivedLogName = "MessagesReceived.log";
inline constexpr const char* k_SentLogName = "MessagesSent.log";
inline constexpr const char* k_ProcessedLogName = "MessagesProcessed.log";

/// The line that describes a message in logs: its ID, sync ID, size and content.
String GetMessageString(const Message& message);

/// Writes `prefix` and the message to the global log at the debug level.
void DebugMessage(const char* prefix, const Message& message);

/// A file with one line per message, for "-LogMessages". Writes nothing until it is opened.
///
/// Thread-safe.
class MessageLog {
public:
    /// Throws if the file cannot be created.
    void Open(const Path& file, const String& name = String::Null);
    void Write(const Message& message) const;

private:
    Guarded<std::shared_ptr<Log>> m_Log;
};

/// The master's message logs for one direction: a file for each client name.
///
/// Thread-safe.
class MasterMessageLogs {
public:
    explicit MasterMessageLogs(const char* fileName) : m_FileName(fileName) {}

    /// Also closes all files.
    void Enable(bool enabled);
    void Write(const ClientConnectMsg& client, const Message& message);
    /// Closes the file of the client's name. A later message opens it again.
    void Remove(const ClientConnectMsg& client);

private:
    struct Entry {
        std::once_flag opened;
        MessageLog log;
    };

    void Open(MessageLog& log, const String& clientName) const;

    const char* const m_FileName;
    std::atomic<bool> m_Enabled = false;
    Guarded<map<String, std::shared_ptr<Entry>>> m_Entries;
};

}
