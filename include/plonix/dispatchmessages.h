#pragma once

#include <plonix/message.h>
#include <zelk/buffer.h>

/// The messages that show why work is or is not dispatched: failure counts and dispatch reports.
namespace plonix {

class GetFailureArchiveMsg
    : public MessageType<GetFailureArchiveMsg, "1d46a91c-caff-4e1e-869b-3ae9856321a4"> {};

/// The master's whole failure table. The library applies it itself.
class FailureArchiveMsg
    : public MessageType<FailureArchiveMsg, "15218c82-d809-4027-b8d0-98d304c3b2a3"> {
public:
    /// As Failures::Archive writes it: the first `Position()` bytes.
    DynamicBuffer m_Archive;

protected:
    void Fields(Wire& wire) override;
};

class ResetJobFailuresMsg
    : public MessageType<ResetJobFailuresMsg, "bbbd988b-3098-484e-911e-bfd43951f826", IDMessage> {};

/// Answered with a DispatchResultMsg that holds the distributor's status report.
class ReportJobStatusMsg
    : public MessageType<ReportJobStatusMsg, "b1721148-bbb3-4880-bbe1-226074a8fddd", IDMessage> {};

/// Answered once, after the next dispatch pass, with its decisions about the job.
class WatchJobDispatchMsg
    : public MessageType<WatchJobDispatchMsg, "f8883bf7-1868-471a-a89c-8a74ba730665", IDMessage> {};

/// The same for an engine.
class WatchEngineDispatchMsg
    : public MessageType<WatchEngineDispatchMsg, "29570ed8-1727-4f50-9159-6160238e62f6",
                         IDMessage> {};

class DispatchResultMsg
    : public MessageType<DispatchResultMsg, "ade63b7b-53ef-4e97-8961-3dd7609af573"> {
public:
    void Fill(const UID& id, const String& text);

    UID m_ID; ///< The job or engine.
    String m_Text;

protected:
    void Fields(Wire& wire) override;
};

}
