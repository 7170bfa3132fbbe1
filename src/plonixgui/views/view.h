#pragma once

#include <plonix/stringhelpers.h>

#include "views/viewfilter.h"

namespace plonix {

/// What a tab of the view notebook shows: some of the farm's lists, and which of their records.
class View {
public:
    /// The numbers are stored in the options.
    enum Flag { Work = 0x02, Jobs = 0x04, Engines = 0x08, FilterBarOpen = 0x80 };
    static constexpr int k_AllLists = Work | Jobs | Engines;

    View(const String& name, int flags) : m_Name(name), m_Flags(flags) {}
    /// Reads what ToMap returns. Missing settings are empty.
    explicit View(const OptionMap& settings);

    /// Reads the view from the options section of this tab.
    static View Load(size_t index);
    /// Leaves the other settings of the section as they are.
    void Save(size_t index) const;
    OptionMap ToMap() const;

    /// The options section of a tab. The positions of its sashes are kept there too.
    static String SectionOf(size_t index);

    const String& Name() const { return m_Name; }
    void SetName(const String& name) { m_Name = name; }

    bool Has(Flag flag) const { return m_Flags & flag; }
    int Lists() const { return m_Flags & k_AllLists; }
    void SetLists(int lists) { m_Flags = (m_Flags & ~k_AllLists) | lists; }
    void Set(Flag flag, bool on) { m_Flags = on ? m_Flags | flag : m_Flags & ~flag; }

    /// Always applies.
    const ViewFilter& MainFilter() const { return m_MainFilter; }
    void SetMainFilter(ViewFilter filter) { m_MainFilter = std::move(filter); }
    /// Applies while the filter bar is open.
    const ViewFilter& ListFilter() const { return m_ListFilter; }
    void SetListFilter(ViewFilter filter) { m_ListFilter = std::move(filter); }

    template <class Record>
    bool Passes(const Record& record) const
    {
        return m_MainFilter.Passes(record) && (!Has(FilterBarOpen) || m_ListFilter.Passes(record));
    }

private:
    String m_Name;
    int m_Flags = 0;
    ViewFilter m_MainFilter;
    ViewFilter m_ListFilter;
};

}
