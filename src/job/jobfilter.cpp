#include "jobfilter.h"

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <plonix/parametervalues.h>

#include "problems.h"
#include "tools/arguments.h"

namespace plonix {
namespace {

constexpr const char* k_FilterSwitches[] = {"Creator", "Name", "Pool", "Type", "Status"};

bool IsNamedAfterAny(const CommandLine& commandLine, const char* name)
{
    return std::ranges::any_of(ArgumentsOf(commandLine, "ANY"),
                               [&](const String& word) { return word %= name; });
}

bool HasStatus(const Job& job, const String& status)
{
    if (status %= "Queued")
        return !job.IsStarted() && !job.IsPaused() && !job.IsFinished();
    if (status %= "Active")
        return job.IsStarted();
    if (status %= "Paused")
        return job.IsPaused();
    if (status %= "Finished")
        return job.IsFinished();
    if (status.FindNoCase(job.StatusAsString()) >= 0)
        return true;

    const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), p_Status);
    return std::ranges::any_of(SplitAndTrim(status, ","), [&](const String& word) {
        return (parameter ? parameter->FromDisplay(word) : word) == std::to_string(job.Status());
    });
}

}

bool JobFilter::Parse(const CommandLine& commandLine)
{
    bool hasValues = false;
    for (int i = 0; i < k_SubjectCount; i++) {
        Switch& current = m_Switches[i];
        if (!ParseValues(commandLine, k_FilterSwitches[i], current.values))
            return false;
        current.namedAfterAny = IsNamedAfterAny(commandLine, k_FilterSwitches[i]);
        hasValues |= !current.values.empty();
    }

    // Naming the last switch covers the values of all of them.
    if (commandLine.GetArgumentCount("ANY") == 0 && hasValues)
        m_Switches.back().namedAfterAny = true;
    m_Any = std::ranges::any_of(m_Switches, &Switch::namedAfterAny);
    return true;
}

bool JobFilter::ParseValues(const CommandLine& commandLine, const char* name, vector<Value>& values)
{
    // A missing value is reported like an empty one.
    const int count = commandLine.GetArgumentCount(name) + LacksArgument(commandLine, name);
    for (int i = 0; i < count; i++) {
        const String word = Path(commandLine.GetArgument(name, i)).Dequote();
        const bool negated = word %= "not";
        const String text = negated ? commandLine.GetArgument(name, ++i) : word;
        if (text.Empty()) {
            ReportError("Missing " + String(name) + " filter arguments.");
            return false;
        }
        values.push_back({text, negated});
    }
    return true;
}

bool JobFilter::ResolveTypes()
{
    for (Value& value : m_Switches[k_Type].values) {
        if (!JobFactory::FindType(value.text, value.id.emplace())) {
            const String error = "Cannot find product: " + value.text;
            LogError(error);
            PrintLine(error);
            return false;
        }
    }
    return true;
}

void JobFilter::ResolvePools(const map<UID, String>& pools)
{
    for (Value& value : m_Switches[k_Pool].values) {
        if (const std::optional<UID> id = FindPool(value.text, pools))
            value.id = id;
    }
}

void JobFilter::ResolveEngines(const UID& engine, const String& name)
{
    for (Value& value : m_Switches[k_Pool].values) {
        if (value.text %= name)
            value.id = engine;
    }
}

bool JobFilter::IsHidden(const Job& job) const
{
    bool anySatisfied = false;
    for (int i = 0; i < k_SubjectCount; i++) {
        for (const Value& value : m_Switches[i].values) {
            if (Holds(static_cast<Subject>(i), value, job) != value.negated)
                anySatisfied = true;
            else if (!m_Any)
                return true;
        }
        if (m_Switches[i].namedAfterAny && !anySatisfied)
            return true;
    }
    return false;
}

bool JobFilter::Holds(Subject subject, const Value& value, const Job& job)
{
    switch (subject) {
    case k_Creator: return job.Creator().FindNoCase(value.text) >= 0;
    case k_Name: return job.Name().FindNoCase(value.text) >= 0;
    case k_Pool: return value.id == job.Pool();
    case k_Type: return value.id == job.Type();
    default: return HasStatus(job, value.text);
    }
}

}
