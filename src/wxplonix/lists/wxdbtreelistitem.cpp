#include <wx/wxdbtreelistctrl.h>

#include <algorithm>

#include <wx/wxplonixcolors.h>

namespace plonix {

wxDBTreeListItem::wxDBTreeListItem(String key, TextCallback text, ColorCallback color,
                                   wxDBTreeListItem* parent)
    : m_GetText(std::move(text)),
      m_GetColor(std::move(color)),
      m_Key(std::move(key)),
      m_Parent(parent)
{
}

wxDBTreeListItem* wxDBTreeListItem::FindChild(const String& key) const
{
    if (m_ChildrenByKey.empty()) {
        const auto child = std::ranges::find(m_Children, key, &wxDBTreeListItem::m_Key);
        return child == m_Children.end() ? nullptr : *child;
    }
    const auto found = m_ChildrenByKey.find(key);
    return found == m_ChildrenByKey.end() ? nullptr : found->second;
}

String wxDBTreeListItem::GetDisplayText(const wxDBTreeListCtrl& tree, int column) const
{
    return m_GetText ? m_GetText(tree, *this, column) : String();
}

wxColour wxDBTreeListItem::GetColor(const wxDBTreeListCtrl& tree) const
{
    return m_GetColor ? m_GetColor(tree, *this) : wxpGetColor(ColorName::WindowBGDarker);
}

bool wxDBTreeListItem::Link(wxDBTreeListItem& child, size_t index)
{
    // In a large tree, most nodes have few children. Searching these is faster than an index.
    constexpr size_t k_Few = 16;

    child.m_Parent = this;
    if (FindChild(child.m_Key))
        return false;
    m_Children.insert(m_Children.begin() + index, &child);
    if (!m_ChildrenByKey.empty()) {
        m_ChildrenByKey.emplace(child.m_Key, &child);
    } else if (m_Children.size() > k_Few) {
        for (wxDBTreeListItem* const each : m_Children)
            m_ChildrenByKey.emplace(each->m_Key, each);
    }
    return true;
}

void wxDBTreeListItem::Clear()
{
    m_Children.clear();
    m_ChildrenByKey.clear();
}

}
