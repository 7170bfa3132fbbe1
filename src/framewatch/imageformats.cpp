#include "imageformats.h"

#include <algorithm>

#include <plonix/framepattern.h>

namespace plonix {
namespace {

constexpr char k_Separator = ';';

}

String JoinImageFormats(const vector<Path>& paths, const vector<ImageFormat>& before)
{
    String value;
    for (const Path& path : paths) {
        const auto same = std::ranges::find(before, path, &ImageFormat::local);
        const String& stored = same == before.end() ? path : same->stored;
        if (!value.Empty())
            value += k_Separator;
        value += stored.Find(k_Separator) < 0 ? stored : '"' + stored + '"';
    }
    return value;
}

Path GuessImageFormat(const Path& file)
{
    const auto match = FramePattern::FromName(file.Leaf(), FramePattern::Minus::IsSeparator);
    if (!match)
        return FramePattern::Escape(file);
    return Path(FramePattern::Escape(file.Branch(/*withRoot=*/true, /*withSlash=*/true)))
        + match->pattern.Text();
}

}
