#include "products/productpages.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/listbase.h>
#include <wx/sizer.h>

#include <plonix/jobfactory.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchecklistbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxplistbox.h>
#include <wx/wxplistctrl.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "settings/optionform.h"

namespace plonix {
namespace {

constexpr const char* o_ProductDlg = "ProductDlg";

/// By the number of the kind.
constexpr const char* k_TypeLabels[] = {
    wxTRANSLATE("None"),
    wxTRANSLATE("Text"),
    wxTRANSLATE("Signed Integer"),
    wxTRANSLATE("Unsigned Integer"),
    wxTRANSLATE("Floating Point"),
    wxTRANSLATE("Time"),
    wxTRANSLATE("ID"),
    wxTRANSLATE("Password"),
    wxTRANSLATE("Multiple Texts"),
    wxTRANSLATE("Boolean"),
    wxTRANSLATE("Overridable Boolean"),
    wxTRANSLATE("Choice"),
    wxTRANSLATE("Path to a File"),
    wxTRANSLATE("Path to a Folder"),
    wxTRANSLATE("Parameters"),
    wxTRANSLATE("Separator"),
    wxTRANSLATE("Text List"),
    wxTRANSLATE("Folder Path List"),
    wxTRANSLATE("File Path List"),
    wxTRANSLATE("Help Text"),
    wxTRANSLATE("Alternate Switch"),
    wxTRANSLATE("Last Error Message"),
};
static_assert(std::size(k_TypeLabels) == std::size(k_ParameterTypeNames));

struct FlagLabel {
    int flag;
    const char* label;
};

constexpr FlagLabel k_ParameterFlags[] = {
    {Parameter::JobParameter, wxTRANSLATE("Job Parameter")},
    {Parameter::Option, wxTRANSLATE("Option")},
    {Parameter::Advanced, wxTRANSLATE("Advanced")},
    {Parameter::Required, wxTRANSLATE("Required")},
    {Parameter::Master, wxTRANSLATE("For Master")},
    {Parameter::Engine, wxTRANSLATE("For Engine")},
    {Parameter::Shell, wxTRANSLATE("For Shell")},
    {Parameter::NoParamDefault, wxTRANSLATE("No Parameter Default")},
    {Parameter::NoInputDisplay, wxTRANSLATE("Hide on Input")},
    {Parameter::NoOutputDisplay, wxTRANSLATE("Hide on Output")},
    {Parameter::Enquote, wxTRANSLATE("Enquote")},
    {Parameter::AlwaysDefault, wxTRANSLATE("Always at Default")},
    {Parameter::NoParentUpdate, wxTRANSLATE("No Parent Update")},
    {Parameter::Command, wxTRANSLATE("Event Command")},
};

constexpr FlagLabel k_CommandFlags[] = {
    {Command::ForParent, wxTRANSLATE("For Jobs")},
    {Command::ForChild, wxTRANSLATE("For Work")},
    {Command::ForHistory, wxTRANSLATE("For History")},
    {Command::Separator, wxTRANSLATE("Separator")},
};

template <size_t count>
vector<wxString> Translate(const char* const (&labels)[count])
{
    vector<wxString> translated;
    for (const char* const label : labels)
        translated.push_back(wxGetTranslation(label));
    return translated;
}

/// A form with a label at the left of each control.
class Form {
public:
    Form(wxWindow& page, int gap)
        : m_Page(page),
          m_Sizer(new wxFlexGridSizer(/*cols=*/2, wxSize(5, gap)))
    {
        m_Sizer->AddGrowableCol(1);
        page.SetSizer(m_Sizer);
    }

    template <class Control>
    Control* Add(const wxString& label, Control* control, bool grows = false)
    {
        m_Sizer->Add(new wxpStaticText(&m_Page, wxID_ANY, label),
                     wxSizerFlags().Right().CentreVertical());
        m_Sizer->Add(control, wxSizerFlags().Expand());
        if (grows)
            m_Sizer->AddGrowableRow(m_Rows);
        m_Rows++;
        return control;
    }

