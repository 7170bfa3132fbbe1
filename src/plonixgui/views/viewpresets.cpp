#include "views/viewpresets.h"

#include <zelk/format.h>

namespace plonix {

namespace {

constexpr const char* o_ViewPresets = "ViewPresets";

String KeyOf(const String& preset, size_t view)
{
    return preset + SFormat("-%zu", view);
}

/// Splits "{...},{...}" at the commas between the objects.
vector<String> SplitObjects(const String& text)
{
    vector<String> objects(1);
    int depth = 0;
    bool quoted = false;
    bool escaped = false;
    for (const char c : text) {
        if (c == ',' && depth == 0 && !quoted) {
            objects.emplace_back();
            continue;
        }
        if (c == '"' && !escaped)
            quoted = !quoted;
        else if (!quoted)
            depth += c == '{' ? 1 : c == '}' ? -1 : 0;
        escaped = quoted && c == '\\' && !escaped;
        objects.back() += c;
    }
    return objects;
}

}

vector<String> ViewPresets::Names() const
{
    vector<String> names;
    for (const auto& [name, views] : m_Presets)
        names.push_back(name);
    return names;
}

ViewPresets::Views ViewPresets::Find(const String& name) const
{
    Views views;
    const auto found = m_Presets.find(name);
    if (found != m_Presets.end()) {
        for (const String& settings : found->second)
            views.push_back(std::make_unique<View>(StringToOptions(settings)));
    }
    return views;
}

void ViewPresets::Read(const OptionMap& options)
{
    m_Presets.clear();
    const auto headers = options.find(o_ViewPresets);
    if (headers == options.end())
        return;

    for (const String& object : SplitObjects(headers->second)) {
        OptionMap header = StringToOptions(object);
        const String name = header["name"];
        if (name.Empty())
            continue;

        // A name can be listed twice. The last header counts.
        vector<String>& views = m_Presets[name];
        views.clear();
        const int count = header["count"].Int();
        for (int i = 0; i < count; ++i) {
            const auto view = options.find(KeyOf(name, i));
            if (view == options.end())
                break;
            views.push_back(view->second);
        }
    }
}

OptionMap ViewPresets::WithPreset(const String& name, const Views& views) const
{
    OptionMap options;
    map<String, size_t, String::ciless> counts;
    for (const auto& [preset, settings] : m_Presets)
        counts[preset] = settings.size();
    counts[name] = views.size();

    for (size_t i = 0; i < views.size(); ++i)
        options[KeyOf(name, i)] = OptionsToString(views[i]->ToMap());

    String& headers = options[o_ViewPresets];
    for (const auto& [preset, count] : counts) {
        if (!headers.Empty())
            headers += ',';
        headers += OptionsToString({{"name", preset}, {"count", SFormat("%zu", count)}});
    }
    return options;
}

}
