#pragma once

#include <wx/wxplonixapp.h>

#include "farmmirror.h"
#include "notificationlist.h"

namespace plonix {

class VivizuWindow;
struct MessengerConnectedEvt;

/// Tells the user what happens to the farm's jobs, and runs the user's rules.
class Vivizu : public wxPlonixApp {
public:
    Vivizu();

    bool Startup(CommandLine& commandLine) override;
    void Cleanup() override;

    std::shared_ptr<Job> GetJobByID(const UID& id) const override { return m_Farm.FindJob(id); }
    /// The result has only a name.
    Engine GetEngineByID(const UID& id) const override;
    vector<UID> GetAllJobs() const override { return m_Farm.GetAllJobs(); }

    void OnConnectionProblem(const String& problem) override;

    VivizuWindow& Window() { return *m_Window; }
    NotificationList& Notifications() { return m_Notifications; }
    /// While this is false, events do not reach the rules.
    bool IsEnabled() const { return m_Enabled; }
    void ToggleEnabled();

private:
    void OnMessengerConnectedEvt(MessengerConnectedEvt& event);
    void ProcessNotifications(int event, const std::shared_ptr<Job>& job);
    void ShowProblem(const String& problem);

    bool m_Enabled = false;
    bool m_ShowingProblem = false;
    VivizuWindow* m_Window = nullptr; // owned by the toolkit
    FarmMirror m_Farm;
    NotificationList m_Notifications;
};

}
