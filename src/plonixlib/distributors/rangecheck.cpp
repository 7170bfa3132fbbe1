#include <plonix/rangecheck.h>

#include <charconv>

#include <plonix/genericdistributor.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/slicedistributor.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

[[noreturn]] void Refuse(const String& reason)
{
    Exception::Throw("SequenceDistributor", "CheckRange", Err::BadArgument, reason, /*osError=*/0,
                     String::Null, LogLevel::Info);
}

bool IsSplitByFrames(const Job& job)
{
    return AsSequence(job) || dynamic_cast<const RepeatMerge::Distributor*>(&job.GetDistributor());
}

/// A job that runs once on each engine needs no frames.
bool LacksFrames(const Job& job)
{
    return AsSequence(job) && !dynamic_cast<const GenericDistributor*>(&job.GetDistributor())
        && !job.WorkAvailable();
}

bool LacksSlices(const Job& job)
{
    const auto* slices = dynamic_cast<const SliceDistributor*>(&job.GetDistributor());
    return slices && slices->Slices() < 1;
}

/// Accepts "1.0", because some programs count frames in fractions.
bool IsWholeNumber(String text)
{
    text.Trim();
    int number = 0;
    const char* const end = text.c_str() + text.Length();
    const auto [rest, error] = std::from_chars(text.c_str(), end, number);
    const std::string_view fraction(rest, end);
    return error == std::errc()
        && (fraction.empty()
            || (fraction[0] == '.' && fraction.find_first_not_of('0', 1) == fraction.npos));
}

bool IsNumberOrPair(const String& entry)
{
    const int dash = entry.Find('-', 1); // the first character can be a sign
    if (dash < 0)
        return IsWholeNumber(entry);
    return IsWholeNumber(entry.Left(dash)) && IsWholeNumber(entry.Mid(dash + 1));
}

}

void CheckRange(const Job& job)
{
    const String range = job.GetParameterString(p_Range);
    if (!IsSplitByFrames(job) || range.Contains("$("))
        return;

    for (StringTokenizer entries(range, ','); entries.HasMore();) {
        const String entry = entries.GetNext().Trim();
        if (!IsNumberOrPair(entry)) {
            Refuse("\"" + entry + "\" in the range of the job '" + job.Name()
                   + "' is neither a whole number nor two joined by \"-\"");
        }
    }
}

void CheckFrames(const Job& job)
{
    CheckRange(job);
    if (LacksFrames(job)) {
        Refuse("The job '" + job.Name()
               + "' has no frames to render. Enter its range, for example 1-24");
    }
    if (LacksSlices(job)) {
        Refuse("The job '" + job.Name()
               + "' has no slices to render. Each number of slices must be at least 1");
    }
}

}
