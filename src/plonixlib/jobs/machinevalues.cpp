#include <algorithm>

#include <zelk/application.h>
#include <zelk/file.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include <plonix/job.h>

#include "jobs/expansion.h"

namespace plonix {
namespace {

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

}
