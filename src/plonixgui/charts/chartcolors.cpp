#include "charts/chartcolors.h"

#include <algorithm>
#include <cmath>

#include <plonix/job.h>
#include <wx/wxpdrawing.h>

namespace plonix {
namespace {

/// Returns where a value lies between two others.
double Between(double low, double high, double value)
{
    return (value - low) / std::max(1.0, high - low);
}

}

RunState GetRunState(const Job& job, int status)
{
    return job.IsFailed(status)  ? RunState::Failed
        : job.IsCanceled(status) ? RunState::Canceled
        : job.IsFinished(status) ? RunState::Finished
                                 : RunState::Active;
}

wxColour GetValueColor(double value, const ColorScale& scale, RunState state)
{
    const auto [low, mid, high] = scale;
    if (value <= 0)
        return k_GraphEmpty;
    switch (state) {
    case RunState::None: return k_GraphEmpty;
    case RunState::Active:
        if (value < low)
            return Blend(k_GraphDarkGreen, k_GraphGreen, value / low);
        if (value < high)
            return Blend(k_GraphGreen, k_GraphYellow, Between(low, high, value));
        return Blend(k_GraphYellow, k_GraphWhite, (value - high) / std::max(1.0, high - low));
    case RunState::Finished:
        if (value < mid)
            return Blend(k_GraphSkyBlue, k_GraphBlue, Between(low, mid, value));
        return Blend(k_GraphBlue, k_GraphPurple, Between(mid, high, value));
    case RunState::Canceled:
        return Blend(k_GraphDarkOrange, k_GraphOrange, Between(low, high, value));
    case RunState::Failed: return Blend(k_GraphDarkRed, k_GraphRed, Between(low, high, value));
    }
    return k_GraphBackground;
}

wxColour GetTriesColor(double tries, double most, RunState state)
{
    if (tries <= 0)
        return k_GraphEmpty;
    const double ratio = std::pow((tries - 1) / std::max(1.0, most - 1), 0.85);
    const auto choose = [&](const wxColour& one, const wxColour& dark, const wxColour& light) {
        return tries == 1 ? one : Blend(dark, light, ratio);
    };
    switch (state) {
    case RunState::Active: return choose(k_GraphGreen, k_GraphDarkYellow, k_GraphYellow);
    case RunState::Canceled: return choose(k_GraphOrange, k_GraphDarkOrange, k_GraphOrange);
    case RunState::Failed: return choose(k_GraphRed, k_GraphDarkRed, k_GraphRed);
    default: return choose(k_GraphBlue, k_GraphDarkBlue, k_GraphSkyBlue);
    }
}

}
