#include "vivizu.h"

#include <wx/msgdlg.h>

#include <plonix/appevents.h>
#include <plonix/engine.h>
#include <wx/wxpstring.h>
#include <zelk/calltrace.h>
#include <zelk/commandline.h>
#include <zelk/file.h>
#include <zelk/log.h>
#include <zelk/singleinstancer.h>

#include "actionqueue.h"
#include "notification.h"
#include "vivizuwindow.h"

namespace plonix {
namespace {

constexpr const char* k_Settings = "Settings";
constexpr const char* k_Enabled = "Enabled";

SingleInstancer s_Instance;

}

Vivizu::Vivizu()
    : m_Farm([this](int event, auto& job) { ProcessNotifications(event, job); }),
      m_Notifications({.added = [this](auto& rule) { m_Window->AddItem(*rule); },
                       .removed = [this](int index) { m_Window->DeleteItem(index); },
                       .failed = [this](auto& problem) { ShowProblem(problem); }})
{
}

bool Vivizu::Startup(CommandLine& commandLine)
{
    _CallEntry here;

    if (!commandLine.HasSwitch("AllowMultiple")
        && !s_Instance.Create(File::GetUserDir() / "Vivizu.lock")) {
        ShowStartupFailure(false);
        // The client starts Vivizu each time it connects, without knowing that another one runs.
        if (commandLine.HasSwitch("ListenForShutdown")) {
            LogInfo("Another instance of Vivizu is already running");
            return false;
        }
        wxMessageBox(_("An instance of Vivizu is already running on this machine"),
                     _("Vivizu Cannot Start"), wxOK | wxCENTRE);
        return false;
    }

    MessengerConnectedEvt::AddHandler(this, &Vivizu::OnMessengerConnectedEvt);
    m_Farm.ConnectHandlers();
    if (!wxPlonixApp::Startup(commandLine))
        return false;

    m_Enabled = GetOptions().GetValue(k_Settings, k_Enabled, true);
    m_Window = new VivizuWindow(*this);
    SetTopWindow(m_Window);
    m_Notifications.Load();
    return true;
}

void Vivizu::Cleanup()
{
    _CallEntry here;

    // A file server that does not answer must not keep the program from ending.
    ActionQueue::Instance().Close(std::chrono::seconds(5));
    s_Instance.Release();
    m_Window = nullptr;
    m_Notifications.Clear();
    m_Farm.Clear();
    wxPlonixApp::Cleanup();
}

Engine Vivizu::GetEngineByID(const UID& id) const
{
    Engine engine;
    engine.SetName(id ? m_Farm.FindEngineName(id).value_or(id.ToString()) : "No Engine");
    return engine;
}

void Vivizu::OnMessengerConnectedEvt(MessengerConnectedEvt&)
{
    FarmMirror::Subscribe();
}

void Vivizu::OnConnectionProblem(const String& problem)
{
    // The window may not exist yet.
    CallAfter([this, problem] {
        if (m_Window)
            m_Window->ShowConnectionProblem(ToWx(problem));
    });
}

void Vivizu::ProcessNotifications(int event, const std::shared_ptr<Job>& job)
{
    if (m_Enabled)
        m_Notifications.Process(event, job, m_Farm);
}

void Vivizu::ToggleEnabled()
{
    m_Enabled = !m_Enabled;
    LogStatus(m_Enabled ? "Enabled global event processing" : "Disabled global event processing");
    m_Window->SetEnabled(m_Enabled);
    GetOptions().SetValue(k_Settings, k_Enabled, m_Enabled);
}

void Vivizu::ShowProblem(const String& problem)
{
    LogError(problem);
    // A full disk makes every change fail, and the caller may be a message handler.
    if (std::exchange(m_ShowingProblem, true))
        return;
    CallAfter([this, problem] {
        wxMessageBox(ToWx(problem), _("Error"), wxOK | wxCENTRE);
        m_ShowingProblem = false;
    });
}

}
