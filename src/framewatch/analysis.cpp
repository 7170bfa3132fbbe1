#include "analysis.h"

#include <charconv>
#include <cmath>

#include <zelk/inifile.h>

namespace plonix {
namespace {

double ReadNumber(IniFile& options, const char* key, double fallback)
{
    const String text = options.GetValue(o_Analysis, key, k_Empty).Trim();
    double number = 0;
    const auto result = std::from_chars(text.c_str(), text.c_str() + text.Length(), number);
    return result.ec == std::errc() && std::isfinite(number) && number >= 0 ? number : fallback;
}

int ReadInt(IniFile& options, const char* key, int64 fallback)
{
    constexpr double k_Limit = std::numeric_limits<int>::max();
    return static_cast<int>(std::min(ReadNumber(options, key, fallback), k_Limit));
}

}

AnalysisSettings AnalysisSettings::Read(IniFile& options)
{
    AnalysisSettings settings;
    settings.minSize = ReadInt(options, o_MinSize, settings.minSize);
    settings.frameOffset = ReadInt(options, o_FrameOffset, settings.frameOffset);
    settings.sizeVariation = ReadNumber(options, o_SizeVariation, settings.sizeVariation);
    settings.refresh =
        std::chrono::milliseconds(ReadInt(options, o_Refresh, settings.refresh.count()));
    settings.showProgress = options.GetValue(o_Analysis, o_ShowProgress, settings.showProgress);
    return settings;
}

}
