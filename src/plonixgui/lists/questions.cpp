#include "lists/questions.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>

#include <wx/wxconfirmdlg.h>
#include <wx/wxplonixframe.h>

#include "farm/refresh.h"
#include "lists/selection.h"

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
