#include "settings/optionsdlg.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/components.h>
#include <plonix/jobfactory.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <wx/productchoice.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpnotebook.h>
#include <wx/wxpscrolledwindow.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "farm/mastersettings.h"
#include "jobs/repeatdlg.h"
#include "jobs/repeatfile.h"
#include "properties/propertygrid.h"
#include "settings/productlistbox.h"
#include "settings/startupoptions.h"

namespace plonix {
namespace {

constexpr const char* o_Configuration = "Configuration";
constexpr const char* o_OptionsDlg = "OptionsDlg";
constexpr const char* o_Window = "Window";
constexpr const char* o_AutoDetect = "AutoDetect";
constexpr const char* o_HideProducts = "Hide Products";
constexpr int k_ClientOptions = Parameter::Shell | Parameter::Option;

/// Stores a value as it is in the section "Configuration".
template <class T>
void Set(const char* key, const T& value)
{
    PlonixApp::GetOptions().SetValue(o_Configuration, key, value);
}

OptionForm::Store StoreText(const char* key)
{
    return [key](const String& value) { Set(key, value); };
}

OptionForm::Store StoreNumber(const char* key)
{
    return [key](const String& value) { Set(key, value.Int()); };
}

OptionForm::Store StoreBool(const char* key)
{
    return [key](const String& value) { Set(key, value == "1"); };
}

void StoreRepeatCount(const String& text)
{
    Set("RepeatCount", text.Uint());
    RepeatFile::Get().SetRepeatCount(text.Uint());
    RepeatDlg::UpdateList();
    try {
        RepeatFile::Get().Save();
    } catch (const Exception& e) {
        LogWarning("The jobs to repeat could not be saved: " + e.Message());
    }
}

}

OptionsDlg::OptionsDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("PlonixGui Options"), "OptionsDlg", /*modal=*/true),
      m_Book(new wxpNotebook(this))
{
    SetMinSize(wxSize(400, 400));
    AddGeneralPage();
    AddProductPage();
    AddHiddenProductsPage();
    wxBoxSizer* const sizer = StartControls();
    sizer->Add(m_Book, wxSizerFlags(1).Expand().Border());
    sizer->SetMinSize(600, 620);
    AddButtons(sizer);
}

// General options

void OptionsDlg::AddGeneralPage()
{
    auto* const page = new wxpScrolledWindow(m_Book);
    page->SetScrollRate(0, 10);
    m_Form = std::make_unique<OptionForm>(page);
    AddJobOptions(page);
    AddStartOptions();
    AddEngineModeOption(page);
    m_Form->AddCheckBox(
        _("Enable Auto-Complete"),
        PlonixApp::GetOptions().GetValue(o_Window, "AutoComplete", false), [](const String& value) {
            PlonixApp::GetOptions().SetValue(o_Window, "AutoComplete", value == "1");
        });
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_Form->GetSizer(), wxSizerFlags(1).Expand().Border());
    page->SetSizer(sizer);
    m_Book->AddPage(page, _("General Options"));
}

