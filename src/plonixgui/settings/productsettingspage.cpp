#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/distributornames.h>
#include <plonix/jobfactory.h>
#include <plonix/masteroptions.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <plonix/settingmessages.h>
#include <wx/productchoice.h>
#include <wx/wxpchoice.h>
#include <wx/wxpradiobutton.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/optionsfile.h>

#include "farm/mastersettings.h"
#include "properties/propertygrid.h"
#include "settings/masterpages.h"

namespace plonix {
namespace {

constexpr const char* o_MasterOptionsDlg = "MasterOptionsDlg";
constexpr const char* o_Product = "Product";
constexpr const char* p_PriorityBoostOption = "PriorityBoost";

wxString ToText(int number)
{
    return wxString() << number;
}

}

ProductSettingsPage::ProductSettingsPage(wxWindow* parent) : wxpPanel(parent)
{
    const auto label = [this](const wxString& text) {
        return new wxpStaticText(this, wxID_ANY, text);
    };
    const auto radio = [this](const wxString& text, const wxString& help, long style) {
        auto* const button =
            new wxpRadioButton(this, wxID_ANY, text, wxDefaultPosition, wxDefaultSize, style);
        button->SetToolTip(help);
        button->Bind(wxEVT_RADIOBUTTON, [this](wxCommandEvent&) { UpdateControls(); });
        return button;
    };

    m_Product = new ProductChoice(this, wxID_ANY);
    m_Product->SetToolTip(_("Select a product to view and modify the options for"));
    m_NoLimit =
        radio(_("No Limit"), _("No limit to the amount of workers for this Product"), wxRB_GROUP);
    m_HasLimit =
        radio(_("Limit to"), _("Set a limit on the amount of workers for this Product"), 0);
    m_Limit = new wxpTextCtrl(this, wxID_ANY);
    m_Unit = NewChoice(this, {_("Workers"), _("Engines")});
    m_Unit->SetToolTip(_("Choose if the limit means the total number of workers on all engines, or "
                         "the total number of engines allowed to work regardless of whether the "
                         "Engines may start one or more work units at a time"));
    m_GlobalBoost = radio(_("Use global"),
                          _("Do not override the priority boost settings for this product and use "
                            "the Master global priority boost"),
                          wxRB_GROUP);
    m_HasBoost =
        radio(_("Boost first"),
              _("Boost the priority for the first work units from a new Job to allow you to "
                "get a sample of every job submitted, even if there are higher priority "
                "jobs ahead of it in the queue"),
              0);
    m_Boost = new wxpTextCtrl(this, wxID_ANY);
    m_Boost->SetToolTip(_("Set the number of workers that will get the priority boost"));
    m_Grid = new PropertyGrid(this, "Master Products", PropertyGrid::k_NoOverride);

    const auto row = [](std::initializer_list<wxWindow*> controls, wxWindow* grows) {
        auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
        for (wxWindow* const control : controls)
            sizer->Add(control, wxSizerFlags(control == grows).CentreVertical().Border(wxRIGHT));
        return sizer;
    };
    auto* const grid = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/3, /*hgap=*/5);
    grid->AddGrowableCol(1);
    const wxSizerFlags left = wxSizerFlags().Right().CentreVertical();
    const wxSizerFlags right = wxSizerFlags().Expand();
    grid->Add(label(_("Type")), left);
    grid->Add(m_Product, right);
    grid->Add(label(_("Limit")), left);
    grid->Add(row({m_NoLimit, m_HasLimit, m_Limit, m_Unit}, m_Limit), right);
    grid->Add(label(_("Priority Boost")), left);
    grid->Add(row({m_GlobalBoost, m_HasBoost, m_Boost, label(_("Workers"))}, m_Boost), right);
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(grid, wxSizerFlags().Expand().Border());
    sizer->Add(m_Grid->GetLayout(), wxSizerFlags(1).Expand());
    SetSizer(sizer);

