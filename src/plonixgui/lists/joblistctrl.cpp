#include "lists/joblistctrl.h"

#include <cmath>

#include <wx/dc.h>
#include <wx/dcclient.h>
#include <wx/translation.h>

#include <plonix/failures.h>
#include <plonix/job.h>
#include <plonix/secrets.h>
#include <wx/wxpdrawing.h>
#include <wx/wxpstring.h>
#include <zelk/format.h>

#include "farm/commands.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

constexpr int k_Progress = 3;

String Progress(const JobInfo& job)
{
    const float percent = job.GetJob()->PercentDone();
    if (percent >= 99.9f && percent < 100)
        return "99.9%"; // never rounded up to a finished job
    return SFormat("%.3g%%", percent);
}

/// The text in the progress bar, which has room for fewer digits.
String BarText(double percent)
{
    if (percent >= 99.9 && percent < 100)
        percent = 99.9;
    return SFormat("%.*g%%", percent >= 10 ? 3 : 2, percent);
}

SortKey StatusKey(const JobInfo& info)
{
    const Job& job = *info.GetJob();
    const int status = job.Status();
    if (job.IsFinished(status))
        return SortKey(3, job.IsFailed(status) ? 2 : job.IsCanceled(status) ? 1 : 0);
    const bool paused = job.IsPaused(status);
    if (const size_t work = WorkList::GetJobCurrentCount(info.ID()))
        return SortKey(2, paused ? 0 : 1, work);
    return SortKey(paused ? 0 : 1);
}

String FailureCounts(const JobInfo& job)
{
    const Failures::FailureItem counts = Failures::JobFailureCounts(job.ID());
    return SFormat("%llu (%llu total)", counts.failures, counts.failures + counts.resetFailures);
}

SortKey FailuresKey(const JobInfo& job)
{
    const Failures::FailureItem counts = Failures::JobFailureCounts(job.ID());
    return SortKey(counts.failures, counts.resetFailures);
}

String UsageLimit(const JobInfo& job)
{
    const int limit = job.GetJob()->UsageLimit();
    return SFormat("%d %s%s", std::abs(limit), limit < 0 ? "engine" : "worker",
                   std::abs(limit) == 1 ? "" : "s");
}

SortKey UsageLimitKey(const JobInfo& job)
{
    const int limit = job.GetJob()->UsageLimit();
    return SortKey(limit < 0 ? 1 : 0, std::abs(limit));
}

String Staggering(const JobInfo& info)
{
    const Job& job = *info.GetJob();
    if (job.StaggerStart() == 0)
        return "No Job staggering";
    switch (job.StaggerMode()) {
    case 1:
        return job.FormatStringWithParameters(
            "Start $(StaggerCount) on an Engine every $(StaggerStart) seconds");
    case 2:
        return job.FormatStringWithParameters(
            "Start $(StaggerCount) Engines every $(StaggerStart) seconds");
    default:
        return job.FormatStringWithParameters(
            "Start $(StaggerCount) Work every $(StaggerStart) seconds");
    }
}

String Finished(const JobInfo& job)
{
    const Time time = job.GetJob()->FinishedTime();
    return time ? time.Format(k_DateTimeNicer) : String();
}

/// Returns a function that sorts by a number of the job.
template <auto getter>
SortKey Number(const JobInfo& job)
{
    return SortKey((*job.GetJob().*getter)());
}

template <auto getter>
String Decimal(const JobInfo& job)
{
    return std::to_string((*job.GetJob().*getter)());
}

template <auto getter>
SortKey Moment(const JobInfo& job)
{
    return SortKey((*job.GetJob().*getter)().TotalMilliseconds());
}

constexpr Column<JobInfo> k_Columns[] = {
    {0, "Name", [](const JobInfo& job) { return job.GetJob()->Name(); },
     [](const JobInfo& job) { return SortKey::IgnoringCase(job.GetJob()->Name()); }},
    {1, "Summary", [](const JobInfo& job) { return job.Summary(); }},
    {2, "Priority", Decimal<&Job::Priority>, Number<&Job::Priority>},
    {k_Progress, "Progress", Progress, Number<&Job::PercentDone>},
    {4, "Status", [](const JobInfo& job) { return job.Status(); }, StatusKey},
    {5, "Type", [](const JobInfo& job) { return job.GetJob()->TypeString(); }},
    {6, "Pool", [](const JobInfo& job) { return job.Pool(); }},
    {7, "Creator", [](const JobInfo& job) { return job.GetJob()->Creator(); },
     [](const JobInfo& job) { return SortKey::IgnoringCase(job.GetJob()->Creator()); }},
    {8, "Created",
     [](const JobInfo& job) { return job.GetJob()->Created().Format(k_DateTimeNicer); },
     Moment<&Job::Created>, /*menuLabel=*/nullptr, /*width=*/180},
    {9, "Note", [](const JobInfo& job) { return job.GetJob()->Note(); }},
    {10, "Failures", FailureCounts, FailuresKey},
    {11, "Usage Limit", UsageLimit, UsageLimitKey, "UsageLimit"},
    {12, "CPUs", Decimal<&Job::CPUs>, Number<&Job::CPUs>},
    {13, "RAM", Decimal<&Job::RAM>, Number<&Job::RAM>},
    {14, "Staggering", Staggering,
     [](const JobInfo& job) {
         return SortKey(job.GetJob()->StaggerMode(), job.GetJob()->StaggerCount(),
                        job.GetJob()->StaggerStart());
     }},
    {15, "Wait For", [](const JobInfo& job) { return job.WaitForString(); }},
    {16, "Finish Disposition", [](const JobInfo& job) { return DescribeFinish(*job.GetJob()); }},
    {17, "Finished", Finished, Moment<&Job::FinishedTime>},
};

