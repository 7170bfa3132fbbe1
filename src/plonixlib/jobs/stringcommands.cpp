#include <algorithm>

#include <zelk/file.h>

#include <plonix/commandarguments.h>
#include <plonix/job.h>
#include <plonix/localcopies.h>
#include <plonix/parameter.h>

#include "jobs/expansion.h"
#include "jobs/namecommands.h"

namespace plonix {
namespace {

// Compiling and matching a pattern can be slow however short the value is.
constexpr uint64 k_RegexCost = 128 << 10;

/// The position of the separator in "first-last" or "a,b,c". A leading '-' is a sign.
int FindRangeSeparator(const String& range)
{
    return range.FindOneOf("-,", 1);
}

String RangeStart(const NameCommandCall& call)
{
    return call.value.Mid(0, FindRangeSeparator(call.value));
}

String RangeEnd(const NameCommandCall& call)
{
    return call.value.Mid(FindRangeSeparator(call.value) + 1);
}

/// The argument "from|to". Without a '|', both are the whole argument.
struct ReplaceArguments {
    explicit ReplaceArguments(const NameCommandCall& call)
        : from(call.argument.LeftFirst("|")),
          to(call.argument.RightFirst("|"))
    {
    }

    String from;
    String to;
};

String ReplaceSubstring(const NameCommandCall& call)
{
    const auto [from, to] = ReplaceArguments(call);
    if (from.Empty())
        return call.value;

    uint64 size = call.value.Length();
    for (int at = 0; (at = call.value.Find(from, at)) >= 0; at += from.Length())
        size += to.Length() - from.Length();
    Expansion::CheckSize(size);
    return String(call.value).Replace(from, to);
}

String ReplaceCharacters(const NameCommandCall& call)
{
    const ReplaceArguments replace(call);
    uint64 size = 0;
    for (const char c : call.value)
        size += replace.from.Find(c) >= 0 ? replace.to.Length() : 1;
    Expansion::CheckSize(size);
    return String(call.value).ReplaceAny(replace.from, replace.to);
}

String ReplacePattern(const NameCommandCall& call)
{
    // The regex library limits the effort for each match, but every byte can be a match that scans
    // the rest of the value.
    const uint64 size = call.value.Length();
    Expansion::Charge(k_RegexCost + size * size / 256);
    const auto [pattern, format] = ReplaceArguments(call);
    String result = call.value;
    result.RegexReplace(pattern, format, Expansion::k_MaxSize);
    return result;
}

String MatchPattern(const NameCommandCall& call)
{
    Expansion::Charge(k_RegexCost);
    return TestResult(call.value.RegexMatch(call.argument));
}

String ValueLength(const NameCommandCall& call)
{
    return std::to_string(call.value.Length());
}

String NamesDirectory(const NameCommandCall& call)
{
    return TestResult(File::IsDirectory(call.value));
}

Time ValueAsTime(const NameCommandCall& call)
{
    return Time(call.value.Int64());
}

String DurationInWords(const NameCommandCall& call)
{
    constexpr Time limit(1000, 0, 0, 0, 0);
    return ValueAsTime(call).FormatDuration(Time::Minutes, Time::Days, Time::Seconds,
                                            /*space=*/true, 0, ' ', limit);
}

// Without a job there is no local directory, and the original file is used.

String CopyToJobDirectory(const NameCommandCall& call)
{
    return call.job ? call.job->CopyLocally(call.value) : call.value;
}

String TranslateToJobDirectory(const NameCommandCall& call)
{
    return call.job ? localcopies::TranslatedCopy(*call.job, call.value) : call.value;
}

constexpr NameCommand k_StringCommands[] = {
    // Paths
    {"File", [](auto& c) -> String { return c.value.Leaf(); }},
    {"Path", [](auto& c) -> String { return c.value.Branch(); }},
    {"Root", [](auto& c) -> String { return c.value.Root(); }},
    {"Extension", [](auto& c) { return c.value.Extension(); }},
    {"CutExtension", [](auto& c) -> String { return c.value.CutExtension(); }},
    {"SwapExtension", [](auto& c) -> String { return c.value.SwapExtension(c.argument); }},
    {"CutRoot", [](auto& c) -> String { return c.value.CutRoot(); }},
    {"Enquote", [](auto& c) -> String { return EnquoteArgument(c.value); }},
    {"Dequote", [](auto& c) -> String { return c.value.Dequote(); }},
    {"Safe", [](auto& c) -> String { return c.value.MakeSafe(/*keepRoot=*/false, "_"); }},
    {"Local", [](auto& c) -> String { return c.value.TranslateToLocal(); }},
    {"Absolute", [](auto& c) -> String { return c.value.MakeAbsolute(); }},

    // Frame ranges
    {"Start", RangeStart},
    {"End", RangeEnd},

    // Replacements
    {"Replace", ReplaceSubstring},
    {"ReplaceAny", ReplaceCharacters},
    {"ReplaceRegex", ReplacePattern},
    {"MakeUpper", [](auto& c) { return String(c.value).MakeUpper(); }},
    {"MakeLower", [](auto& c) { return String(c.value).MakeLower(); }},
    {"WordUpper", [](auto& c) { return String(c.value).MakeWordUpper(); }},

    // Tests
    {"Len", ValueLength},
    {"Length", ValueLength},
    {"Empty", [](auto& c) { return TestResult(c.value.Empty()); }},
    {"Contains", [](auto& c) { return TestResult(c.value.Contains(c.argument)); }},
    {"ContainsOneOf", [](auto& c) { return TestResult(c.value.ContainsOneOf(c.argument)); }},
    {"ContainsOneNotOf", [](auto& c) { return TestResult(c.value.ContainsOneNotOf(c.argument)); }},
    {"StartsWith", [](auto& c) { return TestResult(c.value.StartsWith(c.argument)); }},
    {"EndsWith", [](auto& c) { return TestResult(c.value.EndsWith(c.argument)); }},
    {"MatchRegex", MatchPattern},

    // Slices
    {"Left", [](auto& c) { return c.value.Left(c.argument.Uint64()); }},
    {"LeftFirst", [](auto& c) { return c.value.LeftFirst(c.argument); }},
    {"LeftFirstOneOf", [](auto& c) { return c.value.LeftFirstOneOf(c.argument); }},
    {"LeftFirstNotOf", [](auto& c) { return c.value.LeftFirstOneNotOf(c.argument); }},
    {"LeftLast", [](auto& c) { return c.value.LeftLast(c.argument); }},
    {"LeftLastOneOf", [](auto& c) { return c.value.LeftLastOneOf(c.argument); }},
    {"LeftLastNotOf", [](auto& c) { return c.value.LeftLastOneNotOf(c.argument); }},
    {"Right", [](auto& c) { return c.value.Right(c.argument.Uint64()); }},
    {"RightFirst", [](auto& c) { return c.value.RightFirst(c.argument); }},
    {"RightFirstOneOf", [](auto& c) { return c.value.RightFirstOneOf(c.argument); }},
    {"RightFirstNotOf", [](auto& c) { return c.value.RightFirstOneNotOf(c.argument); }},
    {"RightLast", [](auto& c) { return c.value.RightLast(c.argument); }},
    {"RightLastOneOf", [](auto& c) { return c.value.RightLastOneOf(c.argument); }},
    {"RightLastNotOf", [](auto& c) { return c.value.RightLastOneNotOf(c.argument); }},

    // Files
    {"FileSize", [](auto& c) -> String { return std::to_string(File::Size(c.value)); }},
    {"IsDir", NamesDirectory},
    {"IsDirectory", NamesDirectory},
    {"CopyLocally", CopyToJobDirectory},
    {"TranslateContents", TranslateToJobDirectory},

    // Times
    {"Format", [](auto& c) { return ValueAsTime(c).Format(c.ArgumentOr(k_DefaultDateTime)); }},
    {"FormatSpan", [](auto& c) { return ValueAsTime(c).FormatSpan(c.ArgumentOr(k_DefaultSpan)); }},
    {"FormatDuration", DurationInWords},
    {"UnixEpoch", [](auto& c) -> String { return std::to_string(ValueAsTime(c).ToTimeT()); }},

    // Parameter descriptions
    {"Default", [](auto& c) -> String { return c.parameter ? c.parameter->GetDefault() : ""; }},
    {"NiceName", [](auto& c) -> String { return c.parameter ? c.parameter->GetNiceName() : ""; }},
    {"Type", [](auto& c) -> String { return c.parameter ? c.parameter->GetTypeString() : ""; }},
};

}

std::span<const NameCommand> StringNameCommands()
{
    return k_StringCommands;
}

}