    wxpTextCtrl* AddText(const wxString& label, long style = 0)
    {
        return Add(label,
                   new wxpTextCtrl(&m_Page, wxID_ANY, "", wxDefaultPosition, wxDefaultSize,
                                   style | wxTE_RICH2));
    }

private:
    wxWindow& m_Page;
    wxFlexGridSizer* const m_Sizer;
    size_t m_Rows = 0;
};

/// Puts the buttons " + " and " - " below a list.
wxSizer* WithButtons(wxWindow* page, wxDBListCtrl* list, std::function<void()> add,
                     std::function<void()> remove, std::function<bool()> canAdd)
{
    auto* const buttons = new wxBoxSizer(wxHORIZONTAL);
    buttons->Add(NewButton(page, " + ", "", std::move(add), std::move(canAdd)));
    buttons->AddSpacer(5);
    buttons->Add(NewButton(page, " - ", "", std::move(remove),
                           [list] { return !list->GetSelection().empty(); }));
    list->SetMinSize(wxSize(100, 80)); // the best width would follow the content
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(list, wxSizerFlags(1).Expand());
    sizer->AddSpacer(3);
    sizer->Add(buttons);
    return sizer;
}

wxSizer* NewOrderButtons(wxWindow* page, const std::function<void(MoveTo)>& move,
                         const std::function<bool()>& enabled)
{
    auto* const sizer = new wxGridSizer(/*cols=*/2, wxSize(5, 5));
    const std::pair<MoveTo, wxString> buttons[] = {{MoveTo::Previous, _("Move Up")},
                                                   {MoveTo::First, _("Move To Top")},
                                                   {MoveTo::Next, _("Move Down")},
                                                   {MoveTo::Last, _("Move To Bottom")}};
    for (const auto& [direction, label] : buttons) {
        sizer->Add(NewButton(
                       page, label, "", [move, way = direction] { move(way); }, enabled),
                   wxSizerFlags().Expand());
    }
    return sizer;
}

void AppendRow(wxpListCtrl& list, const String& first, const String& second)
{
    const int row = static_cast<int>(list.InsertItem(list.GetItemCount(), first));
    list.SetItem(row, 1, second);
}

/// Appends a row, and lets the user edit its first cell.
void AppendNewRow(wxpListCtrl& list, const String& first, const String& second)
{
    AppendRow(list, first, second);
    list.Activate(list.GetItemCount() - 1);
}

void DeleteSelected(wxpListCtrl& list)
{
    if (const int row = list.GetNextItem(-1); row >= 0)
        list.DeleteItem(row);
}

void SendNames(wxpTextCtrl& box, const std::function<void(const wxString&)>& rename)
{
    box.Bind(wxEVT_TEXT, [&box, rename](wxCommandEvent& event) {
        event.Skip();
        rename(box.GetValue());
    });
}

}

// The product

ProductPage::ProductPage(wxWindow* parent, const Actions& actions) : wxpPanel(parent)
{
    Form form(*this, /*gap=*/3);
    vector<wxString> classes;
    for (const String& name : JobFactory::ListClasses())
        classes.push_back(ToWx(name));
    m_Class = form.Add(_("Class:"), NewChoice(this, classes));
    m_Queue = form.Add(
        _("Disptach Queue:"),
        NewChoice(this, {_("General Purpose"), _("Large File Transfer"), _("Maintenance")}));
    m_ID = form.AddText(_("ID:"), wxTE_READONLY);
    m_Name = form.AddText(_("Name:"));
    m_ShortHelp = form.AddText(_("Short Help:"));
    m_LongHelp = form.AddText(_("Long Help:"));
    form.Add(_("Aliases:"), CreateAliases(), /*grows=*/true);

    const auto hasProduct = [this] { return m_HasProduct; };
    const auto configure = [&](const std::function<void()>& open) {
        return NewButton(this, _("Configure > "), "", open, hasProduct);
    };
    form.Add(_("Parameters"), configure(actions.configureParameters));
    form.Add(_("Commands"), configure(actions.configureCommands));
    form.Add(_("Auto Detect"), CreateRules(), /*grows=*/true);

    m_Class->Bind(wxEVT_COMBOBOX, [change = actions.changeClass](wxCommandEvent&) { change(); });
    SendNames(*m_Name, actions.rename);
}

wxSizer* ProductPage::CreateAliases()
{
    m_Aliases = new wxpListBox(this, wxID_ANY, {}, wxLB_SINGLE | wxpListBox::k_EditCells);
    return WithButtons(
        this, m_Aliases, [this] { m_Aliases->Activate(m_Aliases->Append(_("New Alias"))); },
        [this] { m_Aliases->Delete(m_Aliases->GetSingleSelection()); },
        [this] { return m_HasProduct; });
}

wxSizer* ProductPage::CreateRules()
{
    m_RuleNames = new wxpListBox(this, wxID_ANY, {}, wxLB_SINGLE | wxpListBox::k_EditCells);
    m_RuleNames->Bind(wxEVT_LISTBOX, [this](wxCommandEvent& event) { ShowRule(event.GetInt()); });
    m_Updates =
        new wxpListCtrl(this, wxID_ANY, wxpListCtrl::k_SingleSelection | wxpListCtrl::k_EditCells);
    m_Updates->AddColumn(/*type=*/0, "Parameter", /*width=*/115);
    m_Updates->AddColumn(/*type=*/0, "Value", /*width=*/115);

    auto* const sizer = new wxFlexGridSizer(/*cols=*/2, wxSize(5, 3));
    for (const size_t column : {0, 1})
        sizer->AddGrowableCol(column);
    sizer->AddGrowableRow(1);
    sizer->Add(new wxpStaticText(this, wxID_ANY, _("Changed Parameter:")));
    sizer->Add(new wxpStaticText(this, wxID_ANY, _("Parameters to Update:")));
    sizer->Add(WithButtons(
                   this, m_RuleNames,
                   [this] {
                       m_Rules.emplace_back();
                       m_RuleNames->Activate(m_RuleNames->Append("ParameterName"));
                   },
                   [this] {
                       const int rule = m_RuleNames->GetSingleSelection();
                       if (rule < 0)
                           return;
                       ShowRule(-1);
                       m_Rules.erase(m_Rules.begin() + rule);
                       m_RuleNames->Delete(rule);
                   },
                   [this] { return m_HasProduct; }),
               wxSizerFlags().Expand());
    sizer->Add(WithButtons(
                   this, m_Updates,
                   [this] { AppendNewRow(*m_Updates, "ParameterName", "ChangedValue"); },
                   [this] { DeleteSelected(*m_Updates); }, [this] { return m_Rule >= 0; }),
               wxSizerFlags().Expand());
    return sizer;
}

void ProductPage::KeepRule()
{
    if (m_Rule < 0)
        return;
    OptionMap& updates = m_Rules[m_Rule];
    updates.clear();
    for (int row = 0; row < m_Updates->GetItemCount(); row++)
        updates[m_Updates->GetDisplayText(row, 0)] = m_Updates->GetDisplayText(row, 1);
}

void ProductPage::ShowRule(int rule)
{
    if (rule == m_Rule)
        return;
    KeepRule();
    m_Rule = rule;
    m_Updates->Clear();
    m_Updates->Enable(rule >= 0);
    if (rule >= 0) {
        for (const auto& [name, value] : m_Rules[rule])
            AppendRow(*m_Updates, name, value);
    }
}

void ProductPage::Fill(const Product* product)
{
    m_HasProduct = product;
    Enable(product);
    m_Rule = -1;
    m_Rules.clear();
    m_Updates->Clear();
    m_Updates->Enable(false);
    m_RuleNames->Clear();
    m_Aliases->Clear();

    m_Class->SetSelection(product ? m_Class->FindString(ToWx(product->Class())) : wxNOT_FOUND);
    m_Queue->SetSelection(product ? int(product->Queue()) : wxNOT_FOUND);
    m_ID->ChangeValue(product ? ToWx(product->GetType().ToString()) : wxString());
    m_Name->ChangeValue(product ? ToWx(product->Name()) : wxString());
    m_ShortHelp->ChangeValue(product ? ToWx(product->ShortHelp()) : wxString());
    m_LongHelp->ChangeValue(product ? ToWx(product->LongHelp()) : wxString());
    if (product) {
        for (const String& alias : product->GetAliases())
            m_Aliases->Append(ToWx(alias));
        for (const auto& [name, updates] : product->GetAutoDetectStrings()) {
            m_RuleNames->Append(ToWx(name));
            m_Rules.push_back(updates);
        }
    }
    m_Shown = Read();
}

ProductPage::Content ProductPage::Read()
{
    KeepRule();
    Content content{.queue = m_Queue->GetSelection(),
                    .name = FromWx(m_Name->GetValue()),
                    .shortHelp = FromWx(m_ShortHelp->GetValue()),
                    .longHelp = FromWx(m_LongHelp->GetValue())};
    for (const wxString& alias : m_Aliases->GetStrings())
        content.aliases.insert(FromWx(alias).Trim());
    for (size_t i = 0; i < m_Rules.size(); i++)
        content.rules[FromWx(m_RuleNames->GetString(int(i)))] = m_Rules[i];
    return content;
}

void ProductPage::Store(Product& product)
{
    Content content = Read();
    if (content == m_Shown)
        return;
    if (content.queue != m_Shown.queue)
        product.SetQueue(static_cast<Product::DispatchQueue>(content.queue));
    if (content.name != m_Shown.name)
        product.SetName(content.name);
    // A text box cannot show every help text as it is, so only an edited one is stored.
    product.SetHelp(content.shortHelp != m_Shown.shortHelp ? content.shortHelp
                                                           : product.ShortHelp(),
                    content.longHelp != m_Shown.longHelp ? content.longHelp : product.LongHelp());
    if (content.aliases != m_Shown.aliases)
        product.SetAliases(content.aliases);
    if (content.rules != m_Shown.rules)
        product.SetAutoDetectStrings(content.rules);
    m_Shown = std::move(content);
}

void ProductPage::StoreAll(Product& product)
{
    const Content content = Read();
    product.SetQueue(static_cast<Product::DispatchQueue>(std::max(content.queue, 0)));
    product.SetName(content.name);
    product.SetHelp(content.shortHelp, content.longHelp);
    product.SetAliases(content.aliases);
    product.SetAutoDetectStrings(content.rules);
}

String ProductPage::GetClass() const
{
    return FromWx(m_Class->GetStringSelection());
}

// A parameter

ParameterPage::ParameterPage(wxWindow* parent, const Actions& actions)
    : wxpPanel(parent),
      m_Rename(actions.rename)
{
    Form form(*this, /*gap=*/10);
    m_Type = form.Add(_("Type:"), NewChoice(this, Translate(k_TypeLabels)));
    wxArrayString flags;
    for (const FlagLabel& row : k_ParameterFlags)
        flags.push_back(wxGetTranslation(row.label));
    m_Flags = form.Add(
        _("Flags:"), new wxpCheckListBox(this, wxID_ANY, wxDefaultPosition, wxSize(-1, 100), flags),
        /*grows=*/true);
    form.Add(_("Settings:"),
             CreateTable(m_Settings, "Name", "Value", "Setting", "Value", "ParameterValues"),
             /*grows=*/true);
    form.Add(_("Choices:"),
             CreateTable(m_Choices, "Choice", "Display", "Value", "Display", "ParameterChoices"),
             /*grows=*/true);
    form.Add(_("Parameters"),
             NewButton(this, _("Configure > "), "", actions.configureParameters,
                       [this] { return m_Type->GetSelection() == Parameter::Parameters; }));
    form.Add(_("Order"), NewOrderButtons(this, actions.move, [this] { return m_HasParameter; }));

    m_Settings->Bind(wxEVT_LIST_END_LABEL_EDIT, [this](wxListEvent& event) {
        event.Skip();
        SendName();
    });
}

/// The name is one of the settings, and any edit of these can change it.
void ParameterPage::SendName() const
{
    const OptionMap settings = Read().settings;
    const auto name = settings.find(Setting::Name);
    m_Rename(name == settings.end() ? wxString() : ToWx(name->second));
}

wxSizer* ParameterPage::CreateTable(wxpListCtrl*& list, const char* first, const char* second,
                                    const char* newFirst, const char* newSecond, const char* widths)
{
    auto* const table =
        new wxpListCtrl(this, wxID_ANY, wxpListCtrl::k_SingleSelection | wxpListCtrl::k_EditCells);
    table->AddColumn(/*type=*/0, first);
    table->AddColumn(/*type=*/0, second, /*width=*/250);
    table->RestoreColumnSizes(o_ProductDlg, widths);
    table->Bind(wxEVT_LIST_COL_END_DRAG, [table, widths](wxListEvent& event) {
        event.Skip();
        table->SaveColumnSizes(o_ProductDlg, widths);
    });
    list = table;
    return WithButtons(
        this, table, [=] { AppendNewRow(*table, newFirst, newSecond); },
        [this, table] {
            DeleteSelected(*table);
            SendName();
        },
        [this] { return m_HasParameter; });
}

void ParameterPage::Fill(const Parameter* parameter)
{
    m_HasParameter = parameter;
    Enable(parameter);
    m_Settings->Clear();
    m_Choices->Clear();
    m_Type->SetSelection(parameter ? int(parameter->GetType()) : wxNOT_FOUND);
    for (size_t i = 0; i < std::size(k_ParameterFlags); i++)
        m_Flags->Check(i, parameter && parameter->GetFlags() & k_ParameterFlags[i].flag);
    m_Flags->Refresh();
    if (parameter) {
        for (const auto& [name, value] : parameter->GetAllSettings())
            AppendRow(*m_Settings, name, value);
        for (const auto& [value, display] : parameter->GetChoices())
            AppendRow(*m_Choices, value, display == value ? String() : display);
    }
    m_Shown = Read();
}

ParameterPage::Content ParameterPage::Read() const
{
    Content content{.type = m_Type->GetSelection()};
    for (size_t i = 0; i < std::size(k_ParameterFlags); i++)
        content.flags |= m_Flags->IsChecked(i) ? k_ParameterFlags[i].flag : 0;
    for (int row = 0; row < m_Settings->GetItemCount(); row++)
        content.settings[m_Settings->GetDisplayText(row, 0)] = m_Settings->GetDisplayText(row, 1);
    for (int row = 0; row < m_Choices->GetItemCount(); row++)
        content.choices.emplace_back(m_Choices->GetDisplayText(row, 0),
                                     m_Choices->GetDisplayText(row, 1));
    return content;
}

void ParameterPage::Store(MutableParameterInfo parameter)
{
    Content content = Read();
    if (!parameter || content == m_Shown)
        return;
    parameter.ClearSettingsAndChoices();
    parameter.SetType(static_cast<Parameter::TYPE>(content.type));
    parameter.SetFlags(content.flags);
    for (const auto& [name, value] : content.settings)
        parameter.SetSetting(name, value);
    for (const auto& [value, display] : content.choices)
        parameter.AddChoice(value, display);
    m_Shown = std::move(content);
}

// A command

CommandPage::CommandPage(wxWindow* parent, const Actions& actions) : wxpPanel(parent)
{
    Form form(*this, /*gap=*/10);
    m_Name = form.AddText(_("Name"));
    m_Help = form.AddText(_("Help"));
    m_Restriction = form.AddText(_("Restriction"));

    auto* const flags = new wxBoxSizer(wxVERTICAL);
    for (size_t i = 0; i < k_FlagCount; i++) {
        m_Flags[i] = new wxpCheckBox(this, wxID_ANY, wxGetTranslation(k_CommandFlags[i].label));
        flags->Add(m_Flags[i], wxSizerFlags().Border(wxBOTTOM, 3));
    }
    form.Add(_("Flags"), flags);

    vector<wxString> itemizers{""};
    for (const String& name : Command::GetAllItemizers())
        itemizers.push_back(ToWx(name));
    m_Itemizer = form.Add(_("Sub Menu Itemizer"), NewChoice(this, itemizers));
    form.Add(_("Order"), NewOrderButtons(this, actions.move, [this] { return m_HasCommand; }));
    SendNames(*m_Name, actions.rename);
}

void CommandPage::Fill(const Command* command)
{
    m_HasCommand = command;
    Enable(command);
    m_Name->ChangeValue(command ? ToWx(command->GetName()) : wxString());
    m_Help->ChangeValue(command ? ToWx(command->GetHelp()) : wxString());
    m_Restriction->ChangeValue(command ? ToWx(command->GetRestrictionName()) : wxString());
    for (size_t i = 0; i < k_FlagCount; i++)
        m_Flags[i]->SetValue(command && command->GetFlags() & k_CommandFlags[i].flag);
    m_Itemizer->SetSelection(command ? m_Itemizer->FindString(ToWx(command->GetItemizer()), true)
                                     : wxNOT_FOUND);
}

void CommandPage::Store(Command& command) const
{
    command.SetName(FromWx(m_Name->GetValue()));
    if (const String help = FromWx(m_Help->GetValue()); help != command.GetHelp())
        command.SetHelp(help);
    command.SetRestrictionName(FromWx(m_Restriction->GetValue()));
    int flags = 0;
    for (size_t i = 0; i < k_FlagCount; i++)
        flags |= m_Flags[i]->GetValue() ? k_CommandFlags[i].flag : 0;
    command.SetFlags(flags);
    // Nothing is selected for an itemizer that is not installed here.
    if (m_Itemizer->GetSelection() != wxNOT_FOUND)
        command.SetItemizer(FromWx(m_Itemizer->GetStringSelection()));
}

}