constexpr int k_DefaultColumns[] = {0, 1, 2, 3, 4, 10, 6, 7, 8, 9};

}

String DescribeFinish(const Job& job)
{
    switch (job.FinishDisposition()) {
    case -1: return FromWx(_("Let the Master decide"));
    case 0: return FromWx(_("Keep in the system"));
    case 1: return FromWx(_("Delete immediately"));
    default: return {};
    }
}

JobListCtrl::JobListCtrl(wxWindow* parent, int id, Filter filter)
    : RecordListCtrl(parent, id, /*name=*/{}, &JobList::Changes(), k_Columns, std::move(filter))
{
    Bind(wxEVT_LIST_ITEM_ACTIVATED, &JobListCtrl::OnActivated, this);
    LoadColumnInfo();
    Refill();
}

std::span<const int> JobListCtrl::DefaultColumns() const
{
    return k_DefaultColumns;
}

JobListCtrl::Records JobListCtrl::GetAll() const
{
    Records records;
    for (std::shared_ptr<JobInfo>& job : JobList::GetAllJobInfos())
        records.emplace_back(job->ID(), std::move(job));
    return records;
}

std::shared_ptr<JobInfo> JobListCtrl::Find(const UID& id) const
{
    return JobList::FindJobInfo(id);
}

String JobListCtrl::Expand(const JobInfo& job, const String& text) const
{
    return ExpandForDisplay(text, *job.GetJob());
}

wxColour JobListCtrl::GetRowColor(int row) const
{
    if (!Drawn())
        return ListCtrlBase::GetRowColor(row);

    const Job& job = *Drawn()->GetJob();
    if (job.IsFinished())
        return wxpGetColor(ColorName::TextBlue);
    switch (Drawn()->GetState()) {
    case JobInfo::State::Active:
        return wxpGetColor(job.IsPaused() ? ColorName::TextCyan : ColorName::TextGreen);
    case JobInfo::State::Paused: return wxpGetColor(ColorName::TextGrey);
    default: return ListCtrlBase::GetRowColor(row);
    }
}

wxColour JobListCtrl::GetRowBGColor(int row) const
{
    const wxColour color = ListCtrlBase::GetRowBGColor(row);
    const bool hasFailed = Failures::JobFailureCount(GetID(row)) > 0;
    return hasFailed ? Blend(color, *wxRED, 0.1) : color;
}

void JobListCtrl::DrawCell(wxDC& dc, int row, int column, wxRect rect, bool hot)
{
    if (GetColumnType(column) != k_Progress)
        return ListCtrlBase::DrawCell(dc, row, column, rect, hot);
    if (!Drawn())
        return;

    const wxDCPenChanger pen(dc, *wxBLACK_PEN);
    const wxDCBrushChanger brush(dc, wxBrush(wxpGetColor(ColorName::WindowBGLighter)));
    rect.Deflate(2);
    dc.DrawRectangle(rect);

    rect.Deflate(1);
    rect.width -= 1;
    const double percent = Drawn()->GetJob()->PercentDone();
    wxRect done = rect;
    done.width = percent > 0 ? static_cast<int>(rect.width * percent / 100) + 1 : 0;
    wxRect rest = rect;
    rest.x += done.width;
    rest.width -= done.width;
    if (percent > 0) {
        const wxColour color = Brighten(wxpGetColor(ColorName::Selected), hot ? 10 : 0);
        DrawGradedRectangle(dc, done, Brighten(color, -50), color, 2, GradedEdges::Both);
    }

    const wxDCFontChanger font(dc, dc.GetFont().Smaller());
    const wxString text = ToWx(BarText(percent));
    const wxPoint start = rect.GetTopLeft() + (rect.GetSize() - dc.GetTextExtent(text)) / 2;
    const auto drawText = [&](const wxColour& color, const wxRect& part) {
        if (part.IsEmpty())
            return;
        const wxDCTextColourChanger textColor(dc, color);
        const wxDCClipper clip(dc, part);
        dc.DrawText(text, start);
    };
    drawText(*wxBLACK, done);
    drawText(wxpGetColor(ColorName::Text), rest);
}

void JobListCtrl::OnActivated(wxListEvent&)
{
    // The main window runs it after the click has been handled.
    AddPendingEvent(wxCommandEvent(wxEVT_MENU, k_ViewJobHistory));
}

}
