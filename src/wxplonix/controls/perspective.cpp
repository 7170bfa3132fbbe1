#include "controls/perspective.h"

#include <wx/tokenzr.h>

namespace plonix {

wxString Perspective::ToString() const
{
    wxString text;
    for (const TabGroup& group : groups) {
        if (!text.empty())
            text += "|";
        text += group.name + "=";
        for (size_t i = 0; i < group.pages.size(); i++) {
            if (i > 0)
                text += ",";
            if (group.pages[i] == selected)
                text += "*";
            else if (i == group.active)
                text += "+";
            text << group.pages[i];
        }
    }
    return text + "@" + sizes;
}

std::optional<Perspective> Perspective::Parse(const wxString& text, size_t pageCount)
{
    Perspective perspective;
    perspective.sizes = text.AfterFirst('@');
    std::vector<bool> placed(pageCount);

    for (const wxString& part : wxStringTokenize(text.BeforeFirst('@'), "|")) {
        TabGroup group;
        group.name = part.BeforeFirst('=');
        for (wxString item : wxStringTokenize(part.AfterFirst('='), ",")) {
            const bool selected = item.StartsWith("*", &item);
            const bool active = item.StartsWith("+", &item);
            unsigned long page = 0;
            if (!item.ToULong(&page) || page >= pageCount || placed[page])
                continue;
            placed[page] = true;
            if (selected)
                perspective.selected = page;
            if (selected || active)
                group.active = group.pages.size();
            group.pages.push_back(page);
        }
        if (!group.pages.empty())
            perspective.groups.push_back(std::move(group));
    }
    if (perspective.groups.empty())
        return std::nullopt;

    for (size_t page = 0; page < pageCount; page++) {
        if (!placed[page])
            perspective.groups.back().pages.push_back(page);
    }
    return perspective;
}

}
