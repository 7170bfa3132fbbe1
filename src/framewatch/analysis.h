#pragma once

#include <chrono>

namespace zelk {
class IniFile;
}

namespace plonix {

using namespace zelk;

inline constexpr const char* o_Analysis = "Analysis";
inline constexpr const char* o_MinSize = "MinSize";
inline constexpr const char* o_FrameOffset = "FrameOffset";
inline constexpr const char* o_SizeVariation = "SizeVariation";
inline constexpr const char* o_Refresh = "Refresh";
inline constexpr const char* o_ShowProgress = "ShowProgress";

/// How files are judged, and how often.
struct AnalysisSettings {
    /// A missing or negative value, and one that is not a number, counts as the default.
    static AnalysisSettings Read(IniFile& options);

    unsigned minSize = 500; ///< In bytes.
    int frameOffset = 5; ///< How many files before and after a file it is compared with.
    double sizeVariation = 15; ///< How far a size may be from the middle ones, in percent.
    std::chrono::milliseconds refresh{5000};
    bool showProgress = true;
};

}
