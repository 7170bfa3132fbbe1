#pragma once

#include <functional>
#include <memory>

#include <wx/wxdoublebufferedwindow.h>
#include <zelk/uid.h>

#include "charts/chartcolors.h"
#include "farm/windows.h"

class wxDC;
class wxMenu;

namespace plonix {

class JobHistory;
class WorkHistory;
class WorkRun;

/// The base of the charts of one job. Tips and the context menu describe what is under the mouse.
///
/// A derived class computes what it shows in Build, and again only when that may have changed. Draw
/// uses the result for each redraw, also those that follow the mouse.
class GraphCtrlBase : public wxDoubleBufferedWindow {
public:
    /// `inWindow` is true in a window of its own.
    GraphCtrlBase(wxWindow* parent, ChartKind kind, bool inWindow);

    /// Shows another job, or none if it is null.
    virtual void AttachJob(const std::shared_ptr<JobInfo>& job);
    /// Fades what does not contain the words.
    void SetFilter(const vector<String>& words);
    /// The job, its history or the time has changed.
    void Rebuild();

protected:
    /// One run under the mouse.
    struct ChartNote {
        String label;
        String note;
        UID engine;
        UID log;
    };

    /// The history is not empty.
    virtual void Build(const JobHistory& history, const wxSize& size) = 0;
    virtual void Draw(wxDC& dc, const JobHistory& history, const wxSize& size) = 0;
    /// Appends the chart's own items to the context menu.
    virtual void AppendOptions(wxMenu&) {}

    /// Null while no job is attached.
    const Job* GetJob() const;
    const vector<String>& Filter() const { return m_Filter; }
    bool PassesFilter(const vector<String>& texts) const;
    /// Adds what the filter compares of a unit, if there is a filter.
    void AddTexts(vector<String>& texts, const String& unit, const WorkHistory& history,
                  bool onlyLast) const;

    bool IsUnderMouse(const wxRect& area) const { return area.Contains(m_Mouse); }
    /// Also has the chart redrawn only when the mouse leaves the rectangle.
    bool IsHot(const wxRect& area);
    void SetHotEngine(const UID& engine) { m_HotEngine = engine; }
    void AddNote(const String& label, const WorkRun& run);
    /// Adds notes for the runs of a unit, or only for the last, and returns the text of their tip.
    String DescribeRuns(const String& unit, const WorkHistory& history, bool onlyLast);
    /// Breaks a note into lines that fit into a tip.
    String WrapNote(String note) const;

    /// Draws a box with columns at tab stops, beside the mouse or at the left edge.
    void DrawTip(wxDC& dc, const String& text, const wxSize& size) const;
    static void DrawLabel(wxDC& dc, const String& text, int y);
    static void DrawShade(wxDC& dc, const wxRect& area, int alpha);
    static wxColour Highlight(const wxColour& color);

    /// Appends an item that calls `run`.
    static wxMenuItem* AppendItem(wxMenu& menu, const wxString& label, std::function<void()> run,
                                  wxItemKind kind = wxITEM_NORMAL);

private:
    void DrawBitmap() final;
    void OnMouse(wxMouseEvent& event);
    void ShowMenu();
    void AppendNotes(wxMenu& menu);

    const ChartKind m_Kind;
    const bool m_InWindow;
    std::shared_ptr<JobInfo> m_Job;
    vector<String> m_Filter;
    bool m_Stale = true;
    wxSize m_BuiltSize;

    wxPoint m_Mouse{-1, -1};
    wxRect m_HotArea;
    UID m_HotEngine;
    vector<ChartNote> m_Notes;
    int m_Columns = 80; // of the notes in tips, in characters
    bool m_MenuOpen = false; // the picture then stays as it is
};

}
