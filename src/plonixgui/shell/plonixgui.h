#pragma once

#include <wx/wxplonixapp.h>

#include "farm/messagehandlers.h"

namespace plonix {

class MainWindow;
struct PlonixAppStartupEvt;

/// The client's application object.
class PlonixGui final : public wxPlonixApp {
public:
    PlonixGui();
    ~PlonixGui() override;

    bool Startup(CommandLine& commandLine) override;
    void Cleanup() override;
    /// Shows the problem in the main window, which cannot connect.
    void OnConnectionProblem(const String& problem) override;

    // Any thread may call these.

    std::shared_ptr<Job> GetJobByID(const UID& id) const override;
    vector<UID> GetAllJobs() const override;
    Engine GetEngineByID(const UID& id) const override;
    vector<Engine> GetAllEngines() const override;
    String GetPoolName(const UID& id) const override;

private:
    void OnLostDisplay() override;
    void OnPlonixAppStartupEvt(PlonixAppStartupEvt& event);
    void OnConnected(wxCommandEvent& event);
    void OnProductsReceived();
    void OnDisconnected(wxCommandEvent& event);

    class Ticker;

    std::unique_ptr<FarmMessageHandlers> m_FarmHandlers;
    std::unique_ptr<Ticker> m_Ticker;
    MainWindow* m_MainWindow = nullptr;
};

}
