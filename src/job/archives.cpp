// The commands for archived jobs.

#include <plonix/archivemessages.h>
#include <zelk/log.h>

#include "jobcommand.h"
#include "tools/output.h"

namespace plonix {
namespace {

class ArchivedCommand final : public JobCommand {
public:
    ArchivedCommand(ToolApp& app, const JobRequest& request) : JobCommand(app, request)
    {
        app.Handle<ZjobsMsg>([this](const ZjobsMsg& archive) { OnArchive(archive); });
        app.Handle<ZjobsEndMsg>([this](auto&) { OnEnd(); });
    }

    void Ask() override { m_App.Send(GetZjobsMsg::Create()); }

private:
    void OnArchive(const ZjobsMsg& archive)
    {
        if (!m_Printed.insert(archive.m_ID).second)
            return;

        LogInfo("Received zjob: " + archive.m_ID.ToString() + " " + archive.m_Name);
        if (m_Printed.size() == 1)
            Print(FormatArchiveHeader(m_Request.layout));
        Print(FormatArchive(archive, m_Request.layout));
    }

    void OnEnd()
    {
        LogStatus("Received end of job list message");
        if (m_Printed.empty())
            PrintLine("No archived jobs found.");
        m_App.Finish();
    }

    set<UID> m_Printed;
};

/// Sends one `Msg` per archived job.
template <class Msg, const char* description>
class ArchiveChange final : public JobCommand {
public:
    using JobCommand::JobCommand;

    void Ask() override
    {
        for (const UID& job : m_Request.ids)
            m_App.Send(Msg::Create(job));
        LogStatus("Done sending " + String(description) + " job messages");
        m_App.Finish();
    }
};

constexpr char k_Revive[] = "revive";
constexpr char k_DeleteArchive[] = "delete archive";

}

const CommandFactory k_NewArchived = NewCommand<ArchivedCommand>;
const CommandFactory k_NewRevive = NewCommand<ArchiveChange<ReviveJobMsg, k_Revive>>;
const CommandFactory k_NewDeleteArchive = NewCommand<ArchiveChange<DeleteZjobMsg, k_DeleteArchive>>;

}
