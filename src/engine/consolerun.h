#pragma once

#include "commands.h"

namespace plonix {

/// Carries out one request in the console program.
///
/// It collects the master's whole list of engines and only then acts, once. A list that a broken
/// connection cuts short is therefore simply requested again. Main thread only.
class ConsoleRun {
public:
    ConsoleRun(ToolApp& app, const EngineRequest& request);

    void OnConnected();
    void Poll();

private:
    void OnPools(const map<UID, String>& pools);
    void OnEndOfEngines();
    void Act(const SelectedEngines& engines);

    ToolApp& m_App;
    EngineRequest m_Request;
    EngineTable m_Engines;
    std::unique_ptr<FollowUp> m_FollowUp;
};

/// Asks the master for the default engine and then for all engines, with their options.
void RequestAllEngines(bool withWork);

/// Prints the refusal and, if it calls for that, the usage text. Ends the run.
void EndWithRefusal(ToolApp& app, const Refusal& refusal);

}
