#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/jobfactory.h>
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

// What the master has reported

int GetReportedLimit(const UID& product)
{
    const MasterSettings::Limits& limits = MasterSettings::GetLimits();
    const auto found = limits.find(product);
    return found == limits.end() ? 0 : found->second;
}

OptionMap GetReportedOptions(const UID& product)
{
    const MasterSettings::ProductSections& sections = MasterSettings::Products();
    const auto found = sections.find(product);
    return found == sections.end() ? OptionMap() : found->second;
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
        return button;
    };

    m_Product = new ProductChoice(this, wxID_ANY);
    m_Product->SetToolTip(_("Select a product to view and modify the options for"));
    m_NoLimit =
        radio(_("No Limit"), _("No limit to the amount of workers for this Product"), wxRB_GROUP);
    m_HasLimit =
        radio(_("Limit to"), _("Set a limit on the amount of workers for this Product"), 0);
    m_Limit = NewNumber(this, {});
    m_Limit->SetToolTip(_("Set a limit on the maximum amount of workers for this Product"));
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
    m_Boost = NewNumber(this, {});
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

    for (const auto& [button, number] : {std::pair(m_HasLimit, m_Limit), {m_HasBoost, m_Boost}}) {
        button->Bind(wxEVT_RADIOBUTTON, [this, number = number](wxCommandEvent&) {
            UpdateControls();
            number->SetFocus();
        });
    }
    for (wxpRadioButton* const button : {m_NoLimit, m_GlobalBoost})
        button->Bind(wxEVT_RADIOBUTTON, [this](wxCommandEvent&) { UpdateControls(); });
    m_Product->SetSelectedProduct(
        PlonixApp::GetOptions().GetValue(o_MasterOptionsDlg, o_Product, UID::Null));
    m_Product->Bind(wxEVT_COMBOBOX, [this](wxCommandEvent&) { ShowProduct(); });
    ShowProduct();
}

void ProductSettingsPage::ShowProduct()
{
    const UID product = m_Product->GetSelectedProduct();
    if (m_Shown && product == m_Shown)
        return;
    if (!ConfirmUnusable(this, GetUnusable()))
        return m_Product->SetSelectedProduct(m_Shown);
    Keep();
    m_Shown = product;

    const Edits& edits = m_Edits[product];
    const int limit = edits.limit.value_or(GetReportedLimit(product));
    const OptionMap reported = GetReportedOptions(product);
    const OptionMap options = edits.options.ApplyTo(product, reported).value_or(reported);
    m_NoLimit->SetValue(limit == 0);
    m_HasLimit->SetValue(limit != 0);
    m_Limit->ChangeValue(limit == 0 ? wxString() : wxString() << std::abs(limit));
    m_Unit->SetSelection(limit < 0);
    const auto boost = options.find(p_PriorityBoostOption);
    const bool hasBoost = boost != options.end();
    m_GlobalBoost->SetValue(!hasBoost);
    m_HasBoost->SetValue(hasBoost);
    m_Boost->ChangeValue(hasBoost ? ToWx(boost->second) : wxString());
    UpdateControls();
    WatchControls();

    m_Grid->RemoveAllRows();
    m_Grid->FillParameters(JobFactory::GetProduct(product), Parameter::Master | Parameter::Option);
    m_Grid->FromMap(options);
    m_GridBefore.clear();
    m_Grid->ToMap(m_GridBefore);
}

void ProductSettingsPage::UpdateControls()
{
    m_Limit->Enable(m_HasLimit->GetValue());
    m_Unit->Enable(m_HasLimit->GetValue());
    m_Boost->Enable(m_HasBoost->GetValue());
}

void ProductSettingsPage::WatchControls()
{
    const wxString product = m_Product->GetStringSelection() + ": ";
    const auto accepts = [](const wxpRadioButton* has, const wxpTextCtrl* number) {
        return [=](const String&) {
            return !has->GetValue() || NumberRule().Accepts(ReadText(number));
        };
    };
    m_Controls = {};
    m_Controls.Watch(
        product + _("Limit"),
        [this] {
            const char* const sign = m_Unit->GetSelection() == 1 ? "-" : "";
            return m_HasLimit->GetValue() ? sign + ReadText(m_Limit) : String("0");
        },
        [this](const String& value) { m_Edits[m_Shown].limit = value.Int(); },
        accepts(m_HasLimit, m_Limit));
    m_Controls.Watch(
        product + _("Priority Boost"),
        [this] { return m_HasBoost->GetValue() ? ReadText(m_Boost) : String(); },
        [this](const String& value) {
            ProductOptionChanges& changes = m_Edits[m_Shown].options;
            changes.removed = {p_PriorityBoostOption};
            changes.values.erase(p_PriorityBoostOption);
            if (!value.Empty())
                changes.values[p_PriorityBoostOption] = value;
        },
        accepts(m_HasBoost, m_Boost));
}

void ProductSettingsPage::Keep()
{
    m_Controls.Save();
    OptionMap values;
    m_Grid->ToMap(values);
    for (const auto& [name, value] : values) {
        if (m_GridBefore[name] != value)
            m_Edits[m_Shown].options.values[name] = value;
    }
}

void ProductSettingsPage::Send()
{
    Keep();
    PlonixApp::GetOptions().SetValue(o_MasterOptionsDlg, o_Product, m_Shown);
    const auto limits = SetMasterLimitsMsg::Create();
    for (const auto& [product, edits] : std::exchange(m_Edits, {})) {
        if (edits.limit && *edits.limit != GetReportedLimit(product))
            limits->m_Limits[product] = *edits.limit;
        // The master replaces the whole section, which others may have changed meanwhile.
        const auto options = edits.options.ApplyTo(product, GetReportedOptions(product));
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
