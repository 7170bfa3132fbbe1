#include "modules/scenefiles.h"

#include <plonix/distributornames.h>
#include <plonix/plonixobject.h>
#include <zelk/exception.h>
#include <zelk/file.h>
#include <zelk/format.h>

namespace plonix {
namespace {

constexpr std::string_view k_Digits = "0123456789";

String SequenceNameOf(String prefix, std::string_view trimmed)
{
    if (prefix.EndsWith(".") || prefix.EndsWith("_") || prefix.EndsWith("-")
        || prefix.EndsWith(" "))
        prefix = prefix.Left(prefix.Length() - 1);
    return prefix.Left(prefix.ReverseFindOneNotOf(trimmed) + 1);
}

}

String SceneName(const Path& scene)
{
    return scene.Dequote().Leaf(/*withExtension=*/false);
}

bool HasFrameNumber(const Path& file)
{
    const String name = file.Mid(file.ReverseFindOneOf("/\\") + 1);
    return name.ContainsOneOf(k_Digits)
        && !name.RegexMatch(R"((.*[^A-Za-z])?[Vv]\d+\D*|.*[1-9]\d{9,}\D*)");
}

std::optional<SceneSequence> SceneSequence::Find(const Path& scene, const Rules& rules)
{
    const Path path = scene.Dequote();
    if (!HasFrameNumber(path))
        return std::nullopt;

    const int leaf = path.ReverseFindOneOf("/\\") + 1;
    const int last = path.ReverseFindOneOf(k_Digits);
    const int first = path.ReverseFindOneNotOf(k_Digits, last) + 1;
    int width = last + 1 - first;
    if (width < rules.minimumDigits || width > rules.maximumDigits)
        return std::nullopt;

    const int frame = path.Mid(first, width).Int();
    const auto patternOf = [&](int digits) {
        return FramePattern(FramePattern::Escape(path.Left(first)) + SFormat("%%0%dd", digits)
                            + FramePattern::Escape(path.Mid(last + 1)));
    };
    FramePattern pattern = patternOf(width);
    FrameRange frames = pattern.FindNeighbours(frame);
    // "s.1000.mi" can follow "s.999.mi".
    while (width > rules.minimumDigits) {
        const FramePattern shorter = patternOf(--width);
        if (shorter.Fill(frames.first) != pattern.Fill(frames.first)
            || !File::Exists(shorter.Fill(frames.first - 1)))
            break;
        pattern = shorter;
        frames = pattern.FindNeighbours(frame);
    }
    const bool isAlone = frames.first == frames.last;
    if (isAlone && rules.needsNeighbour)
        return std::nullopt;

    const String name = SequenceNameOf(path.Mid(leaf, first - leaf), rules.trimFromName);
    return SceneSequence{name.Empty() || isAlone ? SceneName(path) : name, pattern, frames, frame};
}

void SceneSequence::Describe(OptionMap& values) const
{
    values[p_Name] = name;
    values[p_Range] = frames.ToString();
}

Path SceneSequence::ReplaceFrame(const std::function<String(int)>& placeholder) const
{
    return pattern.ReplaceConversion(placeholder).Replace("%%", "%");
}

String ListSceneFiles(const FramePattern& pattern, const vector<FrameRange>& frames,
                      const std::function<String(const Path&)>& toArgument)
{
    constexpr int k_LongestCommandLine = 2 << 20;

    String files;
    int count = 0; // bounds the loop even if the arguments are empty
    for (const FrameRange range : frames) {
        for (int64 frame = range.first; frame <= range.last; ++frame) {
            AppendSeparated(files, " ", toArgument(pattern.Fill(static_cast<int>(frame))));
            if (std::max(++count, files.Length()) > k_LongestCommandLine) {
                Exception::Throw("RenderJob", p_ActualScene, Err::TooLarge,
                                 "Too many scene files for one command line");
            }
        }
    }
    return files;
}

}
