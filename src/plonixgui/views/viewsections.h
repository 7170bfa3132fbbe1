#pragma once

#include <zelk/inifile.h>

namespace plonix {
using namespace zelk;

/// What the options contain for one view: its settings, its sashes, and the columns of its lists.
///
/// The names of these sections contain the position of the view's tab, so a view that gets another
/// position must take its sections along.
class ViewSections {
public:
    /// Those of a new view.
    ViewSections() = default;

    static ViewSections Read(size_t position);
    /// Replaces what is stored for this position.
    void Write(size_t position) const;

private:
    vector<IniFile::Keys> m_Sections;
};

}
