#include "charts/jobhistorydisplay.h"

#include <chrono>

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <wx/openwindows.h>
#include <wx/windowhelpers.h>
#include <wx/wxexpandablepanel.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/format.h>

#include "charts/historyctrl.h"
#include "farm/mastersettings.h"
#include "farm/windows.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

constexpr const char* o_JobHistoryDlg = "JobHistoryDlg";
constexpr std::chrono::days k_Limit{1000};

/// In the order of the fields.
constexpr const char* k_Labels[] = {
    wxTRANSLATE("Percent Done"),        wxTRANSLATE("Elapsed Real Time"),
    wxTRANSLATE("Estimated Remaining"), wxTRANSLATE("Average Finish"),
    wxTRANSLATE("First Work Started"),  wxTRANSLATE("Latest Work Finished"),
    wxTRANSLATE("Total Engine"),        wxTRANSLATE("Finished Engine"),
    wxTRANSLATE("Estimated Engine"),    wxTRANSLATE("Work Times"),
    wxTRANSLATE("Finished Work"),       wxTRANSLATE("Longest Time"),
    wxTRANSLATE("Most Tries")};

class MoreFields : public wxExpandablePanel {
public:
    explicit MoreFields(wxWindow* parent) : wxExpandablePanel(parent, wxVERTICAL)
    {
        m_OptionSection = "Setup";
        m_OptionKey = "Expand History";
        m_ClosedLabel = _("Show more...");
        m_OpenLabel = _("Show less");
        CreateInfrastructure(_("Show additional history fields"), /*withButton=*/true);
    }

    void UpdateContent() { Expand(); }
};

String FormatWithName(Time duration, const String& name)
{
    return duration.FormatDuration(Time::SecondsShort, Time::DaysShort, Time::MillisecondsShort,
                                   /*space=*/true, /*width=*/2, /*fill=*/'0', k_Limit)
        + " (" + name + ")";
}

/// "05 s 300 ms (0007) - 01 m 20 s (0012)", without the parts that are unknown
String FormatRange(Time shortest, const String& shortestName, Time longest,
                   const String& longestName)
{
    String text;
    if (shortest)
        text = FormatWithName(shortest, shortestName);
    if (longest)
        text += " - " + FormatWithName(longest, longestName);
    return text;
}

}

JobHistoryDisplay::JobHistoryDisplay(wxWindow* parent, bool inWindow) : wxpPanel(parent)
{
    auto* const summary = NewGrid();
    AddFields(this, *summary, k_PercentDone, k_FirstStart);
    auto* const more = new MoreFields(this);
    auto* const details = NewGrid();
    AddFields(more, *details, k_FirstStart, k_FieldCount);
    more->ExpandableSizer()->Add(details, wxSizerFlags(1).Expand());
    more->UpdateContent();
    // The texts depend on the width, and the second group has none until the user opens it.
    for (wxpTextCtrl* const field : {m_Fields[k_ElapsedTime], m_Fields[k_TotalEngineTime]}) {
        field->Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
            event.Skip();
            MarkForUpdate();
        });
    }
    m_Tree = new HistoryCtrl(this, inWindow);

    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(summary, wxSizerFlags().Expand().Border());
    sizer->Add(more, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT));
    sizer->AddSpacer(5);
    sizer->Add(m_Tree, wxSizerFlags(1).Expand().Border());
    SetSizer(sizer);
}

wxFlexGridSizer* JobHistoryDisplay::NewGrid() const
{
    auto* const grid = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/1, /*hgap=*/5);
    grid->AddGrowableCol(1);
    return grid;
}

void JobHistoryDisplay::AddFields(wxWindow* parent, wxFlexGridSizer& grid, int first, int end)
{
    for (int i = first; i < end; i++) {
        grid.Add(new wxpStaticText(parent, wxID_ANY, wxGetTranslation(k_Labels[i])),
                 wxSizerFlags().Right().CentreVertical());
        m_Fields[i] =
            new wxpTextCtrl(parent, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, wxTE_READONLY);
        grid.Add(m_Fields[i], wxSizerFlags().Expand());
    }
}

void JobHistoryDisplay::SetField(Field field, const String& text)
{
    const wxString shown = ToWx(text);
    if (m_Fields[field]->GetValue() != shown) // keeps the user's selection
        m_Fields[field]->ChangeValue(shown);
}

/// Uses short units if the field is too narrow.
void JobHistoryDisplay::SetDuration(Field field, Time duration, const String& suffix)
{
    if (!duration)
        return SetField(field, {});
    const auto format = [&](Time::DisplayUnits from, Time::DisplayUnits max,
                            Time::DisplayUnits lowest) {
        return duration.FormatDuration(from, max, lowest, /*space=*/true, /*width=*/0, /*fill=*/' ',
                                       k_Limit)
            + suffix;
    };
    const String text = format(Time::Minutes, Time::Days, Time::Seconds);
    const wxWindow& window = *m_Fields[field];
    const bool fits = window.GetTextExtent(ToWx(text)).x < window.GetClientSize().x;
    SetField(field, fits ? text : format(Time::MinutesShort, Time::DaysShort, Time::SecondsShort));
}

void JobHistoryDisplay::AttachJob(const std::shared_ptr<JobInfo>& job)
{
    if (!SetTo(job))
        return;
    m_History = HistoryHold(); // until the new job's history is looked at
    m_Tree->SetToJob(nullptr);
}

