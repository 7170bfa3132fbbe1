#include <plonix/job.h>

#include <algorithm>
#include <optional>

#include <plonix/appqueries.h>
#include <plonix/jobfactory.h>
#include <plonix/mergenames.h>
#include <plonix/parameter.h>
#include <plonix/processnames.h>
#include <plonix/product.h>
#include <plonix/secrets.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include "jobs/expansion.h"
#include "jobs/scanner.h"

namespace plonix {
namespace {

/// Returns whether the parameter says where a job's images are. "$(Scene.Path)" in it is the directory
/// of the scene, not that of a translated copy, which is deleted when the job ends.
bool IsPlaceOfImages(std::string_view name)
{
    return EqualNoCase(name, p_StartDirectory) || EqualNoCase(name, p_Output)
        || EqualNoCase(name, p_ImageOutput);
}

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

std::optional<String> FindInOptionsFile(const UID& type, const String& name)
{
    OptionsFile& options = AppQueries::GetOptions();
    const IniFile::ReadLock lock(options);
    String value;
    if (options.SetSection(type.ToString()) && options.GetValue(name, value))
        return value;
    return std::nullopt;
}

std::optional<String> FindProductOption(const UID& type, const String& name)
{
    if (std::optional<String> value = FindInOptionsFile(type, name))
        return value;
    if (const auto parameter = JobFactory::GetTypeParameterInfo(type, name))
        return parameter->GetDefault();
    return std::nullopt;
}

struct MachineValue {
    std::string_view name;
    String (*get)(const String& argument);
};

String FormatCurrentTime(const String& format, const char* fallback)
{
    return Time::CurrentTime().Format(format.Empty() ? fallback : format);
}

constexpr MachineValue k_MachineValues[] = {
    {"LogDir", [](auto&) -> String { return Application::GetLogDir(); }},
    {"TempDir", [](auto&) -> String { return File::GetTempDir(); }},
    {"UserDir", [](auto&) -> String { return File::GetUserDir(); }},
    {"MachineDir", [](auto&) -> String { return File::GetMachineDir(); }},
    {"PlonixDir", [](auto&) -> String { return File::GetAppDir(); }},
    {"MachineName", [](auto&) -> String { return Application::GetMachineName(); }},
    {"MachineNumber", [](auto&) -> String { return std::to_string(TheMachineNumber()); }},
    {"SystemID", [](auto&) { return Platform::GetUniqueSystemID().ToString(); }},
    {"Environment", Platform::GetEnv},
    {"", Platform::GetEnv},
    {"CurrentDate", [](auto& format) { return FormatCurrentTime(format, k_ShortDate); }},
    {"CurrentTime", [](auto& format) { return FormatCurrentTime(format, k_DefaultTime); }},
    {"CurrentProcessID",
     [](auto&) -> String { return std::to_string(Process::CurrentProcessID()); }},
};

constexpr const char* k_CommonJobNames[] = {
    // Standard names, sorted.
    p_CPUs, p_Created, p_Creator, p_DeleteJobEvt, p_DispatchCPUs, p_EngineCleanupEvt,
    p_ExcludeEngines, p_FailureLimit, p_FinishDisposition, p_FinishedTime, p_FirstWorkEvt, p_ID,
    p_IncludeEngines, p_JobAssignWorkEvt, p_JobFinishedEvt, p_JobFirstStartedEvt, p_JobLocalFolder,
    p_Name, p_Note, p_OvertimeKill, p_Parent, p_ParentName, p_PercentDone, p_Pool, p_Priority,
    p_PriorityBoost, p_ProductID, p_RAM, p_StaggerCount, p_StaggerStart, p_StartAfter, p_Status,
    p_StatusAsString, p_Type, p_TypeString, p_UsageLimit, p_WaitForJobID, p_WaitForWholeJob,
    p_WorkAssignedEvt, p_WorkEngine, p_WorkEngineAddress, p_WorkEngineName, p_WorkFinishedEvt,
    p_WorkFinishedSuccessfulEvt, p_WorkFinishedUnsuccessfulEvt, p_WorkParameterChangedEvt,
    p_WorkPostExecuteEvt, p_WorkPostExecuteSuccessfulEvt, p_WorkPostExecuteUnsuccessfulEvt,
    p_WorkStartedEvt,
    // Names that the job, its distributor or the machine computes.
    "TempDir", "LogDir", p_ParentName, "MachineName", "MachineNumber", p_WorkFinished, p_JobSummary,
    p_PercentDone, p_StatusAsString, "UserDir", "MachineDir", "PlonixDir", "SystemID",
    "CurrentDate", "CurrentTime", p_JobLocalFolder, "CurrentProcessID", "Environment"};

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

String ExpandForDisplay(const String& text, const Job& job)
{
    const Expansion expansion;
    try {
        return Expansion::Loggable(job.FormatStringWithParameters(text));
    } catch (const Exception& e) {
        return e.Message();
    }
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
    std::optional<RawValuesScope> raw;
    if (IsPlaceOfImages(reference.name))
        raw.emplace();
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

String Job::_DoGetOption(const String& name, bool& found) const
{
    const UID type = Type();
    if (!JobFactory::GetProduct(type))
        return {};

    std::optional<String> value = FindProductOption(type, name);
    found |= value.has_value();
    return std::move(value).value_or(String::Null);
}

String SGetProductOption(const UID& type, const String& name, const String& fallback)
{
    return FindProductOption(type, name).value_or(fallback);
}

String Job::_GetNonJobParameter(const String& text)
{
    const Reference reference(text);
    const auto row = std::ranges::find_if(k_MachineValues, [&](const MachineValue& value) {
        return std::ranges::equal(value.name, reference.name, {}, LowerCase, LowerCase);
    });
    if (row == std::end(k_MachineValues))
        return {};

    const String value = row->get(reference.argument);
    if (value.Empty())
        return {};
    return ProcessParameterNameCommands(value, reference.commands, nullptr, nullptr);
}

vector<String> Job::CommonParameterNames()
{
    return {std::begin(k_CommonJobNames), std::end(k_CommonJobNames)};
}

}
