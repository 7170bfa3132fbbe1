#include <plonix/frameset.h>

#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

namespace plonix {

FrameRange FrameRange::Parse(const String& text)
{
    // A '-' in the first position is the sign of the first number.
    const int first = text.Int();
    const int dash = text.Find('-', 1);
    return {first, dash < 0 ? first : text.Mid(dash + 1).Int()};
}

String FrameRange::ToString() const
{
    String text;
    AppendRange(text, *this);
    return text;
}

vector<FrameRange> ParseRanges(const String& text)
{
    vector<FrameRange> ranges;
    for (StringTokenizer entries(text, ','); entries.HasMore();)
        ranges.push_back(FrameRange::Parse(entries.GetNext().Trim()));
    return ranges;
}

void AppendRange(String& text, FrameRange range)
{
    if (!text.Empty())
        text += ',';
    text.AppendSigned(range.first);
    if (range.last != range.first)
        (text += '-').AppendSigned(range.last);
}

FrameSet FrameSet::Parse(const String& text)
{
    FrameSet numbers;
    numbers.InsertRanges(text);
    return numbers;
}

bool FrameSet::InsertRanges(const String& text)
{
    FrameRange span =
        empty() ? FrameRange{k_AllNumbers.last, k_AllNumbers.first} : FrameRange{head(), tail()};
    vector<FrameRange> accepted;
    String skipped;
    for (FrameRange range : ParseRanges(text)) {
        if (range.first > range.last)
            std::swap(range.first, range.last);

        const FrameRange wider{std::min(span.first, range.first), std::max(span.last, range.last)};
        if (wider.Size() > k_MaxSpan) {
            AppendRange(skipped, range);
            continue;
        }
        span = wider;
        accepted.push_back(range);
    }

    insert(FrameSet(std::move(accepted)));
    if (!skipped.Empty()) {
        LogWarning(SFormat("A range may span at most %lld numbers. Skipping: %.200s", k_MaxSpan,
                           skipped.c_str()));
    }
    return skipped.Empty();
}

String FrameSet::as_string() const
{
    String text;
    for (const FrameRange& run : Runs())
        AppendRange(text, run);
    return text;
}

}
