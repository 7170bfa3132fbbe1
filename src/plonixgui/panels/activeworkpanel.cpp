#include "panels/activeworkpanel.h"

#include <wx/sizer.h>

#include "farm/engineinfo.h"
#include "farm/jobinfo.h"
#include "farm/worklist.h"
#include "lists/worklistctrl.h"

namespace plonix {
namespace {

// The lists keep their columns under their window IDs.
constexpr int k_WorkOfJob = 8001;
constexpr int k_WorkOnEngine = 8002;

}

ActiveWorkPanel::ActiveWorkPanel(wxWindow* parent, ListKind kind) : InfoPanel(parent)
{
    const bool ofJob = kind == ListKind::Jobs;
    m_List = new WorkListCtrl(this, ofJob ? k_WorkOfJob : k_WorkOnEngine,
                              [this, ofJob](const WorkInfo& work) {
                                  return m_Record == (ofJob ? work.job->ID() : work.engine->ID());
                              });
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_List, wxSizerFlags(1).Expand());
    SetSizer(sizer);
}

void ActiveWorkPanel::SetRecord(const UID& record)
{
    if (record == m_Record)
        return;
    m_Record = record;
    m_List->Refilter();
}

}
