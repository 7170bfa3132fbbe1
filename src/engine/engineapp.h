#pragma once

#include "tools/toolapp.h"

namespace plonix {

class ConsoleRun;
class EngineService;
struct PlonixAppStartupEvt;

/// The program Engine, which lists and changes render nodes. It either runs one command line or,
/// started with "-Service", is the engine control service.
class EngineApp final : public ToolApp {
public:
    EngineApp();
    ~EngineApp() override;

    bool Startup(CommandLine& commandLine) override;
    bool Execute() override;
    void Cleanup() override;
    /// The service continues.
    bool OnException(const Exception* e) override;

private:
    void SetLogDir(CommandLine& commandLine) override;
    void OnConnected(bool first) override;
    void OnUnsentMessages(size_t count) override;

    void OnPlonixAppStartupEvt(PlonixAppStartupEvt& event);
    /// Returns false if there is nothing left to do, because of an error or the service.
    bool StartConsoleRun(const CommandLine& commandLine);

    CommandLine m_FullCommandLine; // the base class has a masked copy

    // While the main loop runs, exactly one of these exists.
    std::unique_ptr<ConsoleRun> m_ConsoleRun;
    std::unique_ptr<EngineService> m_Service;
};

}
