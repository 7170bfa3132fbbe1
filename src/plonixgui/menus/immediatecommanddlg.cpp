#include "menus/immediatecommanddlg.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/commandarguments.h>
#include <plonix/job.h>
#include <plonix/machinemessages.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <wx/openwindows.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcombobox.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/process.h>

#include "farm/engineinfo.h"
#include "farm/jobinfo.h"
#include "jobs/storeditems.h"
#include "lists/questions.h"
#include "lists/selection.h"
#include "settings/optionform.h"

namespace plonix {
namespace {

constexpr const char* o_History = "History";
constexpr unsigned k_MaxCommands = 20;

const char* Plural(size_t count)
{
    return count == 1 ? "" : "s";
}

void RunForJob(const String& command, const Job& job)
{
    Process process(Process::k_ShowWindow);
    process.Start(ExpandArguments(
        command, [&job](const String& text) { return job.FormatStringWithParameters(text); }));
}

void RunForJobs(const String& command, const vector<std::shared_ptr<const Job>>& jobs,
                wxWindow* dialog)
{
    if (!ConfirmManyRuns(jobs.size(), ToWx(command), dialog) || !ConfirmProducts(dialog))
        return;

    LogInfo(SFormat("Executing command for %zu Job%s: ", jobs.size(), Plural(jobs.size()))
            + command);
    vector<String> failures;
    for (const auto& job : jobs) {
        try {
            RunForJob(command, *job);
        } catch (const Exception& e) {
            failures.push_back(job->Name() + ": " + ReasonOf(e));
        }
    }
    if (!failures.empty()) {
        wxPlonixMessageBox(wxString::Format(_("The command failed for %zu of %zu jobs:"),
                                            failures.size(), jobs.size())
                               + "\n\n" + ToWx(failures[0]),
                           /*key=*/String(), dialog);
    }
}

void SendCommand(const String& command, const set<UID>& targets)
{
    const auto message = ExecuteCommandMsg::Create();
    message->m_IDs = targets;
    message->m_Command = command;
    Messenger::Send(message);
}

wxString DescribeEngines(const vector<String>& names)
{
    const wxString first = ToWx(names[0]);
    switch (names.size()) {
    case 1: return first;
    case 2: return first + _(" and ") + ToWx(names[1]);
    default: return first + wxString::Format(_(" and %zu other Engines"), names.size() - 1);
    }
}

}

ImmediateCommandDlg::ImmediateCommandDlg(Target target)
    : wxPlonixDlg(nullptr, target.title, target.name, /*modal=*/false),
      m_Target(std::move(target))
{
    wxBoxSizer* const sizer = StartControls();
    sizer->Add(NewStatic(m_Target.prompt), wxSizerFlags().Centre().Border(wxALL, 10));
    m_Command = new wxpComboBox(this, wxID_ANY, "", wxDefaultPosition, wxSize(280, -1));
    m_Command->SetToolTip(_("Enter a command"));
    sizer->Add(m_Command, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, 10));
    auto* const execute = new wxpButton(this, wxID_ANY, _("Execute"));
    execute->SetDefault();
    execute->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { Execute(); });
    auto* const buttons = new wxBoxSizer(wxHORIZONTAL);
    buttons->Add(execute);
    buttons->AddSpacer(5);
    buttons->Add(new wxpButton(this, wxID_CANCEL, _("Close"))); // also for Escape
    sizer->Add(buttons, wxSizerFlags().Right().Border(wxALL, 10));

    const String history = PlonixApp::GetOptions().GetValue(m_Target.name, o_History, String());
    for (const String& command : SplitItems(history))
        m_Command->Append(ToWx(command));
    if (m_Command->GetCount() > 0)
        m_Command->SetValue(m_Command->GetString(0));
    Show();
    wxOpenUserWindow(this, "Execute Command");
}

void ImmediateCommandDlg::Execute()
{
    const wxString command = m_Command->GetValue();
    if (command.empty())
        return;
    // Otherwise the command would wait, and run once for each click when the master is back.
    if (m_Target.needsMaster && !ConfirmConnected(this))
        return;

    if (const int known = m_Command->FindString(command, /*caseSensitive=*/true);
        known != wxNOT_FOUND)
        m_Command->Delete(known);
    m_Command->Insert(command, 0);
    m_Command->SetValue(command);
    if (m_Command->GetCount() > k_MaxCommands)
        m_Command->Delete(k_MaxCommands);
    vector<String> commands;
    for (const wxString& remembered : m_Command->GetStrings())
        commands.push_back(FromWx(remembered));
    PlonixApp::GetOptions().SetValue(m_Target.name, o_History, StringsToString(commands));

    m_Target.run(FromWx(command), this);
}

void ImmediateCommandDlg::OpenForJobs()
{
    vector<std::shared_ptr<const Job>> jobs;
    OperateOnJobs(JobChoice::Changeable,
                  [&jobs](const std::shared_ptr<JobInfo>& job) { jobs.push_back(job->GetJob()); });
    if (jobs.empty())
        return;

    wxString prompt = wxString::Format(_("Enter the command to run for %zu job"), jobs.size());
    prompt += jobs.size() == 1 ? ":\n" + ToWx(jobs[0]->Name()) : wxString("s");
    new ImmediateCommandDlg({.title = _("Execute Job Command"),
                             .name = "Job Command",
                             .prompt = prompt,
                             .run = [jobs](const String& command,
                                           wxWindow* dialog) { RunForJobs(command, jobs, dialog); },
                             .needsMaster = false});
}

void ImmediateCommandDlg::OpenForEngines()
{
    set<UID> engines;
    vector<String> names;
    OperateOnEngines([&](const std::shared_ptr<EngineInfo>& engine) {
        engines.insert(engine->ID());
        names.push_back(engine->Name());
    });
    if (engines.empty())
        return;

    new ImmediateCommandDlg({.title = _("Execute Engine Command"),
                             .name = "Execute Command",
                             .prompt = _("Enter the command to run on ") + DescribeEngines(names),
                             .run = [engines](const String& command, wxWindow*) {
                                 LogInfo(SFormat("Sending command to %zu Engine%s: ",
                                                 engines.size(), Plural(engines.size()))
                                         + command);
                                 SendCommand(command, engines);
                             }});
}

void ImmediateCommandDlg::OpenForMaster()
{
    new ImmediateCommandDlg({.title = _("Execute Master Command"),
                             .name = "Master Command",
                             .prompt = _("Enter the command to run on ") + _("the Master"),
                             .run = [](const String& command, wxWindow*) {
                                 LogInfo("Sending command to Master: " + command);
                                 SendCommand(command, {UID::Null});
                             }});
}

}
