#include "charts/graphctrlbase.h"

#include <algorithm>

#include <wx/control.h>
#include <wx/dcgraph.h>
#include <wx/dcmemory.h>
#include <wx/intl.h>
#include <wx/menu.h>

#include <plonix/job.h>
#include <plonix/jobhistory.h>
#include <wx/listfilter.h>
#include <wx/windowhelpers.h>
#include <wx/wxpdrawing.h>
#include <wx/wxpstring.h>
#include <zelk/format.h>
#include <zelk/tokenizer.h>

#include "charts/chartduration.h"
#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/mastersettings.h"

namespace plonix {
namespace {

constexpr int k_TabStop = 72;
constexpr int k_TipAlpha = 166;

int NextTabStop(int x)
{
    return (x + k_TabStop - 1) / k_TabStop * k_TabStop;
}

/// The cells of a tip, and where they go. Rows below `maxHeight` are left out.
class TipText {
public:
    TipText(wxDC& dc, const String& text, int maxHeight)
    {
        int y = 1;
        for (const String& row : Split(text, '\n')) {
            if (y > maxHeight)
                break;
            int x = 0;
            int height = 0;
            for (const String& cell : Split(row, '\t')) {
                const wxString shown = ToWx(cell);
                const wxSize size = dc.GetTextExtent(shown);
                x = NextTabStop(x);
                m_Cells.push_back({shown, wxPoint(x + 1, y)});
                x += std::max(1, size.x);
                height = std::max(height, size.y);
            }
            m_Size.x = std::max(m_Size.x, x + 2);
            y += height;
        }
        m_Size.y = y + 1;
    }

    const wxSize& GetSize() const { return m_Size; }

    void Draw(wxDC& dc, const wxPoint& at) const
    {
        for (const Cell& cell : m_Cells)
            dc.DrawText(cell.text, at + cell.position);
    }

private:
    struct Cell {
        wxString text;
        wxPoint position;
    };

    static vector<String> Split(const String& text, char separator)
    {
        vector<String> pieces =
            StringTokenizer(text, separator, /*include=*/false, /*quote=*/0, /*escape=*/0).GetAll();
        if (pieces.empty())
            pieces.emplace_back();
        return pieces;
    }