    m_Product->SetSelectedProduct(
        PlonixApp::GetOptions().GetValue(o_MasterOptionsDlg, o_Product, UID::Null));
    m_Product->Bind(wxEVT_COMBOBOX, [this](wxCommandEvent&) { ShowProduct(); });
    ShowProduct();
}

ProductSettingsPage::Settings ProductSettingsPage::GetCurrent(const UID& product) const
{
    if (const auto changed = m_Changed.find(product); changed != m_Changed.end())
        return changed->second;
    Settings settings;
    const auto& limits = MasterSettings::GetLimits();
    if (const auto limit = limits.find(product); limit != limits.end())
        settings.limit = limit->second;
    const auto& sections = MasterSettings::Products();
    if (const auto section = sections.find(product); section != sections.end())
        settings.options = section->second;
    return settings;
}

void ProductSettingsPage::ShowProduct()
{
    Keep();
    m_Shown = m_Product->GetSelectedProduct();
    const Settings settings = GetCurrent(m_Shown);
    m_NoLimit->SetValue(settings.limit == 0);
    m_HasLimit->SetValue(settings.limit != 0);
    m_Limit->ChangeValue(settings.limit == 0 ? wxString() : ToText(std::abs(settings.limit)));
    m_Unit->SetSelection(settings.limit < 0);
    const auto boost = settings.options.find(p_PriorityBoostOption);
    const bool hasBoost = boost != settings.options.end();
    m_GlobalBoost->SetValue(!hasBoost);
    m_HasBoost->SetValue(hasBoost);
    m_Boost->ChangeValue(hasBoost ? ToWx(boost->second) : wxString());
    m_Grid->RemoveAllRows();
    m_Grid->FillParameters(JobFactory::GetProduct(m_Shown), Parameter::Master | Parameter::Option);
    m_Grid->FromMap(settings.options);
    UpdateControls();
    m_Before = Read();
}

void ProductSettingsPage::UpdateControls()
{
    m_Limit->Enable(m_HasLimit->GetValue());
    m_Unit->Enable(m_HasLimit->GetValue());
    m_Boost->Enable(m_HasBoost->GetValue());
}

ProductSettingsPage::Settings ProductSettingsPage::Read()
{
    Settings settings;
    if (m_HasLimit->GetValue()) {
        const int limit = std::abs(FromWx(m_Limit->GetValue()).Int());
        settings.limit = m_Unit->GetSelection() == 1 ? -limit : limit;
    }
    m_Grid->ToMap(settings.options);
    if (m_HasBoost->GetValue())
        settings.options[p_PriorityBoostOption] = FromWx(m_Boost->GetValue());
    return settings;
}

void ProductSettingsPage::Keep()
{
    if (m_Shown == UID::Null)
        return;
    if (const Settings settings = Read(); settings != m_Before)
        m_Changed[m_Shown] = settings;
}

void ProductSettingsPage::Send()
{
    Keep();
    PlonixApp::GetOptions().SetValue(o_MasterOptionsDlg, o_Product, m_Shown);
    const auto limits = SetMasterLimitsMsg::Create();
    for (const auto& [product, settings] : std::exchange(m_Changed, {})) {
        const Settings current = GetCurrent(product);
        if (settings.limit != current.limit)
            limits->m_Limits[product] = settings.limit;
        OptionMap others = current.options;
        const bool dropsBoost = !settings.options.contains(p_PriorityBoostOption)
            && others.erase(p_PriorityBoostOption) > 0;
        others.erase(p_NextSeed); // the master counts it by itself
        std::optional<OptionMap> options =
            ProductOptionChanges{.values = settings.options}.ApplyTo(product, others);
        if (!options && dropsBoost)
            options = others;
        if (!options)
            continue;
        const auto message = SetMasterOptionsMsg::Create();
        message->m_Section = product.ToString();
        message->m_Values = *options;
        Messenger::Send(message);
    }
    if (!limits->m_Limits.empty())
        Messenger::Send(limits);
}

}
