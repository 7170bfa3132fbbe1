#include <plonix/job.h>

#include <cctype>

#include <plonix/commandarguments.h>
#include <plonix/messenger.h>
#include <plonix/processinfo.h>
#include <plonix/workevents.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// Splits a list such as A=1; B="x;y"; C=x\;y. A quote behind a digit, as in 24", or one that is not
/// closed encloses nothing.
vector<String> SplitOverrides(std::string_view list)
{
    vector<String> entries(1);
    bool quoted = false;
    for (size_t i = 0; i < list.size(); ++i) {
        if (list[i] == ';' && !quoted) {
            entries.emplace_back();
            continue;
        }
        const bool isInchMark = i > 0 && std::isdigit(static_cast<unsigned char>(list[i - 1]));
        if (list[i] == '"')
            quoted = !quoted && !isInchMark && list.find('"', i + 1) != list.npos;
        else if (list[i] == '\\' && i + 1 < list.size())
            entries.back() += list[i++];
        entries.back() += list[i];
    }
    return entries;
}

void ApplyEnvironmentOverrides(const String& overrides, Platform::TempEnvMap& environment)
{
    for (const String& entry : SplitOverrides(overrides)) {
        const int equals = entry.Find('=');
        const String name = entry.Left(std::max(equals, 0)).Trim();
        const Path value = entry.Mid(equals + 1).Trim();
        if (!name.Empty() && !value.Empty())
            environment.Set(name,
                            IsEnclosed(value) ? value.Dequote().Replace("\\\"", "\"")
                                              : String(value).Replace("\\;", ";"));
    }
}

}

void Job::PrepareEnvironment(Platform::TempEnvMap& environment)
{
    _CallEntry here;

    LogDebug("Generating environment for " + Name());
    environment.Set("PLONIX_WORK_NAME", Name());
    environment.Set("PLONIX_WORK_ID", ID().ToString());
    environment.Set("PLONIX_JOB_NAME", FormatStringWithParameters("$(ParentName)"));
    environment.Set("PLONIX_JOB_ID", Parent().ToString());
    ApplyEnvironmentOverrides(FormatStringWithParameters("$(EnvironmentOverrides)"), environment);
}

std::shared_ptr<ProcessInfo> Job::CreateProcessObject()
{
    auto info = std::make_shared<ProcessInfo>();
    if (!EnvironmentMap())
        PrepareEnvironment(info->environment);
    return info;
}

bool Job::DoWorkParameterChange(const String& name, const String& value)
{
    _CallEntry here;

    WorkParameterChangedEvt event;
    event.job = shared_from_this();
    event.name = name;
    event.value = value;
    event.Trigger();
    if (!event.allow) {
        LogDebug("... Event Handler denied work parameter change from being sent to master");
        return false;
    }

    const auto message = WorkParameterChangedMsg::Create();
    message->Fill(ID(), event.name, event.value);
    Messenger::Send(message);
    return true;
}

void Job::SetNoteAndLog(const String& text, LogLevel level)
{
    GlobalLog(level, text);
    DoWorkParameterChange(p_Note, text);
}

bool Job::ProcessCommand(const String&, void*)
{
    return false;
}

}
