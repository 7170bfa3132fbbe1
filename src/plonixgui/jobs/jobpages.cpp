#include "jobs/jobpages.h"

#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/jobnames.h>
#include <wx/productchoice.h>
#include <wx/wxpline.h>
#include <wx/wxpstatictext.h>

#include "farm/mastersettings.h"
#include "jobs/enginechecklist.h"
#include "properties/propertygrid.h"

namespace plonix {
namespace {

constexpr unsigned k_BasicRows = Parameter::JobParameter | PropertyGrid::k_NoAdvanced;
constexpr unsigned k_AdvancedRows = Parameter::JobParameter | Parameter::Advanced;
constexpr unsigned k_EventRows = k_AdvancedRows | Parameter::Command;

wxWindow* PageOf(const PropertyGrid* grid)
{
    return grid->GetParent();
}

}

JobPages::JobPages(wxWindow* parent)
    : wxpNotebook(parent),
      m_Basic(NewGrid("Basic Job")),
      m_Advanced(NewGrid("Advanced Job")),
      m_Events(NewGrid("Event Comamands")), // spelled like this in existing options files
      m_Parameters(*this)
{
    AddBasicPage();
    AddGridPage(m_Advanced, "Job Advanced Info", _("Advanced Info"),
                _("Specialized settings that control less used customizations about how the job is "
                  "distributed and monitored"));
    AddGridPage(m_Events, "Event Commands", _("Event Commands"),
                _("Commands that are run at specific events in this job's lifecycle. Use the "
                  "$(Name) variable substitution system to pass values from the job to the command "
                  "line"));
    AddEnginesPage();
}

// Layout

PropertyGrid* JobPages::NewGrid(const String& name)
{
    return new PropertyGrid(new wxpPanel(this), name);
}

void JobPages::AddBasicPage()
{
    wxWindow* const page = PageOf(m_Basic);
    m_Choice = new ProductChoice(page, wxID_ANY);
    m_Choice->SetToolTip(_("Select which type of job this is from the list of available products"));
    m_Choice->MoveBeforeInTabOrder(page->GetChildren().GetFirst()->GetData());

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(new wxpStaticText(page, wxID_ANY, _("Type")), wxSizerFlags().CentreVertical());
    row->AddSpacer(10);
    row->Add(m_Choice, wxSizerFlags(1).Expand());
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(row, wxSizerFlags().Expand().Border());
    sizer->Add(m_Basic->GetLayout(), wxSizerFlags(1).Expand());
    page->SetSizer(sizer);

    AddPage(page, _("Basic Info"), /*select=*/true);
    SetPageToolTip(0, _("The most common and important Job settings"));
}

void JobPages::AddGridPage(PropertyGrid* grid, const String& restriction, const wxString& title,
                           const wxString& help)
{
    PageOf(grid)->SetSizer(grid->GetLayout());
    AddRestricted(PageOf(grid), restriction, title, help);
}

void JobPages::AddEnginesPage()
{
    m_EnginesPage = new wxpPanel(this);
    m_EnginesPage->SetSizer(new wxBoxSizer(wxHORIZONTAL));
    m_Include =
        AddEngineList(*m_EnginesPage, _("Include Engines"),
                      _("Select multiple Pools or specific Engines that are allowed to work "
                        "on this Job"));
    m_Exclude =
        AddEngineList(*m_EnginesPage, _("Exclude Engines"),
                      _("Select multipile Pools of Engines or specific Engines that are not "
                        "allowed to work on this Job"));
    m_EnginesPage->Bind(wxEVT_CHECKLISTBOX, [this](wxCommandEvent&) { UpdateTitles(); });
    AddRestricted(m_EnginesPage, "Job Custom Pool", _("Custom Pool"),
                  _("Allows adding or excluding multiple engines or pools for more sophisticated "
                    "control over which machines can work on this job"));
}

EngineCheckList* JobPages::AddEngineList(wxWindow& page, const wxString& title,
                                         const wxString& help)
{
    auto* const list = new EngineCheckList(&page);
    list->SetToolTip(help);
    auto* const column = new wxBoxSizer(wxVERTICAL);
    column->Add(new wxpStaticText(&page, wxID_ANY, title), wxSizerFlags().Expand().Border());
    column->Add(list, wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT | wxBOTTOM));
    page.GetSizer()->Add(column, wxSizerFlags(1).Expand());
    return list;
}

