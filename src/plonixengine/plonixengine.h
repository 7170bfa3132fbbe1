#pragma once

#include <optional>

#include <plonix/clock.h>
#include <plonix/infoserver.h>
#include <plonix/plonixclientexecutable.h>
#include <zelk/singleinstancer.h>

#include "cleanupthread.h"
#include "diskspacecheck.h"
#include "enginecommands.h"
#include "enginehandlers.h"
#include "enginerecord.h"
#include "jobtable.h"
#include "statusline.h"
#include "workhandlers.h"
#include "workthreads.h"

namespace plonix {

struct MachineCommandEvt;
struct PlonixAppStartupEvt;

/// The program that runs on every render node. It reports its machine to the master as an engine,
/// and runs the units of work that it is sent.
///
/// With "-AllowMultiple" several workers can share a machine, each as an engine with a random ID.
class PlonixEngine final : public PlonixClientExecutable {
public:
    PlonixEngine();

    bool Startup(CommandLine& commandLine) override;
    bool Execute() override;
    void Cleanup() override;

    bool IsAnEngine() const override { return true; }
    std::shared_ptr<Job> GetJobByID(const UID& id) const override;
    vector<UID> GetAllJobs() const override { return m_Jobs.IDs(); }
    Engine GetEngineByID(const UID& id) const override;
    vector<Engine> GetAllEngines() const override;
    String GetClientName() const override;
    void OnConnectionProblem(const String& problem) override;

protected:
    void SetLogDir(CommandLine& commandLine) override;
    String OptionsFilename() const override { return "EngineOverrides.ini"; }

private:
    /// Returns false if another worker is running.
    bool ClaimMachine(const CommandLine& commandLine);
    void ConnectEvents();
    void OnPlonixAppStartupEvt(PlonixAppStartupEvt& event);
    void InitializeEngine();
    void StartInfoServer();
    void ShowBanner() const;

    void OnConnected();
    void OnDisconnected();
    void OnMachineMessage(MachineCommandEvt& event);
    void DiscardWorkFromBeforeStandby();
    void RestartMessengerAfterStandby();

    MasterLink m_Master;
    EngineRecord m_Engine{m_Master};
    JobTable m_Jobs;
    WorkThreads m_Threads{m_Engine, m_Master};
    WorkHandlers m_WorkHandlers{m_Jobs, m_Threads};
    StatusLine m_StatusLine;
    SingleInstancer m_SingleInstance;

    // These are created during the startup.
    std::unique_ptr<CleanupThread> m_CleanupThread;
    std::optional<EngineHandlers> m_EngineHandlers;
    std::optional<EngineCommands> m_EngineCommands;
    std::optional<DiskSpaceCheck> m_DiskSpaceCheck;
    std::optional<InfoServer> m_InfoServer;

    /// When to start a stopped messenger again. Whichever clock arrives first counts: the steady
    /// clock stands still while the machine sleeps, and the date can be set back.
    Guarded<std::optional<Moment>> m_StandbyDeadline;
    std::chrono::steady_clock::time_point m_NextHeapRelease;
    bool m_Started = false;
};

}
