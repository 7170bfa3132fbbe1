#include "imageformats.h"

#include <algorithm>

#include <plonix/framepattern.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

constexpr char k_Separator = ';';

}

String Unpadded(const Path& format)
{
    return FramePattern(format).ReplaceConversion([](int) { return "%d"; });
}

vector<ImageFormat> SplitImageFormats(const String& value)
{
    vector<ImageFormat> formats;
    set<String> padded;
    for (String& entry : StringTokenizer(value, k_Separator).GetAll()) {
        const Path path = Path(entry.Trim()).Dequote();
        if (path.Empty())
            continue;
        const Path& local = formats.emplace_back(path, path.TranslateToLocal()).local;
        if (const String unpadded = Unpadded(local); unpadded != local)
            padded.insert(unpadded);
    }
    std::erase_if(formats, [&](const ImageFormat& each) { return padded.contains(each.local); });
    return formats;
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
