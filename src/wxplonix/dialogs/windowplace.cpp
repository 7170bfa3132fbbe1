#include "dialogs/windowplace.h"

#include <algorithm>

#include <wx/display.h>
#include <wx/settings.h>

namespace plonix {

vector<wxRect> WorkAreas()
{
    vector<wxRect> areas;
    for (unsigned int i = 0; i < wxDisplay::GetCount(); ++i)
        areas.push_back(wxDisplay(i).GetClientArea());
    return areas;
}

int CaptionHeight(wxWindow* window)
{
    constexpr int k_Usual = 20;
    const int height = wxSystemSettings::GetMetric(wxSYS_CAPTION_Y, window);
    return height > 0 ? height : k_Usual;
}

bool IsReachable(const wxRect& window, std::span<const wxRect> workAreas)
{
    constexpr int k_TitleHeight = 20;
    constexpr int k_EnoughWidth = 100;

    const wxRect title(window.x, window.y, window.width, std::min(window.height, k_TitleHeight));
    return std::ranges::any_of(workAreas, [&](const wxRect& area) {
        const wxRect visible = area.Intersect(title);
        return visible.height * 2 > title.height
            && visible.width >= std::min(window.width, k_EnoughWidth);
    });
}

wxRect FitToDisplays(wxRect window, std::span<const wxRect> workAreas)
{
    wxRect all;
    for (const wxRect& area : workAreas) {
        if (area.Intersects(window))
            all.Union(area);
    }
    window.width = std::min(window.width, all.width);
    window.height = std::min(window.height, all.height);
    window.x = std::clamp(window.x, all.x, all.x + all.width - window.width);
    window.y = std::clamp(window.y, all.y, all.y + all.height - window.height);
    return window;
}

wxRect Widen(wxRect window, int width, std::span<const wxRect> workAreas)
{
    const wxRect display = std::ranges::max(workAreas, {}, [&window](const wxRect& area) {
        const wxRect visible = area.Intersect(window);
        return visible.width * visible.height;
    });
    width = std::min(width, display.width);
    if (width > window.width) {
        window.width = width;
        window.x = std::clamp(window.x, display.x, display.x + display.width - width);
    }
    return window;
}

}
