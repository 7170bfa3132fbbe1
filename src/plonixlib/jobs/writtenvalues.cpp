#include <algorithm>
#include <optional>

#include <plonix/datetext.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobfile.h>
#include <plonix/parameter.h>
#include <plonix/parametervalues.h>

namespace plonix {
namespace {

/// A value as somebody has written it.
struct WrittenValue {
    [[noreturn]] void Refuse(const String& expected) const
    {
        Exception::Throw("Job", "ReadJobValue", Err::BadArgument,
                         "\"" + parameter.GetName() + "\" of the job '" + job.Name() + "' "
                             + expected + ": " + text,
                         /*osError=*/0, String::Null, LogLevel::Info);
    }

    const Job& job;
    const Parameter& parameter;
    const String text;
};

std::optional<bool> ReadSwitch(const String& word)
{
    if ((word %= k_Yes) || (word %= k_On) || (word %= k_True))
        return true;
    if ((word %= k_No) || (word %= k_Off) || (word %= k_False))
        return false;
    return std::nullopt;
}

String ReadOverride(const WrittenValue& value)
{
    const auto& [job, parameter, text] = value;
    if (const std::optional<bool> state = ReadSwitch(text))
        return parameter.Bool_GetValue(*state);

    const bool isKnown = parameter.BoolOverride_FromString(text) != BoolOverride::UseOverride
        || (text %= parameter.BoolOverride_GetOverrideText()) || text == "-1"; // in older files
    if (!isKnown) // it would silently mean the engine's choice
        value.Refuse("must be yes or no, and is");
    return text;
}

/// Returns false for numbers and references.
bool IsWord(const String& text)
{
    return !text.Empty() && !text.StartsWithOneOf("+-0123456789$[");
}

String ReadChoice(const WrittenValue& value)
{
    const String read = value.parameter.FromDisplay(value.text);
    vector<String> values, names;
    for (const auto& [stored, display] : value.parameter.GetChoices()) {
        values.push_back(stored);
        names.push_back(display);
    }
    // If some values are words, such as "High" or "2K", the renderer may know more of them.
    const auto isNumber = [](const String& stored) {
        return !stored.ContainsOneNotOf("+-.0123456789");
    };
    if (!IsWord(read) || values.empty() || !std::ranges::all_of(values, isNumber))
        return read;

    const std::optional<bool> state = ReadSwitch(read);
    if (!state || values != vector<String>{"0", "1"})
        value.Refuse("must be one of \"" + JoinStrings(names, "\", \"") + "\", and is");
    return *state ? "1" : "0";
}

/// "WaitForWholeJob" has an item for each job in "WaitForJobID".
String ReadChoices(const WrittenValue& value)
{
    vector<String> items = value.parameter.List_Unpack(value.text);
    for (String& item : items)
        item = ReadChoice({value.job, value.parameter, item});
    return value.parameter.List_Pack(items);
}

String ReadTime(const WrittenValue& value)
{
    if (!ReadWrittenTime)
        return value.text;

    const std::optional<Time> time = ReadWrittenTime(value.text);
    if (!time && (value.parameter.GetName() %= p_StartAfter))
        value.Refuse("must be a time such as 2027/01/31 08:30, and is");
    return time && *time ? String(std::to_string(time->TotalMilliseconds())) : value.text;
}

String ReadID(const WrittenValue& value, const map<UID, String>& pools)
{
    if (UID id; id.FromString(value.text))
        return value.text;
    const bool isPool = value.parameter.GetName() %= p_Pool;
    const std::optional<UID> pool = isPool ? FindPool(value.text, pools) : std::nullopt;
    if (!pool)
        value.Refuse("needs an ID, and there is none for");
    return pool->ToString();
}

/// Only the job's own functions know which texts around an ID they accept.
String ReadEngines(const WrittenValue& value)
{
    const String& name = value.parameter.GetName();
    const String list = String(value.text).Replace(";", ",");
    const std::shared_ptr<Job> job = JobFactory::CreateJob(value.job.Type());
    for (const String& item : SplitAndTrim(list, ",")) {
        job->Set(name, item);
        const bool hasID = !job->IncludeEngines().empty() || !job->ExcludeEngines().empty();
        if (!hasID && !item.Empty() && !(item %= "none"))
            value.Refuse("needs the ID of each worker or pool, and is");
    }
    return list;
}

}

String ReadJobValue(const Job& job, const String& name, const String& text,
                    const map<UID, String>& pools)
{
    const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), name);
    if (!parameter || text.Empty())
        return text;

    const WrittenValue value{job, *parameter, String(text).Trim()};
    if ((name %= p_IncludeEngines) || (name %= p_ExcludeEngines))
        return ReadEngines(value);
    if (name %= p_RAM)
        return ReadMegabytes(parameter->FromDisplay(value.text));
    switch (parameter->GetType()) {
    case Parameter::Int:
    case Parameter::Uint:
    case Parameter::Float: return parameter->FromDisplay(value.text);
    case Parameter::BoolOverride: return ReadOverride(value);
    case Parameter::Choice: return ReadChoice(value);
    case Parameter::TextList: return parameter->GetChoicesCount() ? ReadChoices(value) : text;
    case Parameter::Time: return ReadTime(value);
    case Parameter::ID: return ReadID(value, pools);
    default: return text;
    }
}

}
