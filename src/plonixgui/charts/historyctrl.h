#pragma once

#include <memory>

#include <plonix/jobhistory.h>
#include <wx/wxdbtreelistctrl.h>

namespace plonix {

class JobInfo;

/// The history of a job: its units of work, or the engines that worked on it, with their runs and the
/// records of each run. The rows hold only where to look, so they always show the current history.
class HistoryCtrl : public wxDBTreeListCtrl {
public:
    /// `inWindow` is true in a window of its own.
    HistoryCtrl(wxWindow* parent, bool inWindow);

    /// Shows another job, or what has changed in the current one.
    void SetToJob(const std::shared_ptr<JobInfo>& job);
    /// Updates the times of running work, about once a second.
    void UpdateActiveTimes();
    /// Submits the frames of the selected rows as a new job, or opens that job first.
    void RequeueSelectedWork();

protected:
    wxColour GetRowColor(int row) const override;

private:
    enum Column {
        k_WorkColumn,
        k_TimeColumn,
        k_StatusColumn,
        k_EngineColumn,
        k_NoteColumn,
        k_ColumnCount
    };

    struct Row {
        enum Kind { Unit, Engine, Run, Record };

        Kind kind;
        UID id{}; ///< Of the engine or of the run; a record has that of its run.
        size_t index = 0; ///< Of a record in its run; of other rows while they are sorted.
    };

    /// The part of a row that its column is sorted by.
    struct SortKey {
        double number = 0;
        String text{};
    };

    // Rows
    bool HistoryHasAllRows() const;
    void Refill();
    void ShowChanges();
    /// False while the user presses the mouse button on a row: if the row moved away, the next motion
    /// of the mouse would select all rows up to it.
    bool CanMoveRows() const;
    /// Calls `change`, and scrolls so that most of the visible rows stay where they are. A list that
    /// shows its top keeps showing it.
    void KeepVisibleRows(const std::function<void()>& change);
    void AddChildren(wxDBTreeListItem& item) override;
    void AddRunsOf(wxDBTreeListItem& engine);
    void AddRecords(wxDBTreeListItem& item, const WorkRun& run);
    void AddRun(wxDBTreeListItem* parent, const WorkRun& run, bool expand,
                const wxDBTreeListItem::Order& order = {});
    void AddTop(const String& key, const Row& row);
    wxDBTreeListItem NewItem(const String& key, const Row& row, wxDBTreeListItem* parent);
    void UpdateRun(const UID& work);
    void DoClear() override;

    // What they show
    const Row& RowOf(const wxDBTreeListItem& item) const { return m_Rows[item.GetData()]; }
    const JobHistory& History() const;
    /// The run that a row stands for. For a unit that is the last one; an engine has none.
    const WorkRun& RunOf(const wxDBTreeListItem& item) const;
    const UID& EngineOf(const wxDBTreeListItem& item) const;
    /// Empty for an engine.
    String UnitOf(const wxDBTreeListItem& item) const;
    String GetText(const wxDBTreeListItem& item, int column) const;
    String GetUnitText(const String& name, int column) const;
    String GetRunText(const wxDBTreeListItem& item, int column) const;
    String GetRecordText(const Row& row, int column) const;
    String GetEngineText(const UID& engine, int column) const;
    Time AverageTimeOf(const UID& engine) const;
    wxColour GetColor(const wxDBTreeListItem& item) const;

    // Sorting
    void SortRows();
    SortKey GetSortKey(const wxDBTreeListItem& item) const;
    void SetSortColumn(int column);
    void ShowSortColumn();

    // Options and commands: historycommands.cpp
    void ShowMenu(const wxPoint& position);
    void SetGroupByWork(bool group);
    void SetUseTotalTime(bool use);
    const wxDBTreeListItem* GetCommandItem() const;
    void CopyNote();
    void ViewOutput();
    void RunProductCommand(const String& command, const String& item);

    const bool m_InWindow;
    std::shared_ptr<JobInfo> m_Job;
    uint64 m_Version = 0; // of the history that is shown
    size_t m_ShownChanges = 0;
    vector<Row> m_Rows; // the data of a node is its index

    int m_SortColumn;
    bool m_Ascending;
    bool m_UseTotalTime; // of all runs, instead of the last or the successful ones
    bool m_GroupByWork;
    Time m_NextTimeUpdate;
};

}
