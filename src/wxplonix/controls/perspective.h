#pragma once

#include <optional>
#include <vector>

#include <wx/string.h>

namespace plonix {

/// The pages of one group of tabs.
struct TabGroup {
    wxString name;
    std::vector<size_t> pages;
    /// A position in `pages`.
    size_t active = 0;
};

/// How the pages of a notebook are arranged. Its string has the form "A=0,*2|B=3,+1@SIZES": the
/// groups with their pages, '*' before the selected page and '+' before the visible page of each
/// other group. SIZES belongs to the toolkit.
struct Perspective {
    std::vector<TabGroup> groups;
    size_t selected = 0;
    wxString sizes;

    wxString ToString() const;
    /// Returns a perspective that has each of the pages 0 to `pageCount` - 1 exactly once, and no
    /// empty group. Returns nothing if the string names none of them.
    static std::optional<Perspective> Parse(const wxString& text, size_t pageCount);
};

}
