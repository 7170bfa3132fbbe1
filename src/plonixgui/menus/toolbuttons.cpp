#include "menus/toolbuttons.h"

#include <wx/translation.h>

namespace plonix {

namespace {

constexpr ToolButton k_EndOfGroup{.id = 0, .tooltip = "", .image = ""};

constexpr ToolButton k_Buttons[] = {
    {10028, wxTRANSLATE("Ramparo shows buttons to enable or disable your machine for rendering"),
     "Ramparo.png"},
    {10029, wxTRANSLATE("Vivizu performs operations on Job events on your machine for you"),
     "Vivizu.png"},
    {10030, wxTRANSLATE("Vistoral shows you an overview of your network CPU and Memory"),
     "Vistoral.png"},
    k_EndOfGroup,
    {11008, wxTRANSLATE("Enable Engine"), "Enable.png"},
    {11010, wxTRANSLATE("Disable Engine Deferred"), "DisableDeferred.png"},
    {11009, wxTRANSLATE("Disable Engine Immediately"), "DisableImmediate.png"},
    k_EndOfGroup,
    {11011, wxTRANSLATE("Configure Engine Settings"), "EditEngine.png"},
    {11012, wxTRANSLATE("Configure Product Options"), "ProductOptions.png"},
    {11014, wxTRANSLATE("Configure Pools"), "Pools.png"},
    {11015, wxTRANSLATE("Configure Event Commands"), "Power.png"},
    k_EndOfGroup,
    {12000, wxTRANSLATE("New Job"), "NewJob.png"},
    {12006, wxTRANSLATE("Edit Job"), "EditJob.png"},
    k_EndOfGroup,
    {12012, wxTRANSLATE("Pause Job"), "Pause.png"},
    {12013, wxTRANSLATE("Resume Job"), "Resume.png"},
    {12010, wxTRANSLATE("Increase Priority"), "Up.png"},
    {12011, wxTRANSLATE("Decrease Priority"), "Down.png"},
    k_EndOfGroup,
    {12015, wxTRANSLATE("Stop All Work"), "StopAll.png"},
    k_EndOfGroup,
    {12017, wxTRANSLATE("Job History"), "History.png"},
    {12019, wxTRANSLATE("Job Histogram"), "Histogram.png"},
    {12020, wxTRANSLATE("Job Heat Map"), "Heat.png"},
    {12021, wxTRANSLATE("Job Work Chart"), "Chart.png"},
    {12034, wxTRANSLATE("Framewatchs"), "Framewatch.png"},
    k_EndOfGroup,
    {13005, wxTRANSLATE("View Process Output"), "Output.png"},
    k_EndOfGroup,
    {13000, wxTRANSLATE("Stop and Requeue Work"), "StopRequeue.png"},
    {13002, wxTRANSLATE("Stop Work Permanently"), "StopPermanently.png"},
    k_EndOfGroup,
    {14105, wxTRANSLATE("Select Previous"), "Back.png", /*toggle=*/false, /*whileConnected=*/true},
    {14106, wxTRANSLATE("Select Next"), "Forward.png", /*toggle=*/false, /*whileConnected=*/true},
    {14104, wxTRANSLATE("Info Pane"), "Info.png", /*toggle=*/true},
};

}

std::span<const ToolButton> GetToolButtons()
{
    return k_Buttons;
}

}
