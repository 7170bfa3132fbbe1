#include "menus/questions.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>

#include <wx/wxconfirmdlg.h>
#include <wx/wxplonixframe.h>

#include "lists/selection.h"

namespace plonix {
namespace {

constexpr size_t k_ManyWindows = 50;

}

bool Confirm(const wxString& question, const char* key)
{
    return wxConfirmDlg(wxPlonixFrame::s_Frame, question, key, /*withCancel=*/true).Confirm();
}

bool ConfirmManyWindows(size_t count)
{
    if (count <= k_ManyWindows)
        return true;
    const wxString question =
        wxString::Format(_("Are you sure you want to open %zu windows?"), count);
    return wxMessageBox(question, _("Many Windows"), wxYES_NO | wxCENTRE, wxPlonixFrame::s_Frame)
        == wxYES;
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
