#include <plonix/parameter.h>

#include <plonix/help.h>
#include <plonix/plonixobject.h>
#include <zelk/time.h>

#include "handlertable.h"
#include "positions.h"

namespace plonix {

int STranslateParameterFlag(const String& name)
{
    if (name %= "Parameter")
        return Parameter::JobParameter;
    for (const auto& [flag, flagName] : k_ParameterFlagNames) {
        if (name %= flagName)
            return flag;
    }
    for (int type = Parameter::None; type <= Parameter::LastError; ++type) {
        if (name %= k_ParameterTypeNames[type])
            return type;
    }
    return 0;
}

int TranslateParameterFlags(const String& names)
{
    int flags = 0;
    for (const String& name : SplitAndTrim(names, ","))
        flags |= STranslateParameterFlag(name);
    return flags;
}

Parameter::Parameter(TYPE type, int flags, OptionMap settings, Choices choices,
                     ParameterList subParams)
    : m_Type(type),
      m_Flags(flags),
      m_Settings(std::move(settings)),
      m_Choices(std::move(choices)),
      m_SubParams(std::move(subParams))
{
}

std::shared_ptr<Parameter> Parameter::DeepCopy() const
{
    auto copy = std::make_shared<Parameter>(*this);
    for (auto& subParam : copy->m_SubParams)
        subParam = subParam->DeepCopy();
    return copy;
}

const char* Parameter::GetTypeString() const
{
    if (m_Type == Invalid)
        return "Invalid";
    return m_Type >= None && m_Type < LastError ? k_ParameterTypeNames[m_Type] : "Unknown!";
}

const String& Parameter::GetSetting(std::string_view name) const
{
    const auto found = m_Settings.find(name);
    return found == m_Settings.end() ? String::Null : found->second;
}

String Parameter::GetSetting(std::string_view name, std::string_view fallback) const
{
    const auto found = m_Settings.find(name);
    return found == m_Settings.end() ? String(fallback) : found->second;
}

String Parameter::GetHelp() const
{
    return DefaultHelpTexts::IdToText(GetSetting(Setting::Help));
}

String Parameter::Time_Format() const
{
    return GetSetting(Setting::Format, k_DefaultDateTime);
}

bool Parameter::IsName(std::string_view name) const
{
    return (GetName() %= name) || (m_Type == Alternate && (GetAlternate() %= name));
}

String Parameter::Get(const PlonixObject& object, const String& name) const
{
    String value;
    if (const String& handlerName = GetSetting(Setting::GetHandler); handlerName.Empty())
        value = object.Get(name);
    else if (const auto handler = GetHandlers::Instance().Find(handlerName))
        value = (*handler)(object, name);

    if (value.Empty() && IsParameter() && !HasNoParamDefault())
        return GetDefault();
    return value;
}

void Parameter::Set(PlonixObject& object, const String& value) const
{
    const String& handlerName = GetSetting(Setting::SetHandler);
    const auto handler = handlerName.Empty() ? nullptr : SetHandlers::Instance().Find(handlerName);
    if (handler)
        (*handler)(object, GetName(), value);
    else if (value == GetDefault())
        object.Clear(GetName());
    else
        object.Set(GetName(), value);
}

bool Parameter::IsDefault(const String& value) const
{
    const String& standard = GetDefault();
    const bool lacksDefault = standard.Empty() && !value.Empty(); // 0 is not the same as nothing
    switch (m_Type) {
    case Int:
    case Time: return !lacksDefault && value.Int64() == standard.Int64();
    case Uint: return !lacksDefault && value.Uint64() == standard.Uint64();
    case Float: return !lacksDefault && value.Float64() == standard.Float64();
    case ID: return value %= standard;
    // Readers interpret these either way, so both interpretations must agree.
    case Bool:
        return value.Bool() == standard.Bool() && Bool_IsTrue(value) == Bool_IsTrue(standard);
    case BoolOverride:
        return value.Bool() == standard.Bool()
            && BoolOverride_FromString(value) == BoolOverride_FromString(standard);
    default: return value == standard || value == GetDisplay(standard);
    }
}

const String& Parameter::GetChoice(size_t position) const
{
    return position < m_Choices.size() ? m_Choices[position].first : String::Null;
}

const String& Parameter::GetChoice(const String& display) const
{
    const auto found = std::ranges::find(m_Choices, display, &Choices::value_type::second);
    return found == m_Choices.end() ? String::Null : found->first;
}

const String& Parameter::GetDisplay(size_t position) const
{
    return position < m_Choices.size() ? m_Choices[position].second : String::Null;
}

String Parameter::GetDisplay(const String& value) const
{
    const auto found = std::ranges::find(m_Choices, value, &Choices::value_type::first);
    if (found != m_Choices.end())
        return found->second;

    const uint64 position = value.Uint64();
    return !HasNoParamDefault() && position < m_Choices.size() ? GetDisplay(position) : value;
}

String Parameter::FromDisplay(const String& text) const
{
    const bool isNumber = m_Type == Int || m_Type == Uint || m_Type == Float;
    if ((!isNumber && m_Type != Choice && m_Type != TextList)
        || std::ranges::count(m_Choices, text, &Choices::value_type::first) > 0)
        return text;

    const auto named = std::ranges::find_if(
        m_Choices, [&text](const auto& choice) { return choice.second %= text; });
    if (named != m_Choices.end())
        return named->first;

    const auto numberAfter = [&](const String& label) -> String {
        const bool isLabeled = isNumber && !label.Empty() && (text.Left(label.Length()) %= label);
        return isLabeled ? text.Mid(label.Length()).Trim() : String();
    };
    if (const String number = numberAfter(Number_GetCustom()); !number.Empty())
        return number;
    if (const String number = numberAfter(Number_GetNegativeCustom()); !number.Empty())
        return number.StartsWith("-") ? number : "-" + number; // editors show it without the sign
    return text;
}

String Parameter::Bool_GetValue(bool value) const
{
    return value ? GetSetting(Setting::True, k_Yes) : GetSetting(Setting::False, k_No);
}

bool Parameter::Bool_IsTrue(const String& text) const
{
    if (text %= Bool_GetValue(true))
        return true;
    return !(text %= Bool_GetValue(false)) && text.Bool();
}

String Parameter::BoolOverride_GetOverrideText() const
{
    return GetSetting(Setting::OverrideText, "Engine Default");
}

String Parameter::BoolOverride_ToString(plonix::BoolOverride value) const
{
    switch (value) {
    case plonix::BoolOverride::True: return Bool_GetValue(true);
    case plonix::BoolOverride::False: return Bool_GetValue(false);
    default: return BoolOverride_GetOverrideText();
    }
}

String Parameter::BoolOverride_ToString(signed char value) const
{
    return BoolOverride_ToString(static_cast<plonix::BoolOverride>(value));
}

BoolOverride Parameter::BoolOverride_FromString(const String& text) const
{
    if (text == "1" || (text %= Bool_GetValue(true)))
        return plonix::BoolOverride::True;
    if (text == "0" || (text %= Bool_GetValue(false)))
        return plonix::BoolOverride::False;
    return plonix::BoolOverride::UseOverride;
}

void Parameter::Number_GetRange(int& lowest, int& highest) const
{
    lowest = static_cast<int>(Number_GetRange().LeftFirst("|").Int64());
    highest = static_cast<int>(Number_GetRange().RightFirst("|").Int64());
}

void Parameter::Number_GetRange(double& lowest, double& highest) const
{
    lowest = Number_GetRange().LeftFirst("|").Float64();
    highest = Number_GetRange().RightFirst("|").Float64();
}

OptionMap Parameter::Number_GetSpecial() const
{
    OptionMap special;
    for (const auto& [value, display] : m_Choices)
        special[value] = display;
    return special;
}

std::shared_ptr<const Parameter> Parameter::GetSubParam(size_t position) const
{
    return ElementAt(m_SubParams, position);
}

std::shared_ptr<const Parameter> Parameter::GetSubParam(std::string_view name) const
{
    if (name.empty())
        return nullptr;
    for (const auto& subParam : m_SubParams) {
        if (subParam->IsName(name))
            return subParam;
    }
    return nullptr;
}

void Parameter::ExpandHelp()
{
    RewriteHelp(DefaultHelpTexts::IdToText);
}

void Parameter::SimplifyHelp()
{
    RewriteHelp(DefaultHelpTexts::TextToId);
}

void Parameter::RewriteHelp(String (*rewrite)(const String&))
{
    if (const auto help = m_Settings.find(Setting::Help); help != m_Settings.end())
        help->second = rewrite(help->second);
    for (const auto& subParam : m_SubParams)
        subParam->RewriteHelp(rewrite);
}

}
