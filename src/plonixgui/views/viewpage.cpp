#include "views/viewpage.h"

#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/plonixapp.h>
#include <wx/wxpsplitterwindow.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

#include "lists/enginelistctrl.h"
#include "lists/joblistctrl.h"
#include "lists/worklistctrl.h"
#include "views/viewfilterctrl.h"

namespace plonix {

/// Two lists, or a list and another splitter, one above the other. Remembers where the user puts
/// the sash.
class ViewPage::Splitter : public wxpSplitterWindow {
public:
    /// The sash starts at 1 / `divisor` of the height.
    Splitter(wxWindow* parent, size_t view, int number, int divisor)
        : wxpSplitterWindow(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize,
                            wxSP_3DSASH | wxSP_LIVE_UPDATE, "splitterWindow"),
          m_Section(View::SectionOf(view)),
          m_Key(SFormat("Splitter %d", number)),
          m_Divisor(divisor)
    {
        SetMinimumPaneSize(50);
        Bind(wxEVT_SIZE, &Splitter::OnSize, this);
        Bind(wxEVT_SPLITTER_SASH_POS_CHANGING, &Splitter::OnDrag, this);
        Bind(wxEVT_SPLITTER_SASH_POS_CHANGED, &Splitter::OnDragged, this);
    }

    void Split(wxWindow* top, wxWindow* bottom) { SplitHorizontally(top, bottom); }
    /// While the sash above it moves, the lower pane of `inner` keeps its height.
    void SetInner(Splitter* inner) { m_Inner = inner; }

private:
    /// The lists keep their shares of the height until the user moves the sash. Then the upper one
    /// keeps its height, as far as there is space for the others.
    void OnSize(wxSizeEvent& event)
    {
        event.Skip();
        if (GetSashGravity() > 0)
            return; // the sash above is being moved
        const int stored = PlonixApp::GetOptions().GetValue(m_Section, m_Key, 0);
        SetSashPosition(LimitSash(stored > 0 ? stored : GetClientSize().y / m_Divisor));
    }

    /// Leaves every list its minimum height.
    int LimitSash(int position) const
    {
        const int lists = m_Inner ? 2 : 1;
        const int below = lists * GetMinimumPaneSize() + lists * GetSashSize();
        return std::max(std::min(position, GetClientSize().y - below), GetMinimumPaneSize());
    }

    void OnDrag(wxSplitterEvent& event)
    {
        if (event.GetEventObject() != this)
            return event.Skip();
        event.SetSashPosition(LimitSash(event.GetSashPosition()));
        m_Dragged = true;
        if (m_Inner)
            m_Inner->SetSashGravity(1);
    }

    /// Resizing the window moves the sash too.
    void OnDragged(wxSplitterEvent& event)
    {
        if (event.GetEventObject() != this || !std::exchange(m_Dragged, false))
            return event.Skip();

        const OptionsFile::PauseAutoWrite pause(PlonixApp::GetOptions());
        SavePosition();
        if (m_Inner) {
            m_Inner->SavePosition();
            m_Inner->SetSashGravity(0);
        }
    }

    void SavePosition() const
    {
        PlonixApp::GetOptions().SetValue(m_Section, m_Key, GetSashPosition());
    }

    const String m_Section;
    const String m_Key;
    const int m_Divisor;
    Splitter* m_Inner = nullptr;
    bool m_Dragged = false;
};

ViewPage::ViewPage(wxWindow* parent, View& view, size_t index, std::function<void()> onFiltered)
    : wxpPanel(parent),
      m_OnFiltered(std::move(onFiltered))
{
    SetBGColor(ColorName::WindowBG);
    SetSizer(new wxBoxSizer(wxVERTICAL));
    SetTo(view, index);
}

void ViewPage::SetTo(View& view, size_t index)
{
    m_View = &view;
    m_Index = index;
    const wxWindowUpdateLocker freeze(this);
    m_Lists.clear();
    GetSizer()->Clear(/*delete_windows=*/true);
    AddFilterBar();
    if (wxWindow* const lists = BuildLists())
        GetSizer()->Add(lists, wxSizerFlags(1).Expand().Border());
    Layout();
}

void ViewPage::AddFilterBar()
{
    const auto onChange = [this](const ViewFilterCtrl& bar) {
        m_View->SetListFilter(bar.GetFilter());
        m_View->Set(View::FilterBarOpen, bar.IsExpanded());
        Refilter();
        m_OnFiltered();
    };
    auto* const bar =
        new ViewFilterCtrl(this, m_View->ListFilter(), View::SectionOf(m_Index), onChange);
    m_View->Set(View::FilterBarOpen, bar->IsExpanded());
    GetSizer()->Add(bar, wxSizerFlags().Expand().Border());
}

/// Work is at the top, then jobs, then engines. Returns null if the view shows no list.
wxWindow* ViewPage::BuildLists()
{
    vector<View::Flag> kinds;
    for (const View::Flag kind : {View::Work, View::Jobs, View::Engines}) {
        if (m_View->Has(kind))
            kinds.push_back(kind);
    }
    if (kinds.empty())
        return nullptr;
    if (kinds.size() == 1)
        return NewList(this, kinds[0]);

    auto* const outer = new Splitter(this, m_Index, /*number=*/0, /*divisor=*/kinds.size());
    if (kinds.size() == 2) {
        ListCtrlBase* const bottom = NewList(outer, kinds[1]);
        outer->Split(NewList(outer, kinds[0]), bottom);
        return outer;
    }

    ListCtrlBase* const top = NewList(outer, kinds[0]);
    auto* const inner = new Splitter(outer, m_Index, /*number=*/1, /*divisor=*/2);
    ListCtrlBase* const middle = NewList(inner, kinds[1]);
    inner->Split(middle, NewList(inner, kinds[2]));
    outer->SetInner(inner);
    outer->Split(top, inner);
    return outer;
}

ListCtrlBase* ViewPage::NewList(wxWindow* parent, View::Flag kind)
{
    const auto id = [this](ListKind first) {
        return static_cast<int>(first) + static_cast<int>(m_Index);
    };
    const auto filter = [this](const auto& record) { return m_View->Passes(record); };

    ListCtrlBase* list = nullptr;
    if (kind == View::Work)
        list = new WorkListCtrl(parent, id(ListKind::Work), filter);
    else if (kind == View::Jobs)
        list = new JobListCtrl(parent, id(ListKind::Jobs), filter);
    else
        list = new EngineListCtrl(parent, id(ListKind::Engines), filter);
    return m_Lists.emplace_back(list);
}

void ViewPage::Refilter()
{
    for (ListCtrlBase* const list : m_Lists)
        list->Refilter();
}

void ViewPage::Awake()
{
    for (ListCtrlBase* const list : m_Lists)
        list->ShowChanges();
    if (!m_Lists.empty())
        m_Lists.front()->SetFocus();
}

}
