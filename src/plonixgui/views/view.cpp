#include "views/view.h"

#include <plonix/plonixapp.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

namespace plonix {

namespace {

constexpr const char* o_ViewName = "ViewName";
constexpr const char* o_Flags = "Flags";
constexpr const char* o_Filter = "Filter";
constexpr const char* o_FilterType = "FilterType";
constexpr const char* o_MainFilter = "MainFilter";
constexpr const char* o_MainFilterType = "MainFilterType";

String Find(const OptionMap& settings, const char* name)
{
    const auto found = settings.find(name);
    return found == settings.end() ? String() : found->second;
}

ViewFilter ReadFilter(const OptionMap& settings, const char* text, const char* type)
{
    const int stored = Find(settings, type).Int();
    const bool known = stored == ViewFilter::EnginesByWork || stored == ViewFilter::WorkByEngine;
    return ViewFilter(Find(settings, text),
                      known ? static_cast<ViewFilter::Type>(stored) : ViewFilter::AllByParameter);
}

/// Files of early versions have a key for each list instead of the flags.
int ReadFlags(const OptionMap& settings)
{
    if (settings.contains(o_Flags))
        return Find(settings, o_Flags).Int();
    return (settings.contains("ViewWork") ? View::Work : 0)
        | (settings.contains("ViewJobs") ? View::Jobs : 0)
        | (settings.contains("ViewEngines") ? View::Engines : 0);
}

}

View::View(const OptionMap& settings)
    : m_Name(Find(settings, o_ViewName)),
      m_Flags(ReadFlags(settings)),
      m_MainFilter(ReadFilter(settings, o_MainFilter, o_MainFilterType)),
      m_ListFilter(ReadFilter(settings, o_Filter, o_FilterType))
{
    if (m_Name.Empty())
        m_Name += ' '; // a tab needs a caption
}

String View::SectionOf(size_t index)
{
    return SFormat("View %zu", index);
}

View View::Load(size_t index)
{
    return View(PlonixApp::GetOptions().GetSection(SectionOf(index)));
}

void View::Save(size_t index) const
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    for (const auto& [name, value] : ToMap())
        options.SetValue(SectionOf(index), name, value);
}

OptionMap View::ToMap() const
{
    return {{o_ViewName, m_Name},
            {o_Flags, SFormat("%d", m_Flags)},
            {o_Filter, m_ListFilter.Text()},
            {o_FilterType, SFormat("%d", m_ListFilter.GetType())},
            {o_MainFilter, m_MainFilter.Text()},
            {o_MainFilterType, SFormat("%d", m_MainFilter.GetType())}};
}

}
