#pragma once

#include "commands.h"

/// The commands that change engines or control their machines.
namespace plonix {

// Settings

void EnableEngines(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void DisableEngines(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void SetProcs(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void SetIdleSleepTime(const EngineRequest& request, const SelectedEngines& engines,
                      Effects& effects);
void SetNote(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void EnableProduct(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void DisableProduct(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
/// Keeps the other options of the product.
void SetProductOption(const EngineRequest& request, const SelectedEngines& engines,
                      Effects& effects);
/// Changes the default engine instead if `request.setsDefaults` is set.
void SetValues(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void CopyIniFile(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void ResetFailures(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);

// Machines

void RunCommand(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void SleepEngines(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void RebootEngines(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
void ShutDownEngines(const EngineRequest& request, const SelectedEngines& engines,
                     Effects& effects);
void StopComponents(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);
/// Sends the packets itself.
void WakeEngines(const EngineRequest& request, const SelectedEngines& engines, Effects& effects);

}
