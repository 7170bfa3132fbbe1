#include "jobs/parameterpresets.h"

#include <algorithm>

#include <plonix/plonixapp.h>
#include <zelk/optionsfile.h>

#include "jobs/storeditems.h"

namespace plonix {
namespace {

constexpr const char* k_List = "Presets";

}

ParameterPresets::ParameterPresets(const UID& product, const String& parameter)
    : m_Section(product.ToString()),
      m_Parameter(parameter),
      m_Names(SplitItems(PlonixApp::GetOptions().GetValue(m_Section, KeyOf(k_List), String())))
{
    for (String& name : m_Names)
        name.Trim(); // older files have blanks after the commas
}

String ParameterPresets::Get(size_t index) const
{
    return PlonixApp::GetOptions().GetValue(m_Section, KeyOf(m_Names.at(index)), String());
}

bool ParameterPresets::IsUsable(const String& name)
{
    return !name.Empty() && !(name %= k_List);
}

size_t ParameterPresets::Store(const String& name, const String& value)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    const auto found =
        std::ranges::find_if(m_Names, [&name](const String& stored) { return stored %= name; });
    const size_t index = found - m_Names.begin();
    if (found == m_Names.end()) {
        m_Names.push_back(name);
        SaveNames();
    }
    options.SetValue(m_Section, KeyOf(m_Names[index]), value);
    return index;
}

void ParameterPresets::Delete(size_t index)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    options.ClearKey(m_Section, KeyOf(m_Names.at(index)));
    m_Names.erase(m_Names.begin() + static_cast<ptrdiff_t>(index));
    SaveNames();
}

void ParameterPresets::SaveNames() const
{
    OptionsFile& options = PlonixApp::GetOptions();
    if (m_Names.empty())
        options.ClearKey(m_Section, KeyOf(k_List));
    else
        options.SetValue(m_Section, KeyOf(k_List), JoinItems(m_Names));
}

}
