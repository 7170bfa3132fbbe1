#include <wx/wxplonixapp.h>

#include <langinfo.h>

#include <clocale>

#include <wx/apptrait.h>
#include <wx/msgdlg.h>
#include <wx/tooltip.h>
#include <wx/translation.h>

#include <plonix/clientmessages.h>
#include <plonix/renderjob.h>
#include <plonix/serverusage.h>
#include <wx/windowhelpers.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/applicationqueries.h>
#include <zelk/calltrace.h>
#include <zelk/console.h>
#include <zelk/format.h>
#include <zelk/heap.h>
#include <zelk/libstatic.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "app/gtksettings.h"
#include "app/messagebridge.h"
#include "app/wxplonixexecutable.h"
#include "app/wxplonixlog.h"
#include "dialogs/modaldialogs.h"
#include "look/wxprenderer.h"

namespace plonix {
namespace {

/// Numbers in files and messages always have a decimal point.
void SetLocale()
{
    setlocale(LC_ALL, "");
    setlocale(LC_NUMERIC, "C");
    if (String(nl_langinfo(CODESET)) != "UTF-8")
        setlocale(LC_CTYPE, "C.UTF-8");
}

void LoadTranslations()
{
    wxTranslations::Set(new wxTranslations); // which the toolkit deletes
    wxTranslations::Get()->AddStdCatalog();
}

void SetUpTooltips()
{
    wxToolTip::Enable(true);
    wxToolTip::SetAutoPop(10000);
    wxToolTip::SetDelay(330);
    wxToolTip::SetReshow(0);
}

struct Traits final : wxGUIAppTraits {
    wxRendererNative* CreateRenderer() override { return new wxpRenderer; }
};

/// Ends the program if the user only asks it for something.
void AnswerWithoutDisplay(const CommandLine& commandLine, const char* usage)
{
    try {
        if (commandLine.HasSwitch("h") || commandLine.HasSwitch("-help"))
            stdOut.Put(String(usage) + k_ClientSwitchesUsage);
        else if (!AnswerQuery(commandLine))
            return;
    } catch (const std::exception& e) {
        Executable::StartFailed(e);
    }
    EndProgram(Executable::GetExecutable()->ReturnCode());
}

void CenterActiveWindow(wxKeyEvent& event)
{
    if (event.GetKeyCode() != 'C' || !event.ControlDown() || !event.ShiftDown())
        return event.Skip();
    wxWindow* focused = dynamic_cast<wxWindow*>(event.GetEventObject());
    if (wxWindow* window = focused ? wxGetTopLevelParent(focused) : wxTheApp->GetTopWindow())
        window->Centre(wxBOTH | wxCENTRE_ON_SCREEN);
}

/// Returns null if the user is working in the main window or in another program.
wxWindow* ActiveDialog()
{
    for (wxWindow* window : wxTopLevelWindows) {
        auto* const dialog = dynamic_cast<wxPlonixDlg*>(window);
        if (dialog && dialog->IsShown() && dialog->IsActive())
            return dialog;
    }
    return nullptr;
}

}

wxDEFINE_EVENT(wxPLONIX_CONNECT_EVENT, wxCommandEvent);
wxDEFINE_EVENT(wxPLONIX_DISCONNECT_EVENT, wxCommandEvent);

std::atomic<bool> wxPlonixApp::s_MessageProcessing = true;

wxPlonixApp::wxPlonixApp()
    : m_Executable(std::make_unique<wxPlonixExecutable>(this)),
      m_Bridge(std::make_unique<MessageBridge>(*this))
{
    ChooseGTKBackend();
    SetLocale();
    RenderJob::SetExploreFolder(wxExploreFolder);
}

wxPlonixApp::~wxPlonixApp()
{
    DisconnectAll();
}

void wxPlonixApp::EnableMessageProcessing()
{
    s_MessageProcessing = true;
    wxWakeUpIdle();
}

wxAppTraits* wxPlonixApp::CreateTraits()
{
    return new Traits;
}

bool wxPlonixApp::OnInit()
{
    _CallEntry here;

    GTKAllowDiagnosticsControl();
    GTKSuppressDiagnostics(); // GTK warns about sizes that do not matter
    AdjustGTKSettings();
    SetLostDisplayHandler([] {
        LogSystem("The display has disappeared");
        static_cast<wxPlonixApp*>(wxTheApp)->OnLostDisplay();
        EndProgram(1);
    });
    LoadTranslations();
    delete wxLog::SetActiveTarget(new wxPlonixLog);
    wxLogStatus("Set wxLog to use Zelk Log");
    ModalDialogs::Get();

    ShutdownMsg::s_Signal.Connect(this, &wxPlonixApp::OnShutdownMsg);
    m_Bridge->Connect();
    Bind(wxEVT_IDLE, &MessageBridge::HandleMessages, m_Bridge.get());
    Bind(wxEVT_CHAR_HOOK, CenterActiveWindow);
    // Otherwise every message would make the toolkit update the state of every menu and toolbar item.
    wxUpdateUIEvent::SetUpdateInterval(100);

    if (!StartProgram()) {
        m_Executable->Stop();
        return false;
    }
    SetUpTooltips();
    RunStarted.Emit();
    return true;
}

bool wxPlonixApp::StartProgram()
{
    vector<String> arguments;
    for (int i = 0; i < argc; ++i)
        arguments.push_back(FromWx(argv[i]));
    vector<char*> pointers;
    for (String& argument : arguments)
        pointers.push_back(argument.GetBuffer(0));

    const OptionsFile::PauseAutoWrite pause(GetOptions());
    if (m_Executable->Start(argc, pointers.data()))
        return true;

    // A query such as "--version" also ends the program, before the libraries are started.
    const bool answeredQuery = !LibStatic::IsLibStarted() && m_Executable->ReturnCode() == 0;
    if (!answeredQuery) {
        Executable::Fail(1);
        if (m_ShowStartupFailure)
            ReportStartupFailure();
    }
    return false;
}

void wxPlonixApp::ReportStartupFailure()
{
    const wxString format = _(
        "%s (%s) failed to start:\n\nPlease check the following:\n1. Plonix is correctly installed "
        "and all libraries and modules are accessible\n\n2. The current user '%s' has permission "
        "to create and delete log files in the folder:\n%s\n\nCheck the startup log file for more "
        "information:\n%s");
    wxMessageBox(wxString::Format(format, ToWx(AppName()), argv[0],
                                  ToWx(Platform::GetCurrentUserName()), ToWx(LogDir()),
                                  ToWx(Log::s_GlobalLog->Filename())),
                 _("Startup Error"), wxOK | wxCENTRE);
}

int wxPlonixApp::OnRun()
{
    if (!m_Executable->Running()) // stopped during startup
        m_Executable->Signal(0);
    return wxApp::OnRun();
}

int wxPlonixApp::OnExit()
{
    _CallEntry here;

    RunFinished.Emit();
    {
        const OptionsFile::PauseAutoWrite pause(GetOptions());
        m_Executable->Stop();
    }
    DisconnectAll();
    return wxApp::OnExit();
}

void wxPlonixApp::OnShutdownMsg(const std::shared_ptr<ShutdownMsg>&)
{
    LogSystem("Received Shutdown request");
    m_Executable->Signal(0);
}

bool wxPlonixApp::RequestHasFailed(const String& reason)
{
    // A message handler must not open a dialog. Failures that arrive while one is reported wait for
    // the next box.
    m_FailedRequests.push_back(reason);
    if (m_FailedRequests.size() == 1)
        CallAfter(&wxPlonixApp::ReportFailedRequests);
    return false;
}

void wxPlonixApp::ReportFailedRequests()
{
    while (!m_FailedRequests.empty()) {
        const size_t count = m_FailedRequests.size();
        String text = "Master reports error:";
        for (const String& reason : m_FailedRequests)
            text += "\n" + reason;
        // Always shown: the master has not accepted a new job, or not all values of an edited one.
        // The keyboard then returns to the job's window, and not to the main window's commands.
        wxPlonixMessageBox(ToWx(text), /*key=*/k_Empty, ActiveDialog());
        m_FailedRequests.erase(m_FailedRequests.begin(), m_FailedRequests.begin() + count);
    }
}

// Exceptions. GTK's C code lies between the event loop and most event handlers, so they are handled
// where the toolkit catches them. The event loops and modal dialogs continue.

void wxPlonixApp::HandleException()
{
    const bool proceed = Exception::Current([this](const Exception* e) {
        if (OnException(e))
            return true;
        Executable::Fail(e ? e->OSError() : 0);
        return false;
    });
    if (!proceed)
        wxPlonixDlg::CloseAll([] { wxTheApp->ExitMainLoop(); });
}

bool wxPlonixApp::OnExceptionInMainLoop()
{
    HandleException();
    return true;
}

void wxPlonixApp::ProcessPendingEvents()
{
    for (;;) {
        try {
            return wxApp::ProcessPendingEvents();
        } catch (...) {
            HandleException();
        }
    }
}

bool wxPlonixApp::ProcessIdle()
{
    try {
        return wxApp::ProcessIdle();
    } catch (...) {
        HandleException();
        return true;
    }
}

void wxPlonixApp::OnAssertFailure(const wxChar* file, int line, const wxChar* function,
                                  const wxChar* condition, const wxChar* message)
{
    // The toolkit would show a modal box. Other threads also call this.
    LogError(SFormat("Assertion failed in %s, line %d, ", FromWx(file).c_str(), line)
             + FromWx(function) + ": " + FromWx(condition) + " " + FromWx(message));
}

void RunGraphicalProgram(int argc, char** argv, const char* usage, wxPlonixApp* (*create)())
{
    UseOneHeap();
    wxApp::SetInstance(create());
    AnswerWithoutDisplay(CommandLine(argc, argv), usage);
    if (!wxEntryStart(argc, argv)) {
        const String display = Platform::GetEnv("DISPLAY");
        stdErr.PutLine(display.Empty() ? "This program needs a display, but DISPLAY is not set."
                                       : "Cannot open the display " + display);
        EndProgram(1);
    }

    // The application object is never destroyed, because other threads may still use it.
    if (wxTheApp->CallOnInit()) {
        wxTheApp->OnRun();
        wxTheApp->OnExit();
    }
    EndProgram(Executable::GetExecutable()->ReturnCode());
}

}
