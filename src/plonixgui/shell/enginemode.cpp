#include "shell/enginemode.h"

#include <memory>

#include <plonix/components.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/namedpipe.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>

#include "farm/components.h"
#include "farm/refresh.h"
#include "farm/windows.h"
#include "shell/mainwindow.h"
#include "shell/selectiontracker.h"

namespace plonix {

namespace {

constexpr const char* o_Configuration = "Configuration";
constexpr const char* o_InEngineMode = "InEngineMode";
constexpr const char* o_WasTheMaster = "WasTheMaster";
constexpr const char* k_PipeName = "PlonixGui-EngineMode";

std::unique_ptr<NamedPipeServerThread> s_Pipe;

/// Called on the pipe thread.
void OnShutdownRequest(NamedPipe&)
{
    LogSystem("Received shutdown request from Engine Mode shutdown pipe");
    Executable::GetExecutable()->Signal(0);
}

/// The master's program keeps running on the machine that is the master, or was it.
void KeepOrStopMaster()
{
    OptionsFile& options = PlonixApp::GetOptions();
    if (Messenger::MasterID() == Platform::GetUniqueSystemID()) {
        options.SetValue(o_Configuration, o_WasTheMaster, true);
    } else if (options.GetValue(o_Configuration, o_WasTheMaster, false)) {
        LocalComponents::Start(Components::k_Master);
    } else {
        Components::Stop(Components::k_Master);
        options.ClearKey(o_Configuration, o_WasTheMaster);
    }
}

/// Tells the user why a step of entering engine mode has failed. The others are still taken.
template <class Step>
void Try(Step step)
{
    try {
        step();
    } catch (const Exception& e) {
        const wxString reason = ToWx(e.Message());
        MainWindow::Get()->CallAfter([reason] {
            wxPlonixMessageBox(_("Engine mode is incomplete:") + "\n\n" + reason, "EngineMode");
        });
    }
}

}

void EnterEngineMode()
{
    LogSystem("Entering Engine Mode...");
    LogStatus("To return to normal GUI operation, manually force a connect from the System menu");
    const OptionsFile::PauseAutoWrite pause(PlonixApp::GetOptions());
    PlonixApp::GetOptions().SetValue(o_Configuration, o_InEngineMode, true);
    MainWindow::Get()->ShowPane(MainWindow::Pane::EngineMode);

    Try(KeepOrStopMaster);
    Try([] { Components::Start(Components::k_Engine); });
    Messenger::Stop(/*sleeping=*/false, /*wait=*/false, /*restart=*/false);
    // The next connection creates new records, and the info pane would keep showing the old ones.
    MainWindow::Get()->GetSelectionTracker().Clear();
    ClearFarmData();
    Try([] {
        if (s_Pipe)
            return;
        LogStatus(SFormat("Listening for shutdown requests on: %s", k_PipeName));
        s_Pipe = std::make_unique<NamedPipeServerThread>(k_PipeName, OnShutdownRequest);
    });
}

void Reconnect()
{
    Messenger::Stop(/*sleeping=*/false, /*wait=*/false, /*restart=*/true);
    OptionsFile& options = PlonixApp::GetOptions();
    if (MainWindow::Get()->IsFirstRun() || options.GetValue(o_Configuration, o_WasTheMaster, false))
        LocalComponents::Start(Components::k_Master);
    options.SetValue(o_Configuration, o_InEngineMode, false);
    MainWindow::Get()->ShowPane(MainWindow::Pane::Searching);
    StopEngineModePipe();
}

void StopEngineModePipe()
{
    if (!s_Pipe)
        return;
    LogStatus(SFormat("No longer listening for shutdown requests on: %s", k_PipeName));
    s_Pipe.reset();
}

}
