#include <zelk/calltrace.h>
#include <zelk/log.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>

#include "jobs/scanner.h"

namespace plonix {
namespace {

class JobValueSource final : public ValueSource {
public:
    explicit JobValueSource(const Job& job) : m_Job(job) {}

    const void* Identity() const override { return &m_Job; }

    String Lookup(const String& text) const override { return m_Job.GetParameterOrOption(text); }

    String LookupUnexpanded(const String& text) const override
    {
        // Get handlers, and commands that are given the job, could enter the cycle again.
        const Job::RawValuesScope raw;
        const Reference reference(text);
        const String value = m_Job.GetParameterOrOption(reference.head, /*expand=*/false);
        return Job::ProcessParameterNameCommands(
            value, reference.commands, nullptr,
            JobFactory::GetTypeParameterInfo(m_Job.Type(), reference.name));
    }

private:
    const Job& m_Job;
};

class MapValueSource final : public ValueSource {
public:
    explicit MapValueSource(const OptionMap& values) : m_Values(values) {}

    const void* Identity() const override { return &m_Values; }

    String Lookup(const String& text) const override
    {
        const Reference reference(text);
        const auto entry = m_Values.find(reference.head);
        if (entry == m_Values.end() || entry->second.Empty())
            return {};

        Expansion::NoteValue(reference.name, nullptr);
        return Job::ProcessParameterNameCommands(entry->second, reference.commands, nullptr,
                                                 nullptr);
    }

    String LookupUnexpanded(const String& text) const override { return Lookup(text); }

private:
    const OptionMap& m_Values;
};

bool DefersToOption(const Parameter* parameter, const String& value)
{
    return parameter && parameter->GetType() == Parameter::BoolOverride
        && parameter->BoolOverride_FromString(value) == BoolOverride::UseOverride;
}

void ExpandUnlessRecursive(String& value, std::string_view name, const Job& job)
{
    // The search for the name is quadratic at worst.
    Expansion::Charge(value.Length() * (1 + name.size() / 16));
    if (!value.Empty() && !Job::_IsRecursive(value, name))
        value = ExpandTemplate(value, JobValueSource(job));
}

void LogLookup(const Reference& reference, bool found, const String& value, const String& jobValue)
{
    if (!WouldLog(LogLevel::Debug))
        return;

    const String lookup = String("GetParameterOrOption( ") + reference.head + " )";
    if (!found) {
        LogDebug(lookup + " not found: ignoring commands, returning: " + value);
        return;
    }
    LogDebug(lookup + " found '" + Expansion::Loggable(value) + "' from job value '"
             + Expansion::Loggable(jobValue) + "'  (" + Expansion::Loggable(reference.commands)
             + ")");
}

}

String Job::FormatStringWithParameters(const String& text) const
{
    _CallEntry here;

    return ExpandTemplate(text, JobValueSource(*this));
}

String Job::FormatStringWithParameters(const String& text, const OptionMap& values)
{
    _CallEntry here;

    return ExpandTemplate(text, MapValueSource(values));
}

String Job::GetParameterOrOption(const String& reference, bool expand, bool optionIfEmpty) const
{
    bool found = false;
    return GetParameterOrOption(reference, expand, optionIfEmpty, found);
}

String Job::GetParameterOrOption(const String& text, bool expand, bool optionIfEmpty,
                                 bool& found) const
{
    const Expansion expansion;
    const Reference reference(text);
    const String head = reference.head;
    auto parameter = JobFactory::GetTypeParameterInfo(Type(), reference.name);
    Expansion::NoteValue(reference.name, parameter.get());

    String jobValue;
    if (GetParameter(head, jobValue))
        found = true;

    const bool useOption =
        !found || (optionIfEmpty && jobValue.Empty()) || DefersToOption(parameter.get(), jobValue);
    String value = useOption ? _DoGetOption(head, found) : jobValue;
    if (expand)
        ExpandUnlessRecursive(value, reference.name, *this);

    LogLookup(reference, found, value, jobValue);
    if (!found || reference.commands.empty())
        return value;
    return ProcessParameterNameCommands(value, reference.commands, this, std::move(parameter));
}

bool Job::_IsRecursive(const String& value, const String& name)
{
    if (!value.Contains("$("))
        return false;

    // Only the first candidate counts; the scanner cuts the cycles that this misses.
    const String opening = "$(" + name.LeftFirst(":");
    const int at = value.FindNoCase(opening);
    return at >= 0 && value.Mid(at + opening.Length(), 1).ContainsOneOf(").:");
}

String Job::GetOption(const String& text, bool expand) const
{
    const Expansion expansion;
    const Reference reference(text);
    auto parameter = JobFactory::GetTypeParameterInfo(Type(), reference.head);
    Expansion::NoteValue(reference.name, parameter.get());

    bool found = false;
    String value = _DoGetOption(reference.head, found);
    if (expand)
        ExpandUnlessRecursive(value, reference.name, *this);
    return ProcessParameterNameCommands(value, reference.commands, this, std::move(parameter));
}

}