    vector<Cell> m_Cells;
    wxSize m_Size;
};

}

GraphCtrlBase::GraphCtrlBase(wxWindow* parent, ChartKind kind, bool inWindow)
    : wxDoubleBufferedWindow(parent, wxID_ANY, /*style=*/0),
      m_Kind(kind),
      m_InWindow(inWindow)
{
    Bind(wxEVT_MOTION, &GraphCtrlBase::OnMouse, this);
    Bind(wxEVT_LEAVE_WINDOW, &GraphCtrlBase::OnMouse, this);
    Bind(wxEVT_RIGHT_DOWN, [this](wxMouseEvent&) { ShowMenu(); });
}

void GraphCtrlBase::AttachJob(const std::shared_ptr<JobInfo>& job)
{
    m_Job = job;
    Rebuild();
}

void GraphCtrlBase::SetFilter(const vector<String>& words)
{
    m_Filter = words;
    Rebuild();
}

void GraphCtrlBase::Rebuild()
{
    m_Stale = true;
    Redraw();
}

const Job* GraphCtrlBase::GetJob() const
{
    return m_Job ? m_Job->GetJob().get() : nullptr;
}

// The mouse

void GraphCtrlBase::OnMouse(wxMouseEvent& event)
{
    event.Skip();
    m_Mouse = event.Leaving() ? wxPoint(-1, -1) : event.GetPosition();
    if (!m_HotArea.Contains(m_Mouse))
        Redraw();
}

bool GraphCtrlBase::IsHot(const wxRect& area)
{
    if (!IsUnderMouse(area))
        return false;
    m_HotArea = area;
    return true;
}

bool GraphCtrlBase::PassesFilter(const vector<String>& texts) const
{
    return m_Filter.empty() || ListItemPassesFilter(texts, m_Filter);
}

void GraphCtrlBase::AddTexts(vector<String>& texts, const String& unit, const WorkHistory& history,
                             bool onlyLast) const
{
    if (m_Filter.empty())
        return;
    texts.push_back(unit);
    for (const WorkRun& run : history) {
        if (onlyLast && &run != &history.LastRun())
            continue;
        texts.push_back(run.LastNote());
        texts.push_back(GetEngineName(run.EngineID()));
    }
}

void GraphCtrlBase::AddNote(const String& label, const WorkRun& run)
{
    m_Notes.push_back({label, run.LastNote(), run.EngineID(), run.LogID()});
}

String GraphCtrlBase::WrapNote(String note) const
{
    note.Wrap(m_Columns, "\n\t");
    return note;
}

String GraphCtrlBase::DescribeRuns(const String& unit, const WorkHistory& history, bool onlyLast)
{
    String text;
    for (size_t i = onlyLast && history.Tries() > 0 ? history.Tries() - 1 : 0; i < history.Tries();
         i++) {
        const WorkRun& run = history[i];
        const String label = onlyLast ? unit : unit + SFormat(" (Run %zu)", i + 1);
        AddNote(label, run);
        text += "\n" + label + "\t" + GetJob()->StatusAsString(run.LastStatus()) + "\t"
            + FormatDuration(run.RunTime()) + "\n\t" + GetEngineName(run.EngineID()) + "\n\t"
            + WrapNote(run.LastNote());
    }
    return text;
}

// Drawing

void GraphCtrlBase::DrawBitmap()
{
    if (m_MenuOpen)
        return;

    m_HotEngine = UID::Null;
    m_HotArea = wxRect();
    m_Notes.clear();
    wxMemoryDC memory(m_Bitmap);
    wxGCDC dc(memory);
    dc.GetGraphicsContext()->SetAntialiasMode(wxANTIALIAS_NONE);
    const wxSize size = GetClientSize();
    m_Columns = std::clamp(9 * (size.x / std::max(1, dc.GetCharWidth())) / 10, 10, 80);

    dc.SetFont(GetFont());
    dc.SetTextForeground(*wxWHITE);
    dc.SetPen(*wxBLACK_PEN);
    dc.SetBrush(k_GraphBackground);
    dc.DrawRectangle(wxPoint(), size);
    if (!m_Job)
        return;
    if (m_Job->HasHistory() && !m_Job->History().FirstWorkStartTime())
        return dc.DrawLabel(_("No work of this job has started."), size, wxALIGN_CENTRE);
    if (m_Job->History().Empty())
        return;
    if (std::exchange(m_Stale, false) || m_BuiltSize != size)
        Build(m_Job->History(), size);
    m_BuiltSize = size;
    Draw(dc, m_Job->History(), size);
}

wxColour GraphCtrlBase::Highlight(const wxColour& color)
{
    return Blend(color, k_GraphWhite, 0.35);
}

void GraphCtrlBase::DrawShade(wxDC& dc, const wxRect& area, int alpha)
{
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(wxColour(k_GraphBackground.Red(), k_GraphBackground.Green(),
                         k_GraphBackground.Blue(), static_cast<unsigned char>(alpha)));
    dc.DrawRectangle(area);
}

void GraphCtrlBase::DrawTip(wxDC& dc, const String& text, const wxSize& size) const
{
    constexpr int k_Distance = 20;
    const TipText tip(dc, text, size.y);
    const wxPoint at(
        std::max(0, std::min(m_Mouse.x, size.x - tip.GetSize().x - k_Distance)),
        std::max(0, std::min(m_Mouse.y + k_Distance, size.y - tip.GetSize().y - k_Distance)));
    DrawShade(dc, wxRect(at, tip.GetSize()), k_TipAlpha);
    tip.Draw(dc, at);
}

void GraphCtrlBase::DrawLabel(wxDC& dc, const String& text, int y)
{
    const TipText label(dc, text, /*maxHeight=*/1);
    DrawShade(dc, wxRect(wxPoint(2, y), label.GetSize()), k_TipAlpha);
    label.Draw(dc, wxPoint(2, y));
}

// The context menu

wxMenuItem* GraphCtrlBase::AppendItem(wxMenu& menu, const wxString& label,
                                      std::function<void()> run, wxItemKind kind)
{
    wxMenuItem* const item =
        menu.Append(wxID_ANY, wxControl::EscapeMnemonics(label), wxString(), kind);
    menu.Bind(wxEVT_MENU, [run](wxCommandEvent&) { run(); }, item->GetId());
    return item;
}

void GraphCtrlBase::ShowMenu()
{
    wxMenu menu;
    AppendOptions(menu);
    if (menu.GetMenuItemCount() > 0)
        menu.AppendSeparator();
    AppendNotes(menu);

    // The info pane can change to another job while the menu is open.
    const std::shared_ptr<JobInfo> job = m_Job;
    AppendItem(menu, _("Open Full Job History"), [job] {
        OpenJobHistory(job);
    })->Enable(job != nullptr);
    menu.AppendSeparator();
    const auto append = [&](const wxString& label, ChartKind kind) {
        AppendItem(menu, label, [job, kind] {
            OpenJobChart(job, kind);
        })->Enable(job && !(m_InWindow && kind == m_Kind));
    };
    append(_("Open Job Histogram"), ChartKind::Histogram);
    append(_("Open Job Heat Map"), ChartKind::HeatMap);
    append(_("Open Job Work Chart"), ChartKind::WorkChart);

    m_MenuOpen = true;
    PopupMenu(&menu);
    m_MenuOpen = false;
    Redraw();
}

void GraphCtrlBase::AppendNotes(wxMenu& menu)
{
    const auto copy = [](const ChartNote& note) { wxCopyTextToClipboard(ToWx(note.note)); };
    const auto viewOutput = [job = m_Job](const ChartNote& note) {
        OpenRunOutput(job, note.label, note.engine, note.log, /*isRunning=*/true);
    };
    const bool canConnect = !IsRestricted("VNC");
    const auto appendConnect = [this](wxMenu& items, const wxString& label, const UID& engine) {
        AppendItem(items, label + ToWx(GetEngineName(engine)),
                   [this, engine] { VNCToEngine(EngineList::FindEngine(engine), this); });
    };

    if (m_Notes.size() == 1) {
        const ChartNote& note = m_Notes[0];
        menu.Append(wxID_ANY, wxControl::EscapeMnemonics(ToWx(note.label)))->Enable(false);
        AppendItem(menu, _("Copy Note to Clipboard"), [=] { copy(note); });
        AppendItem(menu, _("View Process Output"), [=] {
            viewOutput(note);
        })->Enable(static_cast<bool>(note.log));
        if (canConnect)
            appendConnect(menu, _("Remote Connect to "), note.engine);
    } else if (!m_Notes.empty()) {
        auto* const notes = new wxMenu;
        auto* const outputs = new wxMenu;
        for (const ChartNote& note : m_Notes) {
            const wxString label = ToWx(note.label);
            AppendItem(*notes, label, [=] { copy(note); });
            AppendItem(*outputs, label, [=] {
                viewOutput(note);
            })->Enable(static_cast<bool>(note.log));
        }
        menu.AppendSubMenu(notes, _("Copy Note to Clipboard"));
        menu.AppendSubMenu(outputs, _("View Process Output"));
        if (canConnect) {
            auto* const engines = new wxMenu;
            for (const ChartNote& note : m_Notes)
                appendConnect(*engines, ToWx(note.label) + ": ", note.engine);
            menu.AppendSubMenu(engines, _("Remote Connect to Engine"));
        }
    } else if (m_HotEngine && canConnect) {
        appendConnect(menu, _("Remote Connect to "), m_HotEngine);
    } else {
        return;
    }
    menu.AppendSeparator();
}

}
