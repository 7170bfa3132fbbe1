#pragma once

#include "commands.h"

/// The commands that print what the list of engines and the failure table contain.
namespace plonix {

/// Prints reports, or the form that "-Raw" or "-JSON" selects.
void ListEngines(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void ShowActive(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void ShowWork(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void ShowFailures(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void ShowJobFailures(const EngineRequest& request, const SelectedEngines& engines,
                     Effects& effects);

}
