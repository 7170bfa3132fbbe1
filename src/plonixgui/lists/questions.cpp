#include "lists/questions.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/msgdlg.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/stringhelpers.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxplonixframe.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>

#include "farm/jobinfo.h"
#include "farm/mastersettings.h"
#include "farm/refresh.h"

namespace plonix {
namespace {

bool ConfirmMany(size_t count, const wxString& question, wxWindow* parent)
{
    constexpr size_t k_Many = 50;
    return count <= k_Many
        || wxMessageBox(question, _("Many Windows"), wxYES_NO | wxCENTRE,
                        parent ? parent : wxPlonixFrame::s_Frame)
        == wxYES;
}

wxString DescribeJobs(const vector<String>& names)
{
    constexpr size_t k_Shown = 5;
    const String first =
        JoinStrings({names.begin(), names.begin() + std::min(k_Shown, names.size())}, "\n");
    if (names.size() == 1)
        return ToWx(first);
    return wxString::Format(_("%zu jobs:"), names.size()) + "\n" + ToWx(first)
        + (names.size() > k_Shown ? "\n..." : "");
}

}

bool Confirm(const wxString& question, const char* key)
{
    return wxConfirmDlg(wxPlonixFrame::s_Frame, question, key, /*withCancel=*/true).Confirm();
}

bool ConfirmRequest(const wxString& question, const char* key)
{
    if (!Confirm(question, key))
        return false;
    if (HasConnection())
        return true;
    wxMessageBox(
        _("The connection to the Master has been lost, so nothing was sent. Try again once "
          "the Master is back."),
        wxASCII_STR(wxMessageBoxCaptionStr), wxOK | wxCENTRE, wxPlonixFrame::s_Frame);
    return false;
}

bool ConfirmJobRequest(const wxString& question, const char* key, JobChoice choice)
{
    vector<String> names;
    OperateOnJobs(choice, [&names](const std::shared_ptr<JobInfo>& job) {
        names.push_back(job->GetJob()->Name());
    });
    std::ranges::sort(names, String::ciless());
    return !names.empty() && ConfirmRequest(question + "\n\n" + DescribeJobs(names), key);
}

bool MayChangeAnySelectedJob()
{
    const auto mayChange = [](const JobInfo& job) { return MayChangeJob(*job.GetJob()); };
    if (CountSelectedJobs() == 0 || FindSelectedJob(mayChange))
        return true;
    wxMessageBox(_("The selected jobs belong to other users, and the Master lets you change only "
                   "your own."),
                 wxASCII_STR(wxMessageBoxCaptionStr), wxOK | wxCENTRE, wxPlonixFrame::s_Frame);
    return false;
}

bool ConfirmUnrestricted(const char* restriction, wxWindow* parent)
{
    if (!IsRestricted(restriction))
        return true;
    wxMessageBox(wxString::Format(_("The Master does not allow you to do this: %s"), restriction),
                 wxASCII_STR(wxMessageBoxCaptionStr), wxOK | wxCENTRE,
                 parent ? parent : wxPlonixFrame::s_Frame);
    return false;
}

bool ConfirmProducts(wxWindow* parent)
{
    if (!JobFactory::ListProducts().empty())
        return true;
    wxMessageBox(WhyProductIsMissing(), wxASCII_STR(wxMessageBoxCaptionStr), wxOK | wxCENTRE,
                 parent);
    return false;
}

bool ConfirmManyWindows(size_t count)
{
    return ConfirmMany(count,
                       wxString::Format(_("Are you sure you want to open %zu windows?"), count),
                       /*parent=*/nullptr);
}

bool ConfirmManyRuns(size_t count, const wxString& command, wxWindow* parent)
{
    return ConfirmMany(
        count, wxString::Format(_("Are you sure you want to run '%s' %zu times?"), command, count),
        parent);
}

size_t CountSelectedJobs()
{
    size_t count = 0;
    OperateOnJobs(JobChoice::All, [&count](const std::shared_ptr<JobInfo>&) { count++; });
    return count;
}

size_t CountSelectedEngines()
{
    size_t count = 0;
    OperateOnEngines([&count](const std::shared_ptr<EngineInfo>&) { count++; });
    return count;
}

}
