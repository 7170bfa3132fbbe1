#include <limits>

#include <plonix/help.h>
#include <plonix/parameter.h>
#include <zelk/exception.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "handlertable.h"
#include "positions.h"

namespace plonix {

MutableParameterInfo _NewParam(ParameterList& list, Parameter::TYPE type)
{
    return MutableParameterInfo(*list.emplace_back(std::make_shared<Parameter>(type)));
}

void MutableParameterInfo::SetType(Parameter::TYPE type)
{
    if (m_Parameter)
        m_Parameter->m_Type = type;
}

void MutableParameterInfo::SetFlags(int flags)
{
    if (m_Parameter)
        m_Parameter->m_Flags = flags & std::numeric_limits<int>::max();
}

void MutableParameterInfo::Clone(const MutableParameterInfo& other)
{
    if (!m_Parameter) {
        Exception::Throw("MutableParameterInfo", "Clone", Err::WrongState,
                         "Cannot clone into an empty object");
    }
    if (!other) {
        Exception::Throw("MutableParameterInfo", "Clone", Err::BadArgument,
                         "Cannot clone an empty object");
    }
    // The temporary protects a source that is one of the sub-parameters being replaced.
    *m_Parameter = Parameter(*other.m_Parameter);
}

void MutableParameterInfo::SetSetting(const String& name, const String& value)
{
    if (m_Parameter)
        m_Parameter->m_Settings[name] = value;
}

void MutableParameterInfo::SetName(const String& name, const String& niceName)
{
    SetSetting(Setting::Name, name);
    if (!niceName.Empty() && niceName != name)
        SetSetting(Setting::NiceName, niceName);
}

void MutableParameterInfo::SetHelp(const String& text)
{
    if (m_Parameter)
        SetSetting(Setting::Help, DefaultHelpTexts::TextToId(text));
}

void MutableParameterInfo::GetHandler(const String& name)
{
    if (GetHandlers::Instance().Find(name))
        SetSetting(Setting::GetHandler, name);
    else if (m_Parameter)
        LogWarning("No Get handler found with name: " + name);
}

void MutableParameterInfo::SetHandler(const String& name)
{
    if (SetHandlers::Instance().Find(name))
        SetSetting(Setting::SetHandler, name);
    else if (m_Parameter)
        LogWarning("No Set handler found with name: " + name);
}

void MutableParameterInfo::AddChoice(const String& value, const String& display)
{
    if (m_Parameter)
        m_Parameter->m_Choices.emplace_back(value, display.Empty() ? value : display);
}

void MutableParameterInfo::ClearSettingsAndChoices()
{
    if (!m_Parameter)
        return;
    m_Parameter->m_Settings.clear();
    m_Parameter->m_Choices.clear();
}

void MutableParameterInfo::Number_SetRange(int lowest, int highest)
{
    Number_SetRange(SFormat("%d|%d", lowest, highest));
}

void MutableParameterInfo::Multi_AddField(const String& name)
{
    if (!m_Parameter)
        return;
    vector<String> fields = m_Parameter->Multi_GetFields();
    fields.push_back(name);
    SetSetting(Setting::Names, StringsToString(fields));
}

MutableParameterInfo MutableParameterInfo::NewParam(Parameter::TYPE type)
{
    return m_Parameter ? _NewParam(m_Parameter->m_SubParams, type) : MutableParameterInfo();
}

MutableParameterInfo MutableParameterInfo::GetMutableSubParam(size_t position)
{
    if (!m_Parameter || position >= m_Parameter->m_SubParams.size())
        return {};
    return MutableParameterInfo(*m_Parameter->m_SubParams[position]);
}

ParameterList& MutableParameterInfo::GetSubParameters()
{
    if (!m_Parameter) {
        Exception::Throw("MutableParameterInfo", "GetSubParameters", Err::WrongState,
                         "Cannot get sub-parameter list on invalid parameter");
    }
    return m_Parameter->m_SubParams;
}

void MutableParameterInfo::MoveParam(size_t from, size_t to)
{
    if (m_Parameter)
        MoveElement(m_Parameter->m_SubParams, from, to);
}

void MutableParameterInfo::DeleteParam(size_t position)
{
    if (m_Parameter)
        EraseAt(m_Parameter->m_SubParams, position);
}

bool MutableParameterInfo::DeleteParam(std::string_view name)
{
    return m_Parameter
        && EraseAt(m_Parameter->m_SubParams, PositionOfName(m_Parameter->m_SubParams, name));
}

}
