#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/uid.h>

class wxString;
class wxWindow;

/// The windows that code in lower directories opens, and what it asks of the main window. Each
/// function is defined next to the window that it opens. For the GUI thread only.
namespace plonix {
using namespace zelk;

class Engine;
class Job;
class JobInfo;
class ViewManager;
struct WorkInfo;

// Jobs

void OpenNewJob();
/// Opens a new job with the values of `job`.
void OpenJobCopy(const std::shared_ptr<const Job>& job);
void OpenJobEditor(const std::shared_ptr<Job>& job);
/// Submits the jobs in the file, or opens a window for each. Shows why a file cannot be read.
void LoadJobFile(const Path& file, bool submit);

// History and charts

enum class ChartKind { Histogram, HeatMap, WorkChart };

void OpenJobHistory(const std::shared_ptr<JobInfo>& job);
void OpenJobChart(const std::shared_ptr<JobInfo>& job, ChartKind kind);

// Output and logs

/// Follows the output of a running unit. `command` is the command of its product that connects to
/// the output.
void OpenWorkOutput(const std::shared_ptr<WorkInfo>& work, const String& command);
/// Shows the output that an engine has stored for one try of a unit. `job` may be null.
void OpenRunOutput(const std::shared_ptr<JobInfo>& job, const String& unit, const UID& engine,
                   const UID& share, bool isRunning);
/// Follows a file on this machine.
void OpenLogFile(const wxString& title, const Path& file);
/// Shows a log file that another program shares. The null ID is the master's.
void OpenSharedLog(const wxString& title, const UID& peer, const UID& share);
void OpenReport(const wxString& title, const String& text);

// Machines

/// Starts the user's remote viewer. Tells the user if that fails, or if the engine was removed and
/// `engine` is null. The parent of such messages defaults to the main window.
void VNCToEngine(const std::shared_ptr<const Engine>& engine, wxWindow* parent = nullptr);

// The main window

/// Rebuilds menus and toolbar as soon as no menu and no modal dialog is open.
void RebuildMenus();

/// The parts that the user can hide. The options remember that.
enum class WindowPart { InfoPane, Toolbar, StatusBar };
bool IsShown(WindowPart part);
void Show(WindowPart part, bool show);

/// Null before the main window exists.
ViewManager* GetViewManager();

/// Steps through the earlier selections in the lists: -1 is back, 1 is forward.
bool CanStepSelection(int direction);
void StepSelection(int direction);

/// Disconnects from the master and searches for it again. Ends engine mode.
void Reconnect();
/// Disconnects, so that this machine only renders.
void EnterEngineMode();
/// The user is active, so engine mode is entered later.
void RestartEngineModeTimeout();

}