void OptionsDlg::AddJobOptions(wxWindow* page)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const auto text = [&](const char* key, const char* standard) {
        return options.GetValue(o_Configuration, key, String(standard));
    };
    const auto number = [&](const char* key, int standard) {
        return options.GetValue(o_Configuration, key, standard);
    };
    const auto flag = [&](const char* key, bool standard) {
        return options.GetValue(o_Configuration, key, standard) ? 1 : 0;
    };
    const vector<wxString> openOrSubmit{_("Open Submit Job windows"),
                                        _("Submit the Jobs immediately")};

    m_Form->AddNumber(_("Number of Jobs to save for Repeating"), text("RepeatCount", "20"),
                      /*unit=*/{}, {}, StoreRepeatCount);
    if (!IsRestricted("My Jobs Only")) {
        // Without the option, the creator follows the master's settings.
        auto* const creator = new wxpTextCtrl(page, wxID_ANY, ToWx(GetCreator()));
        auto* const row = new wxBoxSizer(wxHORIZONTAL);
        row->Add(creator, wxSizerFlags(1).CentreVertical());
        row->Add(NewButton(page, _("Use Default"), _("Use the creator that the master suggests"),
                           [creator] { creator->SetValue(ToWx(GetDefaultCreator())); }));
        m_Form->Add(_("Creator string"), row);
        m_Form->Watch(
            _("Creator string"), [creator] { return FromWx(creator->GetValue()); },
            [](const String& value) {
                if (value.Empty() || value == GetDefaultCreator())
                    PlonixApp::GetOptions().ClearKey(o_Configuration, "Creator");
                else
                    Set("Creator", value);
            });
    }
    m_Form->AddNumber(_("Default Overtime Kill Ratio"), text("OvertimeKill", "15"), /*unit=*/{},
                      {.fractions = true}, StoreText("OvertimeKill"));
    m_Form->AddText(_("VNC Viewer Command"), text("VNCCommand", "vncviewer $(Engine)"),
                    StoreText("VNCCommand"));
    m_Form->AddChoice(_("New Job Windows"),
                      {_("Start with default values"), _("Start with last submitted Job")},
                      number("NewJobWindow", 1), StoreNumber("NewJobWindow"));
    m_Form->AddChoice(_("Load Job Command"), openOrSubmit, flag("LoadImmediate", false),
                      StoreBool("LoadImmediate"));
    m_Form->AddChoice(_("Drop PJ Files"), openOrSubmit, flag("DropImmediate", true),
                      StoreBool("DropImmediate"));
    m_Form->AddChoice(_("Requeue Work"),
                      {_("Open Submit Job window"), _("Submit the Job immediately")},
                      flag("RequeueImmediate", true), StoreBool("RequeueImmediate"));
    m_Form->AddCheckBox(_("Stop all Work pauses the Job"), flag("PauseOnStopAllWork", true),
                        StoreBool("PauseOnStopAllWork"));
    m_Form->AddChoice(_("Stop and Requeue Status"),
                      {_("User Aborted"), _("Administrator Aborted"), _("Unsuccessful")},
                      number("StopAndRequeueStatus", 0), StoreNumber("StopAndRequeueStatus"));
    m_Form->AddChoice(_("Stop Permanently Status"),
                      {_("User Canceled"), _("Administrator Canceled"), _("Failed")},
                      number("StopPermanentlyStatus", 0), StoreNumber("StopPermanentlyStatus"));
}

void OptionsDlg::AddStartOptions()
{
    const auto add = [this](const wxString& label, const char* key) {
        AddStartupChoice(*m_Form, label, PlonixApp::GetOptions().GetValue(o_Configuration, key, -1),
                         /*useDefault=*/true, [key](int value) { Set(key, value); });
    };
    if (!IsRestricted("Core Process Control")) {
        add(_("Start the Engine on startup"), "StartEngine");
        add(_("Start the Master on startup"), "StartMaster");
    }
    if (!IsRestricted("Process Control")) {
        add(_("Start Ramparo on startup"), "StartRamparo");
        add(_("Start Vivizu on startup"), "StartVivizu");
        add(_("Start Vistoral on startup"), "StartVistoral");
    }
}

void OptionsDlg::AddEngineModeOption(wxWindow* page)
{
    enum { k_SystemDefault, k_Never, k_After };

    const int timeout = PlonixApp::GetOptions().GetValue(o_Configuration, "IdleTimeout", -1);
    wxpChoice* const choice = NewChoice(page, {_("System Default"), _("Never"), _("After:")});
    choice->SetSelection(timeout < 0 ? k_SystemDefault : timeout == 0 ? k_Never : k_After);
    wxpTextCtrl* const minutes =
        NewNumber(page, timeout > 0 ? String(std::to_string(timeout)) : String());
    minutes->Enable(timeout > 0);
    choice->Bind(wxEVT_COMBOBOX, [choice, minutes](wxCommandEvent&) {
        minutes->Enable(choice->GetSelection() == k_After);
    });

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(choice, wxSizerFlags(3));
    row->Add(minutes, wxSizerFlags(1).CentreVertical().Border(wxLEFT));
    row->Add(NewStatic(_(" minutes"), page), wxSizerFlags().CentreVertical());
    m_Form->Add(_("Enter Engine Mode"), row);
    // Without a number, the client never enters it.
    m_Form->Watch(
        _("Enter Engine Mode"),
        [choice, minutes] {
            const String typed = ReadText(minutes);
            switch (choice->GetSelection()) {
            case k_SystemDefault: return String("-1");
            case k_Never: return String("0");
            default: return typed.Empty() ? String("0") : typed;
            }
        },
        StoreNumber("IdleTimeout"),
        [](const String& value) { return NumberRule{.lowest = -1}.Accepts(value); });
}

// Options of products

