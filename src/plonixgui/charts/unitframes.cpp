#include "charts/unitframes.h"

#include <regex>

#include <plonix/distributornames.h>
#include <plonix/job.h>

namespace plonix {

FrameSet GetUnitFrames(const Job& job, const String& unit)
{
    // "0007", "0001-0010", "-5--1" or "Frame 0007 (Rep 0001 of 0003)"
    static const std::regex pattern(R"((?:Frame )?(-?\d+)(?:-(-?\d+))?(?: \(.*\))?)");

    FrameSet frames;
    std::cmatch match;
    if (unit == "Whole Sequence") {
        frames.InsertRanges(job.GetParameterString(p_Range));
    } else if (std::regex_match(unit.c_str(), match, pattern)) {
        const int first = String(match[1].str()).Int();
        frames.insert(first, match[2].matched ? String(match[2].str()).Int() : first);
    }
    return frames;
}

}
