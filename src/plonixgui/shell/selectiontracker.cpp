#include "shell/selectiontracker.h"

#include <algorithm>

#include <wx/activewindow.h>
#include <wx/listbase.h>

#include "farm/enginelist.h"
#include "farm/joblist.h"
#include "farm/windows.h"
#include "farm/worklist.h"
#include "lists/listctrlbase.h"
#include "panels/infopane.h"

namespace plonix {

namespace {

constexpr size_t k_MaxEntries = 8191;
constexpr size_t k_MaxSelected = 1'000'000;
constexpr int k_Delay = 100; // milliseconds

/// New pages of the info pane have taken the focus.
void ReturnFocus(ListCtrlBase& list)
{
    // Otherwise, this would raise the window above the one in use.
    if (list.IsShownOnScreen() && ParentIsActive(&list))
        list.SetFocus();
}

}

void SelectionHistory::Push(Entry entry)
{
    while (HasNext()) {
        m_SelectedCount -= m_Entries.back().selection.size();
        m_Entries.pop_back();
    }
    m_SelectedCount += entry.selection.size();
    m_Entries.push_back(std::move(entry));
    while (m_Entries.size() > 1
           && (m_Entries.size() > k_MaxEntries || m_SelectedCount > k_MaxSelected)) {
        m_SelectedCount -= m_Entries.front().selection.size();
        m_Entries.pop_front();
    }
    m_Current = m_Entries.size() - 1;
}

SelectionTracker::SelectionTracker(InfoPane& pane) : m_Pane(pane)
{
    m_Timer.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { Apply(); });
}

/// Returns null for the lists of the info pane, which belong to the record that it shows, and for those
/// of other windows, whose events also reach the main window.
ListCtrlBase* SelectionTracker::FindList(const wxListEvent& event) const
{
    auto* const list = dynamic_cast<ListCtrlBase*>(event.GetEventObject());
    if (!list || m_Pane.IsDescendant(list)
        || wxGetTopLevelParent(list) != wxGetTopLevelParent(&m_Pane))
        return nullptr;
    return list;
}

void SelectionTracker::OnSelected(wxListEvent& event)
{
    ListCtrlBase* const list = FindList(event);
    if (!list)
        return;
    MakeCurrent(list); // at once, because a command can follow the click
    m_Selected.push_back(list->GetID(event.GetIndex()));
    m_Timer.StartOnce(k_Delay);
}

void SelectionTracker::OnDeselected(wxListEvent& event)
{
    ListCtrlBase* const list = FindList(event);
    if (list && m_Current == list)
        m_Timer.StartOnce(k_Delay);
}

void SelectionTracker::Cancel()
{
    m_Timer.Stop();
    m_Selected.clear();
}

void SelectionTracker::Clear()
{
    Cancel();
    MakeCurrent(nullptr);
    m_Pane.SetToNone();
}

void SelectionTracker::Apply()
{
    RestartEngineModeTimeout();
    ListCtrlBase* const list = m_Current;
    if (!list || !list->IsShownOnScreen())
        return;

    set<UID> selection = list->GetSelectedIDs();
    std::erase_if(m_Selected, [&](const UID& id) { return !selection.contains(id); });
    const UID record = m_Selected.empty() ? UID::Null : m_Selected.back();
    if (!ShowInfo(*list, record))
        m_Pane.SetToNone();
    m_History.Push({list, record, std::move(selection)});
    ReturnFocus(*list);
}

void SelectionTracker::MakeCurrent(ListCtrlBase* list)
{
    if (m_Current == list)
        return;
    for (ListCtrlBase* const other : ListCtrlBase::All()) {
        if (m_Current == other || m_Pane.IsDescendant(other))
            other->SetSelection({});
    }
    m_Current = list;
    m_Selected.clear();
}

/// Returns false, and leaves the info pane as it is, if the record does not exist.
bool SelectionTracker::ShowInfo(const ListCtrlBase& list, const UID& record)
{
    const auto show = [this](const auto& info, auto method) {
        if (info)
            (m_Pane.*method)(info);
        return info != nullptr;
    };
    switch (list.Kind()) {
    case ListKind::Engines: return show(EngineList::FindEngine(record), &InfoPane::SetToEngine);
    case ListKind::Jobs: return show(JobList::FindJobInfo(record), &InfoPane::SetToJob);
    case ListKind::Work: return show(WorkList::FindWork(record), &InfoPane::SetToWork);
    case ListKind::None: break;
    }
    return false;
}

void SelectionTracker::SelectPrevious()
{
    if (m_History.HasPrevious())
        Restore(m_History.Previous());
}

void SelectionTracker::SelectNext()
{
    if (m_History.HasNext())
        Restore(m_History.Next());
}

void SelectionTracker::Restore(const SelectionHistory::Entry& entry)
{
    Cancel();
    if (!entry.list) // its view was removed
        return;
    MakeCurrent(entry.list);
    // The next click may add to this selection, or deselect a part of it.
    m_Selected.assign(entry.selection.begin(), entry.selection.end());
    m_Selected.push_back(entry.focus);
    entry.list->SetSelection(entry.selection, entry.focus);
    ShowInfo(*entry.list, entry.focus);
    ReturnFocus(*entry.list);
}

}
