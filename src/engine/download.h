#pragma once

#include "commands.h"

/// The commands that copy a file from one engine to standard output.
namespace plonix {

std::unique_ptr<FollowUp> StartDownloadFile(ToolApp& app, const EngineRequest& request,
                                            const SelectedEngines& engines);
std::unique_ptr<FollowUp> StartFollowFile(ToolApp& app, const EngineRequest& request,
                                          const SelectedEngines& engines);
std::unique_ptr<FollowUp> StartDownloadLog(ToolApp& app, const EngineRequest& request,
                                           const SelectedEngines& engines);
std::unique_ptr<FollowUp> StartFollowLog(ToolApp& app, const EngineRequest& request,
                                         const SelectedEngines& engines);

Refusal RefuseSeveralDownloads();

}
