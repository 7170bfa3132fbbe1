#pragma once

#include "jobcommand.h"
#include "tools/toolapp.h"

namespace plonix {

struct PlonixAppStartupEvt;

/// The program Job, which applies one command to the farm's jobs.
class JobApp final : public ToolApp {
public:
    bool Startup(CommandLine& commandLine) override;

private:
    void OnPlonixAppStartupEvt(PlonixAppStartupEvt& event);
    void OnConnected(bool first) override;
    void ShowUsage();

    JobRequest m_Request;
    std::unique_ptr<JobCommand> m_Command;
};

}
