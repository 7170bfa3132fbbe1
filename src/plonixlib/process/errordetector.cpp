#include "process/errordetector.h"

#include <algorithm>

#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <plonix/plonixapp.h>
#include <plonix/processnames.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

namespace {

constexpr unsigned int k_DefaultMaxIgnoreReports = 10;

struct TextMatch {
    int position;
    int length;
};

/// Returns the unit's own items, followed by those of the engine's option or the product.
vector<String> ReadTextList(const Job& unit, const char* name)
{
    const auto parameter = JobFactory::GetTypeParameterInfo(unit.Type(), name);
    if (!parameter)
        return {};
    vector<String> items;
    for (const String& list : {unit.GetParameterString(name), unit.GetOption(name)}) {
        for (String& item : SplitSearchStrings(list, parameter->List_GetSeparator()))
            items.push_back(item.Trim());
    }
    return items;
}

std::optional<TextMatch> FindFirstText(const String& line, const vector<String>& texts,
                                       bool atLineStart)
{
    for (const String& text : texts) {
        const int position =
            atLineStart ? line.Left(text.Length()).FindNoCase(text) : line.FindNoCase(text);
        if (position >= 0)
            return TextMatch{position, text.Length()};
    }
    return std::nullopt;
}

String MarkText(String line, TextMatch match, std::string_view open, std::string_view close)
{
    return std::move(
        line.Insert(match.position + match.length, close).Insert(match.position, open));
}

bool ExtendsIgnoredErrors(const Job& unit)
{
    return unit.GetParameterOrOption(p_ExtendIgnoredErrors).Bool();
}

}

const char* WhoDecides(const Job& unit, const String& name)
{
    return unit.GetBoolOverride(name) < 0 ? "Engine" : "Job";
}

std::shared_ptr<const ErrorDetector::Rules> ErrorDetector::CurrentRules(const Job& unit)
{
    // The version is read before the settings, so that a concurrent change is not missed.
    const unsigned int version = m_SettingsVersion;
    if (auto rules = m_Rules.Copy(); rules && rules->settingsVersion == version)
        return rules;

    const auto rules = std::make_shared<const Rules>(Rules{
        .settingsVersion = version,
        .enabled = unit.GetParameterOrOption(p_DetectErrors).Bool(),
        .atLineStart = !unit.GetOption(p_ErrorDetectPosition).Bool(),
        .errorTexts = ReadTextList(unit, p_ErrorStarts),
        .ignoreTexts = ReadTextList(unit, p_ErrorIgnores),
    });
    LogInfo(SFormat("%s requests %sError Text Processing (%s)", WhoDecides(unit, p_DetectErrors),
                    rules->enabled ? "" : "no ",
                    rules->atLineStart ? "beginning of line" : "anywhere in line"));
    m_Rules.Exchange(rules);
    return rules;
}

std::optional<String> ErrorDetector::FindError(Job& unit, const String& line)
{
    const auto rules = CurrentRules(unit);
    if (!rules->enabled || rules->errorTexts.empty())
        return std::nullopt;

    String trimmed = line;
    trimmed.Trim();
    const auto error = FindFirstText(trimmed, rules->errorTexts, rules->atLineStart);
    if (!error)
        return std::nullopt;

    const String marked = MarkText(trimmed, *error, ">>>", "<<<");
    auto ignore = FindFirstText(trimmed, rules->ignoreTexts, /*atLineStart=*/false);
    if (!ignore)
        return marked;

    if (ignore->position >= error->position)
        ignore->position += marked.Length() - trimmed.Length();
    ReportIgnored(unit, trimmed, MarkText(marked, *ignore, "(((", ")))"));
    return std::nullopt;
}

void ErrorDetector::ReportIgnored(Job& unit, const String& line, const String& marked)
{
    const size_t limit = PlonixApp::GetOptions().GetValue("Distribution", "MaxIgnoreReports",
                                                          k_DefaultMaxIgnoreReports);
    const auto earlier = m_Ignored.With([&](Ignored& ignored) -> std::optional<size_t> {
        const size_t count = ignored.lines.size();
        if (std::ranges::count(ignored.lines, line) > 0)
            return std::nullopt;
        if (count <= limit)
            ignored.lines.push_back(line);
        return count;
    });

    if (!earlier)
        return LogDebug("Not reporting repeated ignored error: " + line);
    if (*earlier == limit)
        unit.SetNoteAndLog("Too many ignored errors to report: See the output from the renderer "
                           "for all errors in the scene",
                           LogLevel::Warning);
    if (*earlier >= limit)
        return;

    LogDebug("... Ignored error: " + marked);
    if (unit.GetParameterOrOption(p_ReportIgnoredErrors).Bool())
        unit.DoWorkParameterChange(p_Note, "Ignored: " + marked);
    if (!ExtendsIgnoredErrors(unit))
        return;
    const bool noted = std::exchange(m_Ignored.Lock()->exitCodeNoted, true);
    if (!noted)
        unit.SetNoteAndLog("Will ignore process exit code due to ignored error message",
                           LogLevel::Info);
}

bool ErrorDetector::ExcusesExitCode(const Job& unit) const
{
    const bool anyIgnored = !m_Ignored.Lock()->lines.empty();
    return anyIgnored && ExtendsIgnoredErrors(unit);
}

void ErrorDetector::OnExtendChanged(Job& unit)
{
    const bool anyIgnored = !m_Ignored.Lock()->lines.empty();
    if (!anyIgnored || ExtendsIgnoredErrors(unit))
        return;
    m_Ignored.Lock()->exitCodeNoted = false;
    unit.DoWorkParameterChange(p_Note,
                               "Reset the error-ignored flag due to change in job settings");
}

}
