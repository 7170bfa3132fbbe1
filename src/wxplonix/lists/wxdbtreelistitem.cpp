#include <wx/wxdbtreelistctrl.h>
#include <wx/wxpdrawing.h>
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
    child.m_Parent = this;
    if (!m_ChildrenByKey.try_emplace(child.m_Key, &child).second)
        return false;
    m_Children.insert(m_Children.begin() + index, &child);
    return true;
}

void wxDBTreeListItem::Clear()
{
    m_Children.clear();
    m_ChildrenByKey.clear();
}

}
