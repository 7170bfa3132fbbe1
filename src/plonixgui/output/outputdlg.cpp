#include "output/outputdlg.h"

#include <chrono>

#include <wx/intl.h>
#include <wx/settings.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/job.h>
#include <wx/openwindows.h>
#include <wx/windowhelpers.h>
#include <wx/wxpstring.h>
#include <wx/wxtextlinectrl.h>
#include <zelk/log.h>
#include <zelk/tokenizer.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/windows.h"
#include "farm/worklist.h"
#include "output/textsources.h"

namespace plonix {
namespace {

constexpr const char* o_OutputDlg = "OutputDlg";
constexpr const char* k_Output = "Output";
constexpr const char* k_LogFiles = "Log Files";
constexpr const char* k_Reports = "Reports";

wxString GetTitle(const UID& engine, const Job* job, const String& text)
{
    String title = "[ " + GetEngineName(engine) + " ] ";
    title += job ? job->Name() + ": " + text + " (" + job->TypeString() + ")" : text;
    return ToWx(title);
}

}

OutputDlg::OutputDlg(const wxString& title)
    : wxPlonixFrame(title, wxDefaultPosition, wxSize(800, 600))
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    m_Viewer = new wxTextLineCtrl(this);
    sizer->Add(m_Viewer->GetSearchPanel(), wxSizerFlags().Expand());
    sizer->Add(m_Viewer, wxSizerFlags(1).Expand());
    SetSizer(sizer);

    LogInfo("Opening output window for " + FromWx(title));
    wxKeepWindowPos(this, o_OutputDlg);
    Bind(wxEVT_CLOSE_WINDOW, [](wxCloseEvent& event) {
        event.Skip();
        LogInfo("Output watching closed by user");
    });
}

void OutputDlg::Open(const String& group)
{
    Show();
    m_Viewer->SetFocus();
    wxOpenUserWindow(this, group);
}

OutputDlg::OutputDlg(const wxString& title, const String& group, std::unique_ptr<TextSource> source,
                     const wxString& waiting)
    : OutputDlg(title)
{
    Open(group);
    m_Viewer->Append(FromWx(waiting));
    m_Reader = std::make_unique<OutputReader>(std::move(source));
    m_Timer.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { ShowNews(); });
    ShowNews();
}

OutputDlg::OutputDlg(const wxString& title, const String& group, const String& text)
    : OutputDlg(title)
{
    for (const String& line :
         StringTokenizer(text, '\n', /*include=*/false, /*quote=*/0, /*escape=*/0).GetAll())
        m_Viewer->Append(line);
    WidenToText();
    Open(group);
    Raise();
}

/// What matters most can be at the end of a line. Only if the display is too narrow must the user scroll.
void OutputDlg::WidenToText()
{
    const int text =
        m_Viewer->GetTextWidth() + wxSystemSettings::GetMetric(wxSYS_VSCROLL_X, m_Viewer);
    wxWidenWindow(this, GetSize().x + text - GetClientSize().x);
}

/// Works in short slices, so that the user can scroll while many lines arrive.
void OutputDlg::ShowNews()
{
    using namespace std::chrono;
    constexpr milliseconds k_Slice{20};
    constexpr int k_Pause = 5; // in milliseconds, while there are more lines
    constexpr int k_Interval = 50;

    if (m_Next == m_News.lines.size()) {
        m_News = m_Reader->Take();
        m_Next = 0;
    }
    const auto end = steady_clock::now() + k_Slice;
    while (m_Next < m_News.lines.size() && steady_clock::now() < end)
        ShowLine(std::move(m_News.lines[m_Next++]));
    if (m_Next < m_News.lines.size()) {
        m_Timer.StartOnce(k_Pause);
        return;
    }

    if (!m_News.unfinished.Empty()) {
        ShowLine(m_News.unfinished);
        m_ReplacesLast = true;
    } else if (m_News.ended && m_ReplacesLast) {
        ShowLine(FromWx(_("There is no output")));
    }
    if (!m_News.ended)
        m_Timer.StartOnce(k_Interval);
}

void OutputDlg::ShowLine(String line)
{
    if (std::exchange(m_ReplacesLast, false))
        m_Viewer->SetLine(m_Viewer->GetLineCount() - 1, std::move(line));
    else
        m_Viewer->Append(std::move(line));
}

// What the rest of the client opens

void OpenWorkOutput(const std::shared_ptr<WorkInfo>& work, const String& command)
{
    new OutputDlg(GetTitle(work->engine->ID(), work->job->GetJob().get(), work->Name()), k_Output,
                  ReadWorkOutput(work->work, command), _("Waiting for output..."));
}

void OpenRunOutput(const std::shared_ptr<JobInfo>& job, const String& unit, const UID& engine,
                   const UID& share, bool isRunning)
{
    new OutputDlg(GetTitle(engine, job ? job->GetJob().get() : nullptr, unit), k_Output,
                  ReadSharedFile(engine, share, isRunning), _("Waiting for downloaded file..."));
}

void OpenLogFile(const wxString& title, const Path& file)
{
    new OutputDlg(title, k_LogFiles, ReadFile(file), /*waiting=*/"");
}

void OpenSharedLog(const wxString& title, const UID& peer, const UID& share)
{
    new OutputDlg(title, k_LogFiles, ReadSharedFile(peer, share, /*follow=*/true),
                  _("Waiting for downloaded file..."));
}

void OpenReport(const wxString& title, const String& text)
{
    new OutputDlg(title, k_Reports, text);
}

}