void JobHistoryDisplay::SetFocus()
{
    m_Tree->SetFocus();
}

void JobHistoryDisplay::OnUpdate()
{
    m_History.MoveTo(Watched());
    m_Tree->SetToJob(Watched());
    if (!Watched()) {
        for (wxpTextCtrl* const field : m_Fields)
            field->ChangeValue(wxString());
        return;
    }
    m_EstimatesDue = true;
    ShowProgress();
    ShowTimes();
}

void JobHistoryDisplay::OnTimer()
{
    if (!Watched() || !IsShownOnScreen() || !Watched()->History().ActiveWork())
        return;
    m_Tree->UpdateActiveTimes();
    ShowTimes();
}

void JobHistoryDisplay::ShowProgress()
{
    const Job& job = *Watched()->GetJob();
    const JobHistory& history = Watched()->History();
    String done = SFormat("%.4g%%", job.PercentDone())
        + job.FormatStringWithParameters("[ of $(RangeCount) frames]")
        + SFormat(" - %u packet%s", history.FinishedWork(), history.FinishedWork() == 1 ? "" : "s");
    if (!job.IsFinished())
        done += SFormat(", %zu active", WorkList::GetJobCurrentCount(job.ID()));
    SetField(k_PercentDone, done);

    SetField(k_FirstStart, history.FirstWorkStartTime().Format());
    SetField(k_LatestFinish, history.LatestWorkFinishTime().Format());
    SetField(k_WorkTimes,
             FormatRange(history.ShortestWorkTime(), history.ShortestWork(),
                         history.LongestWorkTime(), history.LongestWork()));
    SetField(k_FinishedWork,
             FormatRange(history.ShortestFinishedTime(), history.ShortestFinished(),
                         history.LongestFinishedTime(), history.LongestFinished()));

    const auto most = history[history.MostTries()];
    const unsigned tries = most == history.end() ? 0 : most->second.Tries();
    SetField(k_MostTries,
             tries == 0 ? String()
                        : most->first + SFormat(": %u %s", tries, tries == 1 ? "try" : "tries"));
}

void JobHistoryDisplay::ShowTimes()
{
    const JobHistory& history = Watched()->History();
    SetDuration(k_ElapsedTime, history.ElapsedRealTime());
    SetDuration(k_TotalEngineTime, history.TotalEngineTime());
    SetDuration(k_FinishedEngineTime, history.FinishedEngineTime());

    const Time average = history.AverageWorkTime();
    const int packet = Watched()->GetJob()->GetParameterString(p_PacketSize).Int();
    String each;
    if (packet > 1 && !GetMasterOption("AllowDynamicPackSize").Bool()) {
        each = " ("
            + Time(average.TotalMilliseconds() / packet)
                  .FormatDuration(Time::SecondsShort, Time::DaysShort, Time::MillisecondsShort,
                                  /*space=*/true, /*width=*/0, /*fill=*/' ', k_Limit)
            + " each)";
    }
    SetDuration(k_AverageFinish, average, each);

    Time longest;
    String longestName;
    for (const auto& [name, unit] : history) {
        if (const Time total = unit.TotalTime(); total > longest) {
            longest = total;
            longestName = name;
        }
    }
    SetField(k_LongestTime, longest ? FormatWithName(longest, longestName) : String());
    ShowEstimates();
}

/// Computed only when the job has changed, so that the remaining time does not jump.
void JobHistoryDisplay::ShowEstimates()
{
    const Job& job = *Watched()->GetJob();
    const auto running = static_cast<int64>(WorkList::GetJobCurrentCount(job.ID()));
    const double done = job.PercentDone();
    if (job.IsFinished() || running == 0 || done <= 0) {
        SetField(k_RemainingTime, {});
        SetField(k_EstimatedEngineTime, {});
        return;
    }
    if (!std::exchange(m_EstimatesDue, false))
        return;
    const int64 finished = Watched()->History().FinishedEngineTime().TotalMilliseconds();
    const auto total = static_cast<int64>(static_cast<double>(finished) * 100 / done);
    SetDuration(k_RemainingTime, Time((total - finished) / running));
    SetDuration(k_EstimatedEngineTime, Time(total));
}

// Where it is shown

JobHistoryInfoPanel::JobHistoryInfoPanel(wxWindow* parent)
    : InfoPanel(parent),
      m_Display(new JobHistoryDisplay(this, /*inWindow=*/false))
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_Display, wxSizerFlags(1).Expand());
    SetSizer(sizer);
}

void JobHistoryInfoPanel::DoHide()
{
    InfoPanel::DoHide();
    AttachJob(nullptr);
}

void OpenJobHistory(const std::shared_ptr<JobInfo>& job)
{
    auto* const frame = new wxPlonixFrame(
        "Job History - " + ToWx(job->GetJob()->Name() + " (" + job->GetJob()->TypeString() + ")"),
        wxDefaultPosition, wxSize(700, 550));
    auto* const display = new JobHistoryDisplay(frame, /*inWindow=*/true);
    wxKeepWindowPos(frame, o_JobHistoryDlg);
    frame->Show();
    display->AttachJob(job);
    display->SetFocus();
    wxOpenUserWindow(frame, "Job History");
}

}
