#include "panels/detailspanels.h"

#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>

#include "farm/engineinfo.h"
#include "properties/propertygrid.h"

namespace plonix {
namespace {

PropertyGrid* AddGrid(wxWindow& panel, const String& name, long style)
{
    auto* const grid = new PropertyGrid(&panel, name, style);
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(grid->GetLayout(), wxSizerFlags(1).Expand().Border(wxALL, 2));
    panel.SetSizer(sizer);
    return grid;
}

}

JobDetailsPanel::JobDetailsPanel(wxWindow* parent)
    : RecordPanel(parent),
      m_Grid(AddGrid(*this, "Job Info", PropertyGrid::k_OutputDisplay))
{
}

void JobDetailsPanel::SetJob(const std::shared_ptr<JobInfo>& job, const std::shared_ptr<Job>& shown)
{
    SetTo(job);
    if (shown == m_Shown)
        return;
    m_Shown = shown;
    m_HasRows = false;
    MarkForUpdate();
}

void JobDetailsPanel::DoHide()
{
    SetJob(nullptr, nullptr);
    RecordPanel::DoHide();
}

void JobDetailsPanel::OnUpdate()
{
    if (!m_Shown)
        return;

    const wxWindowUpdateLocker freeze(this);
    if (!m_HasRows) {
        m_Grid->RemoveAllRows();
        const std::shared_ptr<const Product> product = JobFactory::GetProduct(m_Shown->Type());
        m_Grid->FillParameters(product, Parameter::JobParameter);
        m_HasRows = product != nullptr; // it can still arrive
    }
    m_Grid->FromJob(*m_Shown);
    Layout();
}

EngineDetailsPanel::EngineDetailsPanel(wxWindow* parent)
    : RecordPanel(parent),
      m_Grid(
          AddGrid(*this, "Engine Info", PropertyGrid::k_OutputDisplay | PropertyGrid::k_NoOverride))
{
    m_Grid->FillParameters(Engine::TypeInfo(), Parameter::Option | Parameter::Engine);
}

void EngineDetailsPanel::OnUpdate()
{
    if (!Watched())
        return;
    const wxWindowUpdateLocker freeze(this);
    m_Grid->FromEngine(*Watched());
    Layout();
}

}
