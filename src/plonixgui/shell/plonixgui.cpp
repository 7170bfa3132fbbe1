#include "shell/plonixgui.h"

#include <wx/gdicmn.h>
#include <wx/translation.h>

#include <plonix/appevents.h>
#include <plonix/clientmessages.h>
#include <plonix/components.h>
#include <plonix/dispatchmessages.h>
#include <plonix/engine.h>
#include <plonix/job.h>
#include <plonix/messenger.h>
#include <plonix/productmessages.h>
#include <plonix/settingmessages.h>
#include <wx/wxpstring.h>
#include <wx/wxtimed.h>
#include <zelk/calltrace.h>
#include <zelk/commandline.h>
#include <zelk/executable.h>
#include <zelk/platform.h>

#include "farm/components.h"
#include "farm/enginelist.h"
#include "farm/farmstatus.h"
#include "farm/historytimer.h"
#include "farm/joblist.h"
#include "farm/pools.h"
#include "farm/refresh.h"
#include "farm/watcher.h"
#include "farm/windows.h"
#include "jobs/repeatfile.h"
#include "shell/mainwindow.h"

namespace plonix {
namespace {

constexpr const char* o_Configuration = "Configuration";
constexpr const char* o_Version = "Version";
constexpr const char* o_InEngineMode = "InEngineMode";

/// Two thirds of the screen. On a small one, more, because the toolbar and the info pane need it.
wxSize InitialWindowSize()
{
    const wxSize screen = wxGetClientDisplayRect().GetSize();
    wxSize size = screen * 2 / 3;
    size.IncTo(wxSize(1200, 750));
    size.DecTo(screen * 9 / 10);
    return size;
}

}

/// What the client does every 250 ms, besides its windows.
class PlonixGui::Ticker : public wxTimed {
public:
    explicit Ticker(PlonixGui& app) : m_App(app) {}

    void OnTimer() override
    {
        HistoryTimer::OnTimer(Time::CurrentTime());
        JobWatcher::UpdateMarked();
        EngineWatcher::UpdateMarked();
        // An open menu shows its help in the status bar, and restores the old text when it closes.
        if (m_App.m_MainWindow && !wxPlonixFrame::IsMenuOpen() && FarmStatus::Update())
            m_App.m_MainWindow->UpdateStatusBar();
    }

private:
    PlonixGui& m_App;
};

PlonixGui::PlonixGui() = default;
PlonixGui::~PlonixGui() = default;

bool PlonixGui::Startup(CommandLine& commandLine)
{
    _CallEntry here;

    m_FarmHandlers = std::make_unique<FarmMessageHandlers>(RebuildMenus);
    PlonixAppStartupEvt::AddHandler(this, &PlonixGui::OnPlonixAppStartupEvt);
    EndProductsMsg::s_Signal.Connect(this, [this](auto&) { OnProductsReceived(); });
    MasterDefaultStartupMsg::s_Signal.Connect(this, [](auto& message) {
        LocalComponents::SetMasterRequest(message);
        RestartEngineModeTimeout();
    });
    // It carries the master's timeout of the engine mode.
    MasterInfoMsg::s_Signal.Connect(this, [](auto&) { RestartEngineModeTimeout(); });
    DispatchResultMsg::s_Signal.Connect(
        this, [](auto& message) { OpenReport(_("Dispatch Report"), message->m_Text); });
    Bind(wxPLONIX_CONNECT_EVENT, &PlonixGui::OnConnected, this);
    Bind(wxPLONIX_DISCONNECT_EVENT, &PlonixGui::OnDisconnected, this);

    m_Ticker = std::make_unique<Ticker>(*this);
    return wxPlonixApp::Startup(commandLine);
}

void PlonixGui::Cleanup()
{
    _CallEntry here;

    m_Ticker.reset();
    LocalComponents::StopAll();
    wxPlonixApp::Cleanup();
    m_FarmHandlers.reset();
    ClearFarmData();
}

void PlonixGui::OnLostDisplay()
{
    // The farm may need the master.
    if (Components::DidStart(Components::k_Engine))
        LocalComponents::Stop(Components::k_Engine);
}

void PlonixGui::OnPlonixAppStartupEvt(PlonixAppStartupEvt& event)
{
    if (!event.success)
        return;
    _CallEntry here;

    OptionsFile& options = GetOptions();
    const bool isFirstRun = options.GetValue(o_Configuration, o_Version, 0) == 0;
    m_MainWindow = new MainWindow(_("Plonix"), InitialWindowSize());
    if (isFirstRun)
        m_MainWindow->SetFirstRun();
    m_MainWindow->Show();
    SetTopWindow(m_MainWindow);

    const OptionsFile::PauseAutoWrite pause(options);
    const bool inEngineMode = options.GetValue(o_Configuration, o_InEngineMode, false)
        || (isFirstRun && LooksLikeRenderNode(Platform::GetComputerName()));
    if (inEngineMode) {
        EnterEngineMode();
        event.commandLine.AddSwitch("DisableMessenger");
    }
    LocalComponents::StartAll(/*onlyTools=*/inEngineMode);
    options.SetValue(o_Configuration, o_Version, k_PlonixVersion);

    RepeatFile::Get().LoadJobs();
    RepeatFile::Get().SetRepeatCount(options.GetValue(o_Configuration, "RepeatCount", uint64{20}));
}

void PlonixGui::OnConnected(wxCommandEvent& event)
{
    event.Skip();
    if (!Executable::GetExecutable()->Running())
        return;
    Refresh::OnConnected();
    FarmStatus::MarkChanged(FarmStatus::All); // an empty farm reports nothing
    RestartEngineModeTimeout();
    m_MainWindow->UpdateStatusBar();
    RebuildMenus();
}

void PlonixGui::OnProductsReceived()
{
    // Without products, the views' filters cannot evaluate the jobs.
    if (m_MainWindow->GetPane() == MainWindow::Pane::Searching && Messenger::IsConnected())
        m_MainWindow->ShowPane(MainWindow::Pane::Farm);
}

void PlonixGui::OnDisconnected(wxCommandEvent& event)
{
    event.Skip();
    Refresh::OnDisconnected();
    FarmStatus::Clear();
    if (m_MainWindow->GetPane() == MainWindow::Pane::Farm)
        m_MainWindow->ShowPane(MainWindow::Pane::Searching);
    m_MainWindow->UpdateStatusBar();
    RebuildMenus();
}

void PlonixGui::OnConnectionProblem(const String& problem)
{
    CallAfter([this, problem] {
        if (m_MainWindow)
            m_MainWindow->ShowConnectionProblem(ToWx(problem));
    });
}

std::shared_ptr<Job> PlonixGui::GetJobByID(const UID& id) const
{
    return JobList::GetJobA(id);
}

vector<UID> PlonixGui::GetAllJobs() const
{
    return JobList::GetAllJobs();
}

Engine PlonixGui::GetEngineByID(const UID& id) const
{
    const std::shared_ptr<const Engine> engine = EngineList::GetSharedEngine(id);
    return engine ? *engine : wxPlonixApp::GetEngineByID(id);
}

vector<Engine> PlonixGui::GetAllEngines() const
{
    vector<Engine> engines;
    for (const std::shared_ptr<const Engine>& engine : EngineList::GetSharedEngines())
        engines.push_back(*engine);
    return engines;
}

String PlonixGui::GetPoolName(const UID& id) const
{
    return plonix::GetPoolName(id);
}

}
