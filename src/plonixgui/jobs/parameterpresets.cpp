#include "jobs/parameterpresets.h"

#include <algorithm>

#include <plonix/plonixapp.h>
#include <zelk/optionsfile.h>

#include "jobs/storeditems.h"

namespace plonix {
namespace {

constexpr const char* k_List = "Presets";

/// Returns the index of the name, which is added unless it is there in upper or lower case.
size_t AddName(vector<String>& names, const String& name)
{
    const auto found =
        std::ranges::find_if(names, [&name](const String& other) { return other %= name; });
    const size_t index = found - names.begin();
    if (found == names.end())
        names.push_back(name);
    return index;
}

}

ParameterPresets::ParameterPresets(const UID& product, const String& parameter)
    : m_Section(product.ToString()),
      m_Parameter(parameter),
      m_Names(LoadNames())
{
}

vector<String> ParameterPresets::LoadNames() const
{
    vector<String> names =
        SplitItems(PlonixApp::GetOptions().GetValue(m_Section, KeyOf(k_List), String()));
    for (String& name : names)
        name.Trim(); // older files have blanks after the commas
    return names;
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
    const size_t index = AddName(m_Names, name);
    vector<String> stored = LoadNames();
    AddName(stored, name);
    SaveNames(stored);
    options.SetValue(m_Section, KeyOf(m_Names[index]), value);
    return index;
}

void ParameterPresets::Delete(size_t index)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    const String name = m_Names.at(index);
    options.ClearKey(m_Section, KeyOf(name));
    m_Names.erase(m_Names.begin() + static_cast<ptrdiff_t>(index));
    vector<String> stored = LoadNames();
    std::erase_if(stored, [&name](const String& other) { return other %= name; });
    SaveNames(stored);
}

void ParameterPresets::SaveNames(const vector<String>& names) const
{
    OptionsFile& options = PlonixApp::GetOptions();
    if (names.empty())
        options.ClearKey(m_Section, KeyOf(k_List));
    else
        options.SetValue(m_Section, KeyOf(k_List), JoinItems(names));
}

}
