#include <wx/wxpnotebook.h>

#include <ranges>

#include <wx/wupdlock.h>

#include <plonix/plonixapp.h>
#include <wx/activewindow.h>
#include <wx/wxpstring.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "controls/perspective.h"
#include "controls/wxpdockart.h"
#include "controls/wxptabart.h"

namespace plonix {
namespace {

constexpr long k_Style =
    wxAUI_NB_TOP | wxAUI_NB_TAB_SPLIT | wxAUI_NB_TAB_MOVE | wxAUI_NB_SCROLL_BUTTONS | wxBORDER_NONE;
constexpr const char* k_Section = "Window";
/// A pane of the toolkit's notebook that holds no pages.
constexpr const char* k_PlaceholderPane = "dummy";

}

wxpNotebook::wxpNotebook(wxWindow* parent, int id, const String& layoutKey)
    : wxAuiNotebook(parent, id, wxDefaultPosition, wxDefaultSize, k_Style),
      wxpColorManaged(this),
      m_LayoutKey(layoutKey)
{
    SetArtProvider(new wxpTabArt);
    m_mgr.SetFlags(wxAUI_MGR_ALLOW_FLOATING | wxAUI_MGR_TRANSPARENT_HINT | wxAUI_MGR_HINT_FADE
                   | wxAUI_MGR_NO_VENETIAN_BLINDS_FADE | wxAUI_MGR_LIVE_RESIZE);
    m_mgr.SetArtProvider(new wxpDockArt);

    Bind(wxEVT_AUINOTEBOOK_DRAG_MOTION, &wxpNotebook::OnTabDragged, this);
    Bind(wxEVT_AUINOTEBOOK_END_DRAG, &wxpNotebook::OnTabDropped, this);
    Bind(wxEVT_CHAR_HOOK, &wxpNotebook::OnKey, this);
    // The manager ends the drag of a sash here, and sends no event for it.
    m_mgr.Bind(wxEVT_LEFT_UP, [this](wxMouseEvent& event) {
        event.Skip();
        CallAfter(&wxpNotebook::SaveLayout);
    });
    // The toolkit would select the page that the focus moves into. Open cell editors of the parents
    // still need the event.
    Bind(wxEVT_CHILD_FOCUS,
         [this](wxChildFocusEvent& event) { GetParent()->ProcessWindowEvent(event); });
}

/// The usual keys for the next and the previous page
void wxpNotebook::OnKey(wxKeyEvent& event)
{
    const int key = event.GetKeyCode();
    if (event.ControlDown() && (key == WXK_TAB || key == WXK_PAGEDOWN || key == WXK_PAGEUP))
        AdvanceSelection(key == WXK_TAB ? !event.ShiftDown() : key == WXK_PAGEDOWN);
    else
        event.Skip();
}

/// The toolkit would also give the pages new numbers, by which their owners know them.
void wxpNotebook::OnTabDragged(wxAuiNotebookEvent& event)
{
    std::vector<wxWindow*> pages(GetPageCount());
    for (size_t page = 0; page < pages.size(); page++)
        pages[page] = GetPage(page);
    wxAuiNotebook::OnTabDragMotion(event);
    for (size_t page = 0; page < pages.size(); page++)
        m_tabs.MovePage(pages[page], page);
}

/// The toolkit would take the position of the tab for the number of its page.
void wxpNotebook::OnTabDropped(wxAuiNotebookEvent& event)
{
    const int page = m_curPage;
    wxAuiNotebook::OnTabEndDrag(event);
    m_curPage = page;
    SaveLayout();
}

/// The toolkit also gives the page the focus, which would raise an inactive window above the one
/// that the user works in.
int wxpNotebook::DoModifySelection(size_t page, bool events)
{
    if (ParentIsActive(this))
        return wxAuiNotebook::DoModifySelection(page, events);
    if (static_cast<int>(page) == m_curPage)
        return m_curPage;

    m_KeepFocus = true;
    const int previous = wxAuiNotebook::DoModifySelection(page, /*events=*/false);
    m_KeepFocus = false;
    // The handlers update only what is on the screen.
    if (events) {
        wxAuiNotebookEvent event(wxEVT_AUINOTEBOOK_PAGE_CHANGED, GetId());
        event.SetEventObject(this);
        event.SetSelection(static_cast<int>(page));
        event.SetOldSelection(previous);
        ProcessWindowEvent(event);
    }
    return previous;
}

/// Pages that are not on the screen don't get the focus.
bool wxpNotebook::IsShownOnScreen() const
{
    return !m_KeepFocus && wxAuiNotebook::IsShownOnScreen();
}

bool wxpNotebook::LoadLayout()
{
    if (m_LayoutKey.Empty())
        return false;
    const String layout = PlonixApp::GetOptions().GetValue(k_Section, m_LayoutKey, String());
    return !layout.Empty() && LoadPerspective(ToWx(layout));
}

void wxpNotebook::SaveLayout()
{
    if (!m_LayoutKey.Empty())
        PlonixApp::GetOptions().SetValue(k_Section, m_LayoutKey, FromWx(SavePerspective()));
}

wxString wxpNotebook::SavePerspective() const
{
    auto* self = const_cast<wxpNotebook*>(this); // the toolkit's lookups are not const
    Perspective perspective;
    perspective.selected = GetSelection();
    perspective.sizes = self->m_mgr.SavePerspective();

    const wxAuiPaneInfoArray& panes = self->m_mgr.GetAllPanes();
    for (size_t i = 0; i < panes.size(); i++) {
        if (panes[i].name == k_PlaceholderPane)
            continue;
        const wxAuiTabCtrl* tabs = self->TabsOf(panes[i].window);
        if (!tabs)
            continue;
        TabGroup group{panes[i].name, {}, size_t(tabs->GetActivePage())};
        for (size_t page = 0; page < tabs->GetPageCount(); page++)
            group.pages.push_back(FindPage(tabs->GetWindowFromIdx(page)));
        perspective.groups.push_back(std::move(group));
    }
    return perspective.ToString();
}

/// Returns the tabs of the group that the pane shows, or null.
wxAuiTabCtrl* wxpNotebook::TabsOf(wxWindow* pane)
{
    for (size_t page = 0; page < GetPageCount(); page++) {
        wxAuiTabCtrl* tabs = TabsOfPage(page);
        if (GetTabFrameFromTabCtrl(tabs) == pane)
            return tabs;
    }
    return nullptr;
}

wxAuiTabCtrl* wxpNotebook::TabsOfPage(size_t page)
{
    wxAuiTabCtrl* tabs = nullptr;
    int position = 0;
    FindTab(GetPage(page), &tabs, &position);
    return tabs;
}

void wxpNotebook::MovePage(size_t page, wxAuiTabCtrl* to)
{
    wxAuiTabCtrl* from = TabsOfPage(page);
    wxAuiNotebookPage info = from->GetPage(from->GetIdxFromWindow(GetPage(page)));
    info.active = false;
    from->RemovePage(info.window);
    to->AddPage(info.window, info);
}

bool wxpNotebook::LoadPerspective(const wxString& text)
{
    if (text.empty())
        return false;
    const std::optional<Perspective> perspective = Perspective::Parse(text, GetPageCount());
    if (!perspective) {
        LogWarning("Notebook loaded empty perspective but now has tabs. Try resetting Plonix "
                   "preferences");
        return false;
    }

    const wxWindowUpdateLocker noUpdates(this);
    wxAuiTabCtrl* const first = TabsOfPage(0);
    for (size_t page = 0; page < GetPageCount(); page++)
        MovePage(page, first);
    RemoveEmptyTabFrames();

    std::vector<wxAuiTabCtrl*> tabs{first};
    for (const TabGroup& group : perspective->groups | std::views::drop(1)) {
        Split(group.pages.front(), wxBOTTOM);
        tabs.push_back(TabsOfPage(group.pages.front()));
    }
    for (size_t i = 0; i < tabs.size(); i++) {
        for (const size_t page : perspective->groups[i].pages)
            MovePage(page, tabs[i]);
    }
    for (size_t i = 0; i < tabs.size(); i++) {
        const TabGroup& group = perspective->groups[i];
        m_mgr.GetPane(GetTabFrameFromTabCtrl(tabs[i])).name = group.name;
        tabs[i]->SetActivePage(group.active);
        tabs[i]->DoShowHide();
    }
    m_mgr.LoadPerspective(perspective->sizes, /*update=*/false);
    for (wxAuiTabCtrl* group : tabs) // the toolkit hides what the text does not mention
        m_mgr.GetPane(GetTabFrameFromTabCtrl(group)).Show();
    m_mgr.Update();
    DoSizing();

    m_curPage = wxNOT_FOUND;
    SetSelection(perspective->selected);
    return true;
}

}
