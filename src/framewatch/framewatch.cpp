#include "framewatch.h"

#include <wx/msgdlg.h>

#include <plonix/appevents.h>
#include <plonix/clienttype.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/productmanager.h>
#include <plonix/productmessages.h>
#include <plonix/rendernames.h>
#include <plonix/secrets.h>
#include <wx/wxpstring.h>
#include <zelk/commandline.h>
#include <zelk/log.h>

namespace plonix {
namespace {

constexpr const char* k_ClientName = "PlonixGui";

/// Viewers and other programs are configured in the graphical client.
void CopyProductOptions()
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile client(String(k_ClientName) + ".ini");
    const IniFile::SetNotify quiet(&options, /*notify=*/false);
    for (const UID& type : ProductManager::ListUsableProducts()) {
        const String section = type.ToString();
        options.CopySection(client, section);
        // This program would write them to its own file.
        for (const auto& [key, value] : client.GetSection(section)) {
            if (IsSecret(key, JobFactory::GetProduct(type).get()))
                options.ClearKey(section, key);
        }
    }
}

}

bool Framewatch::Startup(CommandLine& commandLine)
{
    _CallEntry here;

    PlonixAppStartupEvt::AddHandler(this, &Framewatch::OnPlonixAppStartupEvt);
    MessengerConnectedEvt::AddHandler(this, &Framewatch::OnMessengerConnectedEvt);
    EndProductsMsg::s_Signal.Connect(this, &Framewatch::OnEndProductsMsg);
    JobMsg::s_Signal.Connect(this, &Framewatch::OnJobMsg);
    FinishedJobMsg::s_Signal.Connect(this, &Framewatch::OnFinishedJobMsg);
    JobParameterMsg::s_Signal.Connect(this, &Framewatch::OnJobParameterMsg);
    DeleteJobMsg::s_Signal.Connect(this, &Framewatch::OnDeleteJobMsg);
    EndJobInfoMsg::s_Signal.Connect(this, &Framewatch::OnEndJobInfoMsg);
    StartedWorkMsg::s_Signal.Connect(this, [this](auto& message) { m_Job.Update(*message); });

    Messenger::SetClientInfo(UID(/*generate=*/true), k_MinimalClient);
    return wxPlonixApp::Startup(commandLine);
}

void Framewatch::OnPlonixAppStartupEvt(PlonixAppStartupEvt& event)
{
    if (!event.success)
        return;

    const String argument = event.commandLine.GetArgument(nullptr, 0);
    LogInfo("Command line specified: " + argument);
    UID id;
    if (!id.FromString(argument)) {
        LogFatal("Incorrect usage: No Job ID supplied\n\nUsage: Framewatch <JobID>\n");
        wxMessageBox(_("You must supply a Job ID to start Framewatch"), _("Error"),
                     wxOK | wxCENTRE);
        ShowStartupFailure(false);
        event.success = false;
        return;
    }
    m_Job = WatchedJob(id);
    m_MainWindow = new MainWindow(m_Job);
    m_WindowRef.emplace(m_MainWindow);
    SetTopWindow(m_MainWindow);
}

void Framewatch::Cleanup()
{
    _CallEntry here;

    m_Job.Disconnect();
    wxPlonixApp::Cleanup();
}

String Framewatch::OptionsFilename() const
{
    list<Path> directories = File::GetAltPaths();
    for (auto directory = directories.begin(); directory != directories.end(); ++directory) {
        if (!directory->Contains(AppName()))
            continue;
        Path client = *directory;
        client.Replace(AppName(), k_ClientName);
        directory = directories.insert(std::next(directory), client);
    }
    File::SetAltPaths(directories);
    return wxPlonixApp::OptionsFilename();
}

void Framewatch::OnMessengerConnectedEvt(MessengerConnectedEvt&)
{
    LogInfo("Requesting Job: " + m_Job.ID().ToString());
    const auto follow = FollowJobMsg::Create();
    follow->AddID(m_Job.ID());
    Messenger::Send(follow);
    const auto request = GetJobInfoMsg::Create();
    request->AddID(m_Job.ID());
    Messenger::Send(request);
}

void Framewatch::OnConnectionProblem(const String& problem)
{
    CallInWindow(*m_WindowRef, [this, problem] { m_MainWindow->SetConnectionProblem(problem); });
}

void Framewatch::OnEndProductsMsg(const std::shared_ptr<EndProductsMsg>&)
{
    CopyProductOptions();
}

void Framewatch::OnJobMsg(const std::shared_ptr<JobMsg>& message)
{
    ShowJob(m_Job.Update(*message));
    String formats;
    if (m_Job && !m_Job.Get()->GetParameter(p_ImageFormat, formats))
        NoImageFormat();
}

void Framewatch::OnJobParameterMsg(const std::shared_ptr<JobParameterMsg>& message)
{
    ShowJob(m_Job.Update(*message));
}

void Framewatch::OnDeleteJobMsg(const std::shared_ptr<DeleteJobMsg>& message)
{
    if (m_Job.Delete(message->m_JobID))
        ShowJob({});
}

void Framewatch::OnEndJobInfoMsg(const std::shared_ptr<EndJobInfoMsg>&)
{
    if (m_MainWindow)
        m_MainWindow->OnProgressReported();
}

void Framewatch::ShowJob(WatchedJob::Change change)
{
    if (m_MainWindow)
        m_MainWindow->ShowJob(change);
}

void Framewatch::NoImageFormat()
{
    if (!m_MainWindow || std::exchange(m_NoImageFormatShown, true))
        return;

    const Job& job = *m_Job.Get();
    const String text =
        "Job '" + job.Name() + "' reports no image formats parameter (" + job.TypeString() + ")";
    LogError(text);
    m_MainWindow->CallAfter(
        [this, text] { wxMessageBox(ToWx(text), _("Framewatch"), wxOK | wxCENTRE, m_MainWindow); });
}

}