void JobPages::AddRestricted(wxWindow* page, const String& restriction, const wxString& title,
                             const wxString& help)
{
    if (IsRestricted(restriction)) {
        page->Hide();
        return;
    }
    AddPage(page, title);
    SetPageToolTip(GetPageIndex(page), help);
}

void JobPages::MarkPage(const wxWindow* page, const wxString& title, bool changed)
{
    const int index = GetPageIndex(const_cast<wxWindow*>(page));
    const wxString text = title + (changed ? " *" : "");
    if (index != wxNOT_FOUND && GetPageText(index) != text)
        SetPageText(index, text);
}

void JobPages::UpdateTitles()
{
    MarkPage(PageOf(m_Advanced), _("Advanced Info"), !m_Advanced->IsAtDefault());
    MarkPage(PageOf(m_Events), _("Event Commands"), !m_Events->IsAtDefault());
    MarkPage(m_EnginesPage, _("Custom Pool"),
             !m_Include->GetChecked().Empty() || !m_Exclude->GetChecked().Empty());
}

// Values

void JobPages::ShowProduct(const std::shared_ptr<const Product>& product, const OptionMap& values)
{
    const wxWindowUpdateLocker freeze(this);
    const auto fill = [&](PropertyGrid& grid, unsigned rows) {
        grid.RemoveAllRows();
        grid.FillParameters(product, rows);
        grid.FromMap(values);
    };
    fill(*m_Basic, k_BasicRows);
    fill(*m_Advanced, k_AdvancedRows);
    fill(*m_Events, k_EventRows);
    m_Parameters.ShowProduct(product);
    Show(values);
}

void JobPages::Show(const OptionMap& values)
{
    for (const auto& [name, value] : values) {
        for (PropertyGrid* const grid : {m_Basic, m_Advanced, m_Events})
            grid->SetParameter(name, value);
        if (ParametersPage* const page = m_Parameters.Find(name); page && page->GetValue() != value)
            page->SetValue(value);
        for (const auto& [list, parameter] :
             {std::pair{m_Include, p_IncludeEngines}, {m_Exclude, p_ExcludeEngines}}) {
            if ((name %= parameter) && list->GetChecked() != value)
                list->SetChecked(value);
        }
    }
    UpdateTitles();
}

OptionMap JobPages::GetValues() const
{
    OptionMap values;
    for (const PropertyGrid* const grid : {m_Basic, m_Advanced, m_Events})
        grid->AddStoredValues(values);
    m_Parameters.ToMap(values);
    values[p_IncludeEngines] = m_Include->GetChecked();
    values[p_ExcludeEngines] = m_Exclude->GetChecked();
    return values;
}

vector<String> JobPages::GetMissing() const
{
    vector<String> names;
    for (const PropertyGrid* const grid : {m_Basic, m_Advanced, m_Events})
        grid->AddMissing(names);
    return names;
}

// Editing

void JobPages::FocusFirst()
{
    m_Basic->SetFocus();
}

void JobPages::EditFirst()
{
    m_Basic->EditFirst();
}

bool JobPages::IsEditing() const
{
    return m_Basic->IsEditing();
}

bool JobPages::IsEditing(const String& name) const
{
    const ParametersPage* const page = m_Parameters.Find(name);
    return page && page->IsEditing();
}

void JobPages::Commit()
{
    for (PropertyGrid* const grid : {m_Basic, m_Advanced, m_Events})
        grid->Commit();
    m_Parameters.Commit();
}

}
