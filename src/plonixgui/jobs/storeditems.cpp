#include "jobs/storeditems.h"

namespace plonix {
namespace {

constexpr std::string_view k_Escaped = "\\,\"";

}

String JoinItems(const vector<String>& items)
{
    String text;
    for (size_t i = 0; i < items.size(); i++) {
        if (i > 0)
            text += ',';
        for (const char c : items[i]) {
            if (k_Escaped.find(c) != std::string_view::npos)
                text += '\\';
            text += c;
        }
    }
    return text;
}

vector<String> SplitItems(const String& text)
{
    if (text.Empty())
        return {};

    vector<String> items(1);
    for (int i = 0; i < text.Length(); i++) {
        const bool escape = text[i] == '\\' && i + 1 < text.Length()
            && k_Escaped.find(text[i + 1]) != std::string_view::npos;
        if (text[i] == ',')
            items.emplace_back();
        else
            items.back() += text[escape ? ++i : i];
    }
    return items;
}

void RememberItem(vector<String>& items, const String& latest, size_t limit)
{
    std::erase(items, latest);
    items.insert(items.begin(), latest);
    if (items.size() > limit)
        items.resize(limit);
}

}
