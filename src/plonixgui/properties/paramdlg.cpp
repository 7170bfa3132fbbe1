#include "properties/paramdlg.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include "properties/propertygrid.h"

namespace plonix {

ParamDlg::ParamDlg(wxWindow* parent, std::shared_ptr<const Parameter> parameter,
                   const String& value, const String& section, long gridStyle)
    : wxPlonixDlg(parent, _("Set Parameters"), "SetParameters", /*modal=*/true),
      m_Parameter(std::move(parameter))
{
    wxBoxSizer* const sizer = StartControls();
    m_Grid = new PropertyGrid(this, section, gridStyle | PropertyGrid::k_CheckBoxes);
    m_Grid->SetMinSize(wxSize(400, 250));
    m_Grid->FillParameters(m_Parameter, ~0u);
    m_Grid->FromParametersString(*m_Parameter, value);
    sizer->Add(m_Grid->GetLayout(), wxSizerFlags(1).Expand());
    AddButtons(sizer);
}

String ParamDlg::GetValue() const
{
    m_Grid->Commit();
    return m_Grid->ToParametersString(*m_Parameter);
}

}
