#pragma once

#include <plonix/event.h>
#include <plonix/plonixclientexecutable.h>
#include <zelk/singleinstancer.h>

#include "farmqueries.h"
#include "periodicchecks.h"
#include "role/rolemachine.h"

namespace plonix {

struct PlonixAppStartupEvt;

/// The master has started, but has no role and no data yet.
struct MasterStartupEvt : EventType<MasterStartupEvt, "6f1c7a52-93d4-4b0e-8a67-d2c54e0b19f3"> {};

/// The master program: its startup, its main loop and its end.
class PlonixMaster final : public FarmQueries<PlonixClientExecutable> {
public:
    bool Startup(CommandLine& commandLine) override;
    bool Execute() override;
    void Cleanup() override;
    bool OnException(const Exception* e) override;
    int Signal(int level) override;

    /// True from the moment that a primary answers, before the main thread has changed the role.
    bool IsAMirror() const override { return FarmQueries::IsAMirror() || IsConnected(); }
    /// The master submits jobs to itself, and a refusal must not stop it.
    bool RequestHasFailed(const String&) override { return false; }

private:
    void SetLogDir(CommandLine& commandLine) override;
    String OptionsFilename() const override;

    bool StartServer(CommandLine& commandLine);
    /// Runs when the options have been read, before the messenger starts.
    void CreateFarm(PlonixAppStartupEvt& event);
    void ReportFarmStatistics(FILE* out);
    /// Retries failed writes and releases free memory, if that is due.
    void DoMaintenance(RoleMachine::TimePoint now);
    void WaitForNextTurn();

    bool m_AllowMultiple = false;
    SingleInstancer m_InstanceLock;
    NetworkHost m_Host{*this};
    std::optional<RoleMachine> m_Roles;
    std::optional<PeriodicChecks> m_Checks;
    RoleMachine::TimePoint m_NextMaintenance;
    unsigned int m_Exceptions = 0; // since the last complete turn
};

}
