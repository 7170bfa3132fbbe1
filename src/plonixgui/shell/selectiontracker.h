#pragma once

#include <deque>

#include <wx/timer.h>
#include <wx/weakref.h>

#include <zelk/uid.h>

class wxListEvent;

namespace plonix {
using namespace zelk;

class InfoPane;
class ListCtrlBase;

/// The selections that the user can step back to. Knows no window.
class SelectionHistory {
public:
    struct Entry {
        wxWeakRef<ListCtrlBase> list; ///< Null if nothing was selected.
        UID focus; ///< The record that was selected last.
        set<UID> selection;
    };

    /// Forgets the entries after the current one. Also forgets the oldest ones if there are more than
    /// 8191, or if together they select more than a million records.
    void Push(Entry entry);

    bool HasPrevious() const { return m_Current > 0; }
    bool HasNext() const { return m_Current + 1 < m_Entries.size(); }
    /// These make another entry the current one. Call them only if there is one.
    const Entry& Previous() { return m_Entries[--m_Current]; }
    const Entry& Next() { return m_Entries[++m_Current]; }

private:
    std::deque<Entry> m_Entries;
    size_t m_Current = 0;
    size_t m_SelectedCount = 0;
};

/// Follows the selection in the lists of the main window: one list at a time has a selection, and
/// the info pane shows the record that was selected last.
class SelectionTracker {
public:
    explicit SelectionTracker(InfoPane& pane);

    /// Call these for the events of the lists. The info pane follows when nothing has changed for
    /// 100 ms.
    void OnSelected(wxListEvent& event);
    void OnDeselected(wxListEvent& event);
    /// Drops changes that have not been applied yet.
    void Cancel();
    /// Selects nothing. The info pane then holds no record.
    void Clear();

    const SelectionHistory& History() const { return m_History; }
    void SelectPrevious();
    void SelectNext();

private:
    ListCtrlBase* FindList(const wxListEvent& event) const;
    void Apply();
    void Restore(const SelectionHistory::Entry& entry);
    void MakeCurrent(ListCtrlBase* list);
    bool ShowInfo(const ListCtrlBase& list, const UID& record);

    InfoPane& m_Pane;
    SelectionHistory m_History;
    wxTimer m_Timer;
    wxWeakRef<ListCtrlBase> m_Current; // the list that has the selection
    vector<UID> m_Selected; // in m_Current, in the order of selection
};

}
