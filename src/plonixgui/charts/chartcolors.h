#pragma once

#include <wx/colour.h>

namespace plonix {

class Job;

inline const wxColour k_GraphBackground(24, 24, 24);
inline const wxColour k_GraphEmpty(42, 42, 42);
inline const wxColour k_GraphDarkGreen(0, 95, 0);
inline const wxColour k_GraphGreen(0, 220, 0);
inline const wxColour k_GraphDarkYellow(95, 80, 0);
inline const wxColour k_GraphYellow(220, 195, 0);
inline const wxColour k_GraphDarkOrange(175, 90, 5);
inline const wxColour k_GraphOrange(250, 130, 0);
inline const wxColour k_GraphDarkRed(165, 25, 25);
inline const wxColour k_GraphRed(250, 0, 0);
inline const wxColour k_GraphBlue(0, 0, 220);
inline const wxColour k_GraphDarkBlue(24, 64, 140);
inline const wxColour k_GraphSkyBlue(0, 135, 220);
inline const wxColour k_GraphPurple(165, 0, 220);
inline const wxColour k_GraphWhite(255, 255, 255);

/// How a run stands. The worst of several runs is the greatest.
enum class RunState { None, Active, Finished, Canceled, Failed };

/// `status` is a status of the job's units.
RunState GetRunState(const Job& job, int status);

/// Three values between which colors change gradually.
struct ColorScale {
    double low = 0;
    double mid = 0;
    double high = 0;
};

wxColour GetValueColor(double value, const ColorScale& scale, RunState state);
/// For a number of tries. One try has the pure color of the state.
wxColour GetTriesColor(double tries, double most, RunState state);

}
