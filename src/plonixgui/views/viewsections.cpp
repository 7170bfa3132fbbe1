#include "views/viewsections.h"

#include <plonix/plonixapp.h>
#include <zelk/optionsfile.h>

#include "lists/listctrlbase.h"
#include "views/view.h"

namespace plonix {

namespace {

vector<String> NamesOf(size_t position)
{
    vector<String> names{View::SectionOf(position)};
    for (const ListKind kind : {ListKind::Engines, ListKind::Jobs, ListKind::Work})
        names.emplace_back(std::to_string(static_cast<size_t>(kind) + position));
    return names;
}

}

ViewSections ViewSections::Read(size_t position)
{
    ViewSections result;
    for (const String& name : NamesOf(position))
        result.m_Sections.push_back(PlonixApp::GetOptions().GetSection(name));
    return result;
}

void ViewSections::Write(size_t position) const
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    const vector<String> names = NamesOf(position);
    for (size_t i = 0; i < names.size(); ++i) {
        options.ClearSection(names[i]);
        if (i >= m_Sections.size())
            continue;
        for (const auto& [key, value] : m_Sections[i])
            options.SetValue(names[i], key, value);
    }
}

}
