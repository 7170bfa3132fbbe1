#pragma once

#include <optional>

#include <wx/weakref.h>

#include <wx/runlater.h>
#include <wx/wxplonixapp.h>

#include "mainwindow.h"

namespace plonix {

class EndJobInfoMsg;
class EndProductsMsg;
struct MessengerConnectedEvt;
struct PlonixAppStartupEvt;

/// Finds the missing and damaged frames of one job, whose ID is the program's first argument.
class Framewatch : public wxPlonixApp {
public:
    bool Startup(CommandLine& commandLine) override;
    void Cleanup() override;
    void OnConnectionProblem(const String& problem) override;
    /// The master also reports how the job's units of work end, which is of no interest here.
    void OnUnhandledMessage(const std::shared_ptr<Message>&) override {}

protected:
    /// Also lets the program find the options of the graphical client.
    String OptionsFilename() const override;

private:
    void OnPlonixAppStartupEvt(PlonixAppStartupEvt& event);
    void OnMessengerConnectedEvt(MessengerConnectedEvt& event);
    void OnEndProductsMsg(const std::shared_ptr<EndProductsMsg>& message);
    void OnJobMsg(const std::shared_ptr<JobMsg>& message);
    void OnFinishedJobMsg(const std::shared_ptr<FinishedJobMsg>& message) { OnJobMsg(message); }
    void OnJobParameterMsg(const std::shared_ptr<JobParameterMsg>& message);
    void OnDeleteJobMsg(const std::shared_ptr<DeleteJobMsg>& message);
    void OnEndJobInfoMsg(const std::shared_ptr<EndJobInfoMsg>& message);
    void ShowJob(WatchedJob::Change change);
    void NoImageFormat();

    WatchedJob m_Job;
    wxWeakRef<MainWindow> m_MainWindow;
    std::optional<WindowRef> m_WindowRef; // the same window, for the messenger's thread
    bool m_NoImageFormatShown = false;
};

}
