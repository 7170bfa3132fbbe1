#include "menus/toolbuttons.h"

#include <wx/translation.h>

#include "farm/commands.h"

namespace plonix {

namespace {

constexpr ToolButton k_EndOfGroup{.id = 0, .tooltip = "", .image = ""};

constexpr ToolButton k_Buttons[] = {
    {k_StartRamparo,
     wxTRANSLATE("Ramparo shows buttons to enable or disable your machine for rendering"),
     "Ramparo.png"},
    {k_StartVivizu, wxTRANSLATE("Vivizu performs operations on Job events on your machine for you"),
     "Vivizu.png"},
    {k_StartVistoral, wxTRANSLATE("Vistoral shows you an overview of your network CPU and Memory"),
     "Vistoral.png"},
    k_EndOfGroup,
    {k_EnableEngines, wxTRANSLATE("Enable Engine"), "Enable.png"},
    {k_DisableEnginesLater, wxTRANSLATE("Disable Engine Deferred"), "DisableDeferred.png"},
    {k_DisableEnginesNow, wxTRANSLATE("Disable Engine Immediately"), "DisableImmediate.png"},
    k_EndOfGroup,
    {k_EditEngines, wxTRANSLATE("Configure Engine Settings"), "EditEngine.png"},
    {k_EditEngineProducts, wxTRANSLATE("Configure Product Options"), "ProductOptions.png"},
    {k_EditEnginePools, wxTRANSLATE("Configure Pools"), "Pools.png"},
    {k_EditEngineEvents, wxTRANSLATE("Configure Event Commands"), "Power.png"},
    k_EndOfGroup,
    {k_NewJob, wxTRANSLATE("New Job"), "NewJob.png"},
    {k_EditJob, wxTRANSLATE("Edit Job"), "EditJob.png"},
    k_EndOfGroup,
    {k_PauseJob, wxTRANSLATE("Pause Job"), "Pause.png"},
    {k_ResumeJob, wxTRANSLATE("Resume Job"), "Resume.png"},
    {k_IncreasePriority, wxTRANSLATE("Increase Priority"), "Up.png"},
    {k_DecreasePriority, wxTRANSLATE("Decrease Priority"), "Down.png"},
    k_EndOfGroup,
    {k_StopWorkersFromJob, wxTRANSLATE("Stop All Work"), "StopAll.png"},
    k_EndOfGroup,
    {k_ViewJobHistory, wxTRANSLATE("Job History"), "History.png"},
    {k_ViewHistogram, wxTRANSLATE("Job Histogram"), "Histogram.png"},
    {k_ViewHeatMap, wxTRANSLATE("Job Heat Map"), "Heat.png"},
    {k_ViewWorkChart, wxTRANSLATE("Job Work Chart"), "Chart.png"},
    {k_CheckFrames, wxTRANSLATE("Framewatchs"), "Framewatch.png"},
    k_EndOfGroup,
    {k_ViewOutput, wxTRANSLATE("View Process Output"), "Output.png"},
    k_EndOfGroup,
    {k_StopAndRequeue, wxTRANSLATE("Stop and Requeue Work"), "StopRequeue.png"},
    {k_StopPermanently, wxTRANSLATE("Stop Work Permanently"), "StopPermanently.png"},
    k_EndOfGroup,
    {k_SelectPrevious, wxTRANSLATE("Select Previous"), "Back.png", /*toggle=*/false,
     /*whileConnected=*/true},
    {k_SelectNext, wxTRANSLATE("Select Next"), "Forward.png", /*toggle=*/false,
     /*whileConnected=*/true},
    {k_InfoPaneButton, wxTRANSLATE("Info Pane"), "Info.png", /*toggle=*/true},
};

}

std::span<const ToolButton> GetToolButtons()
{
    return k_Buttons;
}

}
