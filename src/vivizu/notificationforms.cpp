#include <algorithm>
#include <iterator>

#include <plonix/secrets.h>
#include <zelk/format.h>
#include <zelk/inifile.h>
#include <zelk/instream.h>
#include <zelk/log.h>
#include <zelk/outstream.h>

#include "notification.h"

namespace plonix {
namespace {

constexpr unsigned int k_RecordVersion = 5;

/// The events of version 4 and later were introduced one after the other, and each of them moved the
/// later ones.
int ConvertEvent(int event, unsigned int version)
{
    if (event > RuleEvent::Deleted)
        return event;
    if (version == 0 && event >= 1)
        event += 3; // "Job Updated", "Job Paused" and "Job Resumed"
    else if (version == 1 && event >= 2)
        event += 2; // "Job Paused" and "Job Resumed"
    if (version <= 2 && event >= 6)
        ++event; // "Work Changed"
    if (version <= 3 && event >= 5)
        ++event; // "Work Assigned"
    return event;
}

/// No action uses the password for e-mail, and files with rules are passed on.
const String& WithoutSecret(const String& key, const String& value)
{
    return IsSecret(key) ? String::Null : value;
}

/// A key of an action file that is not a setting.
struct FieldRow {
    const char* key;
    void (*read)(Notification& rule, const String& value);
};

constexpr FieldRow k_Fields[] = {
    {"AllJobs", [](auto& rule, auto& value) { rule.AllJobs = value.Bool(); }},
    {"Parameter", [](auto& rule, auto& value) { rule.Parameter = value; }},
    {"Comparison", [](auto& rule, auto& value) { rule.Comparison = value.Int(); }},
    {"Value", [](auto& rule, auto& value) { rule.Value = value; }},
    {"Event", [](auto& rule, auto& value) { rule.Event = value.Int(); }},
    {"Action", [](auto& rule, auto& value) { rule.Action = value.Int(); }},
    {"Enabled", [](auto& rule, auto& value) { rule.Enabled = value.Bool(); }},
};

}

void Notification::Save(OutStream& out) const
{
    out.Put(k_RecordVersion);
    out.Put(Enabled);
    out.Put(AllJobs);
    out.Put(Parameter);
    out.Put(Comparison);
    out.Put(Value);
    out.Put(Event);
    out.Put(OneTime);
    out.Put(Action);
    out.Put(static_cast<unsigned int>(Settings.size()));
    for (const auto& [key, value] : Settings) {
        out.Put(key);
        out.Put(WithoutSecret(key, value));
    }
}

void Notification::Load(InStream& in)
{
    unsigned int version = 0;
    in.Get(version);
    if (version > k_RecordVersion) {
        Exception::Throw("Notification", "Load", Err::BadArgument,
                         "The file was written by a later version of Vivizu");
    }

    if (version >= 5)
        in.Get(Enabled);
    in.Get(AllJobs);
    in.Get(Parameter);
    in.Get(Comparison);
    in.Get(Value);
    in.Get(Event);
    Event = ConvertEvent(Event, version);
    in.Get(OneTime);
    in.Get(Action);

    unsigned int count = 0;
    for (in.Get(count); count > 0; --count) {
        String key;
        in.Get(key);
        in.Get(Settings[key]);
    }
    LogStatus("Loaded Notification: " + Describe() + (OneTime ? " one time" : " repeating"));
}

void Notification::Save(IniFile& file) const
{
    file.InsertSection(SFormat("%u", file.SectionCount()));
    file.SetValue("AllJobs", AllJobs);
    file.SetValue("Parameter", Parameter);
    file.SetValue("Comparison", Comparison);
    file.SetValue("Value", Value);
    file.SetValue("Event", Event);
    file.SetValue("Action", Action);
    file.SetValue("Enabled", Enabled);
    for (const auto& [key, value] : Settings)
        file.SetValue(key, WithoutSecret(key, value));
}

void Notification::Load(IniFile& file)
{
    String key;
    String value;
    for (file.ResetCurrentKey(); file.GetNextValue(key, value);) {
        const auto field =
            std::ranges::find_if(k_Fields, [&](auto& row) { return key %= row.key; });
        if (field != std::end(k_Fields))
            field->read(*this, value);
        else
            Settings[key] = value;
    }
}

}
