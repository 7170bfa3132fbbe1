#include "jobs/selectenginesdlg.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include "jobs/enginechecklist.h"

namespace plonix {

SelectEnginesDlg::SelectEnginesDlg(wxWindow* parent, const String& selected)
    : wxPlonixDlg(parent, _("Select Engines"), "SelectEnginesDlg", /*modal=*/true)
{
    wxBoxSizer* const sizer = StartControls();
    m_List = new EngineCheckList(this);
    m_List->SetMinSize(wxSize(250, 300));
    m_List->SetChecked(selected);
    m_List->Bind(wxEVT_CHECKLISTBOX, [this](wxCommandEvent&) { m_HasChanged = true; });
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border());
    AddButtons(sizer);
}

String SelectEnginesDlg::GetSelectedEngines() const
{
    return m_List->GetChecked();
}

}
