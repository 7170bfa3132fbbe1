#pragma once

#include "commands.h"

/// The commands that ask the master a second question about each selected engine.
namespace plonix {

std::unique_ptr<FollowUp> StartHistory(ToolApp& app, const EngineRequest& request,
                                       const SelectedEngines& engines);
std::unique_ptr<FollowUp> StartDispatchLog(ToolApp& app, const EngineRequest& request,
                                           const SelectedEngines& engines);

}
