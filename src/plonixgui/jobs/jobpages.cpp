#include "jobs/jobpages.h"

#include <algorithm>
#include <utility>

#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/job.h>
#include <plonix/jobnames.h>
#include <plonix/processnames.h>
#include <plonix/product.h>
#include <plonix/productjson.h>
#include <plonix/rendernames.h>
#include <plonix/repeatmergejob.h>
#include <wx/productchoice.h>
#include <wx/wxpline.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>

#include "farm/mastersettings.h"
#include "jobs/enginechecklist.h"
#include "properties/propertygrid.h"

namespace plonix {
namespace {

constexpr unsigned k_BasicRows = Parameter::JobParameter | PropertyGrid::k_NoAdvanced;
constexpr unsigned k_AdvancedRows = Parameter::JobParameter | Parameter::Advanced;
constexpr unsigned k_EventRows = k_AdvancedRows | Parameter::Command;

constexpr const char* k_ProgramValues[] = {p_Executable, p_MergeExecutable, p_CommandString,
                                           p_ImageFormat};

String ProgramOf(const Product& product)
{
    const Parameter* const program = product.FindParam(p_Executable);
    return program ? program->GetDefault() : String();
}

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

/// Removes the values that only the program of `from` understands, such as its switches. Adds those of
/// `to` again if it was shown before, and its values that `from` lacks: a scene that has lost the
/// pattern of its files would render the same one for every frame.
void JobPages::ExchangeProgram(OptionMap& values, const OptionMap& shown, const Product& from,
                               const Product& to)
{
    const auto belongsToProgram = [&](const auto& value) {
        const auto isGroup = [&](const Product& product) {
            const Parameter* const parameter = product.FindParam(value.first);
            return parameter && parameter->GetType() == Parameter::Parameters;
        };
        return isGroup(from) || isGroup(to)
            || std::ranges::any_of(k_ProgramValues,
                                   [&](const char* name) { return value.first %= name; });
    };
    m_Left[ProgramOf(from)] = values;
    std::erase_if(values, belongsToProgram);
    for (const auto& value : m_Left[ProgramOf(to)]) {
        if (belongsToProgram(value) || !shown.contains(value.first))
            values.insert(value);
    }
}

void JobPages::ShowProduct(const std::shared_ptr<const Product>& product, OldDefaults defaults)
{
    const wxWindowUpdateLocker freeze(this);
    const OptionMap shown = GetValues();
    OptionMap values = shown;
    const auto previous = std::exchange(m_Product, product);
    std::erase_if(values, [&previous, defaults](const auto& value) {
        const Parameter* const parameter = previous ? previous->FindParam(value.first) : nullptr;
        return parameter && defaults == OldDefaults::Replace
            && value.second == parameter->GetDefault();
    });
    if (previous && product && previous->GetType() != product->GetType()
        && ProgramOf(*previous) != ProgramOf(*product))
        ExchangeProgram(values, shown, *previous, *product);
    const auto fill = [&](PropertyGrid& grid, unsigned rows) {
        grid.RemoveAllRows();
        grid.FillParameters(product, rows);
        grid.FromMap(values);
    };
    fill(*m_Basic, k_BasicRows);
    fill(*m_Advanced, k_AdvancedRows);
    fill(*m_Events, k_EventRows);
    m_Parameters.ShowProduct(product);
    m_Parameters.FromMap(values);
    UpdateTitles();
}

bool JobPages::IsOutdated(const std::shared_ptr<const Product>& product)
{
    if (!product || !m_Product || product == m_Product)
        return false;
    if (SSaveProduct(*product, /*readable=*/false) != SSaveProduct(*m_Product, /*readable=*/false))
        return true;
    m_Product = product;
    return false;
}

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

void JobPages::Commit()
{
    for (PropertyGrid* const grid : {m_Basic, m_Advanced, m_Events})
        grid->Commit();
    m_Parameters.Commit();
}

OptionMap JobPages::GetValues()
{
    Commit();
    return GetStoredValues();
}

OptionMap JobPages::GetStoredValues() const
{
    OptionMap values;
    m_Basic->AddStoredValues(values);
    m_Advanced->AddStoredValues(values);
    m_Parameters.ToMap(values);
    m_Events->AddStoredValues(values);
    values[p_IncludeEngines] = m_Include->GetChecked();
    values[p_ExcludeEngines] = m_Exclude->GetChecked();
    return values;
}

void JobPages::ShowJob(const Job& job)
{
    m_Left.clear(); // those values belong to the scene that was shown before
    const Job::RawValuesScope storedValues;
    m_Basic->FromJob(job);
    m_Advanced->FromJob(job);
    m_Events->FromJob(job);
    OptionMap parameters;
    m_Parameters.ToMap(parameters);
    for (auto& [name, value] : parameters)
        value = job.GetParameterString(name);
    m_Parameters.FromMap(parameters);
    m_Include->SetChecked(job.GetParameterString(p_IncludeEngines));
    m_Exclude->SetChecked(job.GetParameterString(p_ExcludeEngines));
    UpdateTitles();
}

OptionMap JobPages::GetValuesOf(const Job& job) const
{
    const Job::RawValuesScope storedValues;
    OptionMap values;
    m_Parameters.AddValuesOf(job, values);
    for (const PropertyGrid* const grid : {m_Basic, m_Advanced, m_Events})
        grid->AddValuesOf(job, values);
    values[p_IncludeEngines] = EngineCheckList::Join(job.IncludeEngines());
    values[p_ExcludeEngines] = EngineCheckList::Join(job.ExcludeEngines());
    return values;
}

bool JobPages::SetParameter(const String& name, const String& value)
{
    for (const auto& [list, parameter] :
         {std::pair{m_Include, p_IncludeEngines}, {m_Exclude, p_ExcludeEngines}}) {
        if (name %= parameter) {
            list->SetChecked(value);
            return true;
        }
    }
    if (m_Basic->SetParameter(name, value) || m_Advanced->SetParameter(name, value))
        return true;
    if (ParametersPage* const page = m_Parameters.Find(name)) {
        page->SetValue(value);
        return true;
    }
    return m_Events->SetParameter(name, value);
}

String JobPages::GetJobName() const
{
    return m_Basic->GetCurrentValue(p_Name);
}

vector<String> JobPages::GetMissing() const
{
    vector<String> names;
    for (const PropertyGrid* const grid : {m_Basic, m_Advanced, m_Events})
        grid->AddMissing(names);
    return names;
}

void JobPages::ReplaceInAll(const String& from, const String& to, bool exact)
{
    m_Basic->ReplaceInAll(from, to, exact);
    m_Advanced->ReplaceInAll(from, to, exact);
    m_Parameters.ReplaceInAll(from, to, exact);
    m_Events->ReplaceInAll(from, to, exact);
    UpdateTitles();
}

}