void OptionsDlg::AddProductPage()
{
    auto* const page = new wxpPanel(m_Book);
    m_Product = new ProductChoice(page, wxID_ANY);
    m_AutoDetect = new wxpCheckBox(page, wxID_ANY, _("Enable Auto-Detection Processing"));
    m_Grid = new PropertyGrid(page, "GUI Products");

    auto* const product = new wxBoxSizer(wxHORIZONTAL);
    product->Add(NewStatic(_("Product"), page), wxSizerFlags().CentreVertical().Border(wxRIGHT));
    product->Add(m_Product, wxSizerFlags(1));
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(product, wxSizerFlags().Expand().Border());
    sizer->Add(m_AutoDetect, wxSizerFlags().Border(wxLEFT | wxRIGHT | wxBOTTOM));
    sizer->Add(NewStatic(_("Product Options:"), page), wxSizerFlags().Border(wxLEFT | wxRIGHT));
    sizer->Add(m_Grid->GetLayout(), wxSizerFlags(1).Expand());
    page->SetSizer(sizer);
    m_Book->AddPage(page, _("Product Options"));

    m_Product->Bind(wxEVT_COMBOBOX,
                    [this](wxCommandEvent&) { ShowProduct(m_Product->GetSelectedProduct()); });
    m_Product->SetSelectedProduct(
        PlonixApp::GetOptions().GetValue(o_OptionsDlg, "Product", UID::Null));
    ShowProduct(m_Product->GetSelectedProduct());
}

OptionsDlg::ProductOptions OptionsDlg::ReadProduct(const UID& type)
{
    const IniFile::Keys section = PlonixApp::GetOptions().GetSection(type.ToString());
    const auto autoDetect = section.find(o_AutoDetect);
    return {.values = {section.begin(), section.end()},
            .autoDetect = autoDetect == section.end() || autoDetect->second.Bool()};
}

void OptionsDlg::ShowProduct(const UID& type)
{
    if (type == m_ShownProduct)
        return;
    KeepProduct();
    m_ShownProduct = type;
    const auto changed = m_Changed.find(type);
    const ProductOptions options = changed == m_Changed.end() ? ReadProduct(type) : changed->second;
    m_Grid->RemoveAllRows();
    m_Grid->FillParameters(JobFactory::GetProduct(type), k_ClientOptions);
    m_Grid->FromMap(options.values);
    m_AutoDetect->SetValue(options.autoDetect);
    m_Shown = {.values = {}, .autoDetect = options.autoDetect};
    m_Grid->ToMap(m_Shown.values);
}

void OptionsDlg::KeepProduct()
{
    if (!m_ShownProduct)
        return;
    ProductOptions options{.values = {}, .autoDetect = m_AutoDetect->GetValue()};
    m_Grid->ToMap(options.values);
    if (options != m_Shown)
        m_Changed[m_ShownProduct] = options;
}

/// Values that equal the product's default are not stored.
void OptionsDlg::SaveProduct(const UID& type, const ProductOptions& product)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const String section = type.ToString();
    for (const auto& [name, value] : product.values) {
        const auto parameter = JobFactory::GetTypeParameterInfo(type, name);
        if (parameter && parameter->GetDefault() == value)
            options.ClearKey(section, name);
        else
            options.SetValue(section, name, value);
    }
    if (product.autoDetect)
        options.ClearKey(section, o_AutoDetect);
    else
        options.SetValue(section, o_AutoDetect, false);
    if (options.GetSection(section).empty())
        options.ClearSection(section);
}

void OptionsDlg::AddHiddenProductsPage()
{
    auto* const page = new wxpPanel(m_Book);
    m_Hidden = new ProductListBox(page, /*parameter=*/{}, /*showHidden=*/true);
    m_Hidden->CheckProducts(GetHiddenProducts());
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_Hidden, wxSizerFlags(1).Expand().Border());
    page->SetSizer(sizer);
    m_Book->AddPage(page, _("Hide Products"));
}

void OptionsDlg::SaveOptions()
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    m_Form->Save();
    KeepProduct();
    for (const auto& [type, changed] : m_Changed)
        SaveProduct(type, changed);
    options.SetValue(o_OptionsDlg, "Product", m_ShownProduct);

    const set<UID> hidden = m_Hidden->GetChecked();
    const set<UID> before = GetHiddenProducts();
    for (const UID& product : before) {
        if (!hidden.contains(product))
            options.ClearKey(o_HideProducts, product.ToString());
    }
    for (const UID& product : hidden) {
        if (!before.contains(product))
            options.SetValue(o_HideProducts, product.ToString(), true);
    }
}

}
