#pragma once

#include <atomic>
#include <memory>

#include <wx/app.h>

#include <plonix/plonixclientapp.h>

namespace plonix {
using namespace zelk;

class MessageBridge;
class ShutdownMsg;
class wxPlonixExecutable;

/// Sent to the main window when the program has connected to the master or lost it. The messages of
/// a connection are handled between the two.
wxDECLARE_EVENT(wxPLONIX_CONNECT_EVENT, wxCommandEvent);
wxDECLARE_EVENT(wxPLONIX_DISCONNECT_EVENT, wxCommandEvent);

/// The base class of the graphical programs' application objects.
///
/// Override Startup to create the main window, and Cleanup. Both run on the GUI thread, as do all
/// message handlers: messages are handled in short slices while the GUI thread has no other events.
/// A handler must not open a dialog or wait. Do not start the ThreadPool, which would handle the
/// messages on its own threads.
///
/// The program ends when the main window has closed. A request to stop first cancels all dialogs and
/// then sends the main window a close event, which must not ask the user; see Executable::Running.
class wxPlonixApp : public wxApp, public PlonixClientApp {
public:
    wxPlonixApp();
    ~wxPlonixApp() override;

    using Application::GetAppName;

    /// Received messages wait while message processing is disabled.
    static void EnableMessageProcessing();
    static void DisableMessageProcessing() { s_MessageProcessing = false; }
    static bool IsMessageProcessingEnabled() { return s_MessageProcessing; }

    /// Shows the reason and lets the program continue.
    bool RequestHasFailed(const String& reason) override;

    bool OnInit() override;
    int OnRun() override;
    int OnExit() override;

protected:
    wxAppTraits* CreateTraits() override;
    /// Pass false if Startup fails and has already told the user why.
    void ShowStartupFailure(bool show) { m_ShowStartupFailure = show; }
    /// Called before the program ends because its display has disappeared, as it does at a logout.
    /// Must not use the toolkit.
    virtual void OnLostDisplay() {}

private:
    bool Execute() final { return false; } // the toolkit's event loop takes its place
    bool StartProgram();
    void ReportStartupFailure();
    void ReportFailedRequests();
    void OnShutdownMsg(const std::shared_ptr<ShutdownMsg>& message);

    void HandleException();
    bool OnExceptionInMainLoop() override;
    void ProcessPendingEvents() override;
    bool ProcessIdle() override;
    void OnAssertFailure(const wxChar* file, int line, const wxChar* function,
                         const wxChar* condition, const wxChar* message) override;

    const std::unique_ptr<wxPlonixExecutable> m_Executable;
    const std::unique_ptr<MessageBridge> m_Bridge;
    vector<String> m_FailedRequests; // not confirmed by the user yet
    bool m_ShowStartupFailure = true;
    static std::atomic<bool> s_MessageProcessing;
};

/// Runs a graphical program and ends the process. `create` returns the application object. "-h" prints
/// `usage`, followed by the switches that all programs have:
///
///     int main(int argc, char** argv)
///     {
///         plonix::RunGraphicalProgram(argc, argv, k_Usage,
///                                     []() -> plonix::wxPlonixApp* { return new GuiApp; });
///     }
[[noreturn]] void RunGraphicalProgram(int argc, char** argv, const char* usage,
                                      wxPlonixApp* (*create)());

}
