#include "products/productdlg.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/productevents.h>
#include <plonix/productjson.h>
#include <plonix/productmessages.h>
#include <wx/filedialogs.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxplistbox.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/filestream.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "settings/optionform.h"

namespace plonix {
namespace {

constexpr const char* o_ProductDlg = "ProductDlg";
constexpr const char* o_DefaultDir = "DefaultDir";

/// Returns null if the class has no default product, of which the user has been told.
std::shared_ptr<Product> CreateProduct(wxWindow* parent, const String& className)
{
    CreateDefaultProductEvt event;
    event.className = className;
    try {
        event.Trigger();
    } catch (const Exception& e) {
        LogWarning("There is no default product: " + e.Message());
    }
    if (event.product)
        event.product->ExpandHelp();
    else
        wxMessageBox(_("New products cannot have this class:") + "\n" + ToWx(className),
                     _("Invalid Product"), wxOK | wxCENTRE, parent);
    return event.product;
}

wxString ToLines(const vector<String>& names)
{
    wxString lines = "\n";
    for (const String& name : names)
        lines += "\n" + ToWx(name);
    return lines;
}

Path AskForProductFile(wxWindow* parent, FilePurpose purpose, const wxString& prompt)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const Path file =
        AskForFile(parent, purpose,
                   {.prompt = prompt,
                    .folder = Path(options.GetValue(o_ProductDlg, o_DefaultDir, String())),
                    .wildcard = _("JSON file (*.json)|*.json|All Files (*.*)|*.*"),
                    .extension = ".json"});
    if (!file.Empty())
        options.SetValue(o_ProductDlg, o_DefaultDir, String(file.Branch()));
    return file;
}

}

// The window

ProductDlg::ProductDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("Configure Products"), o_ProductDlg, /*modal=*/true)
{
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    m_Back = NewButton(this, _("< Back"), "", [this] { GoBack(); });
    row->Add(m_Back, wxSizerFlags().Border(wxRIGHT, 5));
    row->Add(CreateList(), wxSizerFlags(1).Expand());
    row->AddSpacer(10);
    row->Add(CreatePages(), wxSizerFlags(2).Expand());

    wxBoxSizer* const sizer = StartControls();
    sizer->Add(row, wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT | wxTOP, 10));
    sizer->Add(NewLine(), wxSizerFlags().Expand().Border(wxALL, 10));
    sizer->Add(CreateButtons(), wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxBOTTOM, 10));

    Bind(
        wxEVT_BUTTON, [this](wxCommandEvent& event) { event.Skip(MayDiscardEdits()); },
        wxID_CANCEL); // also for the window's close button
    // After a lost connection there are no products until the master has sent them again.
    EndProductsMsg::s_Signal.Connect(this, [this](auto&) {
        if (m_Level != Level::Products)
            return;
        StorePage();
        FillList();
    });
    ShowLevel(Level::Products);
}

ProductDlg::~ProductDlg()
{
    DisconnectAll();
}

wxSizer* ProductDlg::CreateList()
{
    auto* const filter = new wxBoxSizer(wxHORIZONTAL);
    m_Filter = new wxpTextCtrl(this, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, wxTE_RICH);
    m_Filter->EmptyWithEscape();
    m_Filter->Bind(wxEVT_TEXT, [this](wxCommandEvent&) {
        StorePage();
        FillList();
    });
    filter->Add(NewStatic(_("Filter:")), wxSizerFlags().CentreVertical().Border(wxRIGHT, 5));
    filter->Add(m_Filter, wxSizerFlags(1));

    m_List = new wxpListBox(this, wxID_ANY, {}, wxLB_SINGLE);
    m_List->Bind(wxEVT_LISTBOX, [this](wxCommandEvent&) { OnSelected(); });

    const auto hasCurrent = [this] { return HasCurrent(); };
    auto* const buttons = new wxBoxSizer(wxHORIZONTAL);
    buttons->Add(NewButton(this, _("New"), "", [this] { AddItem(); }), wxSizerFlags(1));
    buttons->AddSpacer(5);
    buttons->Add(
        NewButton(this, _("Copy"), "", [this] { CopyItem(); }, hasCurrent), wxSizerFlags(1));
    buttons->AddSpacer(5);
    buttons->Add(
        NewButton(this, _("Delete"), "", [this] { DeleteItem(); }, hasCurrent), wxSizerFlags(1));

    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(NewStaticLine(_("Products"), nullptr, &m_Title), wxSizerFlags().Expand());
    sizer->Add(filter, wxSizerFlags().Expand().Border(wxTOP | wxBOTTOM, 5));
    sizer->Add(m_List, wxSizerFlags(1).Expand());
    sizer->Add(buttons, wxSizerFlags().Expand().Border(wxTOP, 5));
    return sizer;
}

wxSizer* ProductDlg::CreatePages()
{
    const auto rename = [this](const wxString& name) { Rename(name); };
    const auto move = [this](MoveTo place) { MoveItem(place); };
    m_ProductPage = new ProductPage(this,
                                    {.configureParameters = [this] { Enter(Level::Parameters); },
                                     .configureCommands = [this] { Enter(Level::Commands); },
                                     .changeClass = [this] { ChangeClass(); },
                                     .rename = rename});
    m_ParameterPage = new ParameterPage(
        this, {.configureParameters = [this] { EnterGroup(); }, .move = move, .rename = rename});
    m_CommandPage = new CommandPage(this, {.move = move, .rename = rename});

    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(NewStaticLine(_("Details")), wxSizerFlags().Expand());
    sizer->AddSpacer(5);
    for (wxWindow* const page :
         std::initializer_list<wxWindow*>{m_ProductPage, m_ParameterPage, m_CommandPage})
        sizer->Add(page, wxSizerFlags(1).Expand());
    sizer->SetMinSize(wxSize(600, 640)); // for the largest page, also while it is hidden
    return sizer;
}

wxSizer* ProductDlg::CreateButtons()
{
    auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
    m_Import = NewButton(this, _("Import"), "", [this] { Import(); });
    m_Export = NewButton(
        this, _("Export"), "", [this] { Export(); }, [this] { return m_Product != nullptr; });
    sizer->Add(m_Import, wxSizerFlags().CentreVertical());
    sizer->AddSpacer(5);
    sizer->Add(m_Export, wxSizerFlags().CentreVertical());
    sizer->AddStretchSpacer();
    sizer->Add(NewButton(this, _("Reset to Default"), "", [this] { ResetToDefault(); }),
               wxSizerFlags().CentreVertical());
    sizer->AddSpacer(20);
    auto* const closing = new wxBoxSizer(wxHORIZONTAL);
    AddButtons(closing);
    sizer->Add(closing);
    return sizer;
}

bool ProductDlg::Validate()
{
    StorePage();
    const auto conflict = m_Edits.FindConflict();
    if (!conflict)
        return true;
    wxMessageBox(ToWx("Customized Product '" + conflict->product
                      + "' has duplicate parameter named: " + conflict->parameter),
                 _("Invalid Product"), wxOK | wxCENTRE, this);
    return false;
}

bool ProductDlg::MayOverwrite()
{
    const vector<String> names = m_Edits.ListOverwritten();
    return names.empty()
        || wxMessageBox(_("Others have changed these products in the meantime. Your versions will "
                          "replace theirs:")
                            + ToLines(names),
                        wxASCII_STR(wxMessageBoxCaptionStr), wxOK | wxCANCEL, this)
        == wxOK;
}

bool ProductDlg::TransferDataFromWindow()
{
    if (!m_Edits.HasChanges())
        return true;
    if (!ConfirmConnected(this) || !MayOverwrite())
        return false;
    if (!wxConfirmDlg(this, _("Are you sure you want to submit your Product changes?"),
                      "ProductDlg-OK", /*withCancel=*/true)
             .Confirm())
        return false;
    m_Edits.Send();
    if (const vector<String> names = m_Edits.ListRemovedInUse(); !names.empty())
        wxPlonixMessageBox(_("No longer offered, but kept until their last job has been deleted:")
                               + ToLines(names),
                           "ProductDlg-InUse", this);
    return true;
}

bool ProductDlg::MayDiscardEdits()
{
    StorePage();
    return m_CloseSilently || !m_Edits.HasChanges()
        || wxConfirmDlg(this,
                        _("Are you sure you want to close the Product Editor without sending your "
                          "changes?"),
                        "ProductDlg-Cancel", /*withCancel=*/true)
               .Confirm();
}

void ProductDlg::ResetToDefault()
{
    if (!ConfirmConnected(this)
        || !wxConfirmDlg(this, _("Are you sure you want to reset to the default Products?"),
                         "ProductDlg-Reset", /*withCancel=*/true)
                .Confirm())
        return;
    Messenger::Send(RemoveProductMsg::Create()); // the null ID stands for all products
    m_CloseSilently = true;
    Close();
}

// Items

MutableParameterInfo ProductDlg::GetGroup()
{
    MutableParameterInfo group;
    for (size_t i = 0; i < m_Groups.size(); i++)
        group = i == 0 ? m_Product->GetMutableParam(m_Groups[i])
                       : group.GetMutableSubParam(m_Groups[i]);
    return group;
}

MutableParameterInfo ProductDlg::GetParameter(size_t position)
{
    return m_Groups.empty() ? m_Product->GetMutableParam(position)
                            : GetGroup().GetMutableSubParam(position);
}

size_t ProductDlg::CountItems()
{
    switch (m_Level) {
    case Level::Products: return m_Products.size();
    case Level::Parameters:
        return m_Groups.empty() ? m_Product->GetParamCount() : GetGroup()->GetSubParamCount();
    case Level::Commands: break;
    }
    return m_Product->GetCommandCount();
}

String ProductDlg::GetItemName(size_t position)
{
    switch (m_Level) {
    case Level::Products: return m_Products[position].name;
    case Level::Parameters: return GetParameter(position)->GetName();
    case Level::Commands: break;
    }
    return m_Product->GetCommand(position)->GetName();
}

bool ProductDlg::HasCurrent() const
{
    return m_Level == Level::Products ? m_Product != nullptr : m_Item.has_value();
}

bool ProductDlg::IsCurrent(size_t position) const
{
    if (m_Level == Level::Products)
        return m_Product && m_Products[position].id == m_Product->GetType();
    return m_Item == position;
}

std::optional<size_t> ProductDlg::GetSelectedPosition() const
{
    const int row = m_List->GetSingleSelection();
    return row < 0 ? std::nullopt : std::optional(m_Rows[row]);
}

void ProductDlg::SetCurrent(std::optional<size_t> position)
{
    if (m_Level == Level::Products)
        m_Product = position ? m_Edits.Edit(m_Products[*position].id) : nullptr;
    else
        m_Item = position;
    FillPage();
}

void ProductDlg::StorePage()
{
    if (!m_Product)
        return;
    if (m_Level == Level::Products)
        m_ProductPage->Store(*m_Product);
    else if (m_Item && m_Level == Level::Parameters)
        m_ParameterPage->Store(GetParameter(*m_Item));
    else if (m_Item)
        m_CommandPage->Store(*m_Product->GetMutableCommand(*m_Item));
}

void ProductDlg::FillPage()
{
    const wxWindowUpdateLocker freeze(this);
    switch (m_Level) {
    case Level::Products: m_ProductPage->Fill(m_Product.get()); break;
    case Level::Parameters: m_ParameterPage->Fill(m_Item ? *GetParameter(*m_Item) : nullptr); break;
    case Level::Commands:
        m_CommandPage->Fill(m_Item ? m_Product->GetCommand(*m_Item).get() : nullptr);
        break;
    }
}

void ProductDlg::FillList()
{
    const wxWindowUpdateLocker freeze(this);
    if (m_Level == Level::Products)
        m_Products = m_Edits.List();
    const String filter = FromWx(m_Filter->GetValue());
    int current = -1;
    m_List->Clear();
    m_Rows.clear();
    for (size_t i = 0; i < CountItems(); i++) {
        const String name = GetItemName(i);
        if (!filter.Empty() && !ContainsNoCase(name, filter))
            continue;
        if (IsCurrent(i))
            current = static_cast<int>(m_Rows.size());
        m_Rows.push_back(i);
        m_List->Append(name.Empty() ? _("  <empty>") : ToWx(name));
    }
    if (current >= 0) {
        m_List->SetSelection(current);
        m_List->EnsureVisible(current);
    } else {
        SetCurrent({});
    }
}

void ProductDlg::OnSelected()
{
    StorePage();
    const auto position = GetSelectedPosition();
    SetCurrent(position);
    if (position && !HasCurrent()) // the product has been removed by others
        CallAfter([this] { FillList(); });
}

/// Keeps the row where it is, so that a click on another one does not miss it.
void ProductDlg::Rename(const wxString& name)
{
    m_List->SetString(m_List->GetSingleSelection(), name.empty() ? _("  <empty>") : name);
}

// Navigation

void ProductDlg::ShowLevel(Level level)
{
    const wxWindowUpdateLocker freeze(this);
    const bool products = level == Level::Products;
    m_Level = level;
    m_ProductPage->Show(products);
    m_ParameterPage->Show(level == Level::Parameters);
    m_CommandPage->Show(level == Level::Commands);
    m_Back->Show(!products);
    m_Import->Show(products);
    m_Export->Show(products);
    m_Title->SetLabel(products                       ? _("Products")
                          : level == Level::Commands ? _("Commands")
                                                     : _("Parameters"));
    FillList();
    FillPage();
    Layout();
    m_List->SetFocus(); // the button that was pressed may be hidden now
}

void ProductDlg::Enter(Level level)
{
    StorePage();
    m_Item.reset();
    m_Filters.push_back(m_Filter->GetValue());
    m_Filter->ChangeValue("");
    ShowLevel(level);
}

void ProductDlg::EnterGroup()
{
    StorePage();
    m_Groups.push_back(*m_Item);
    Enter(Level::Parameters);
}

void ProductDlg::GoBack()
{
    StorePage();
    m_Filter->ChangeValue(m_Filters.back());
    m_Filters.pop_back();
    m_Item.reset();
    if (m_Groups.empty())
        return ShowLevel(Level::Products);
    m_Item = m_Groups.back();
    m_Groups.pop_back();
    ShowLevel(Level::Parameters);
}

// Commands

void ProductDlg::ShowNewProduct(const std::shared_ptr<Product>& product)
{
    m_Edits.Add(product);
    m_Product = product;
    FillList();
    FillPage();
}

void ProductDlg::ShowLastItem()
{
    m_Item = CountItems() - 1;
    FillList();
    FillPage();
}

void ProductDlg::AddItem()
{
    StorePage();
    m_Filter->SetValue(""); // it would hide the new item
    switch (m_Level) {
    case Level::Products:
        if (const auto product =
                CreateProduct(this, m_Product ? m_Product->Class() : "Virtual Module")) {
            product->SetName("New Product " + product->GetType().ToString());
            ShowNewProduct(product);
        }
        return;
    case Level::Parameters: {
        MutableParameterInfo parameter = m_Groups.empty() ? m_Product->NewParam(Parameter::Text)
                                                          : GetGroup().NewParam(Parameter::Text);
        parameter.SetName("Parameter");
        break;
    }
    case Level::Commands: m_Product->AddCommand(Command::ForParent)->SetName("Command"); break;
    }
    ShowLastItem();
}

void ProductDlg::CopyItem()
{
    if (!HasCurrent())
        return;
    StorePage();
    if (m_Level == Level::Products) {
        const std::shared_ptr<Product> copy = m_Product->DeepCopy();
        copy->SetType(UID(/*generate=*/true));
        copy->SetName(m_Product->Name() + " - Copy");
        copy->SetAliases({}); // jobs that are submitted by alias must not become copies
        return ShowNewProduct(copy);
    }
    if (m_Level == Level::Parameters) {
        MutableParameterInfo copy = m_Groups.empty() ? m_Product->NewParam(Parameter::Text)
                                                     : GetGroup().NewParam(Parameter::Text);
        const MutableParameterInfo source = GetParameter(*m_Item);
        copy.Clone(source);
        copy.SetName(source->GetName() + "Copy", source->GetNiceName() + " (Copy)");
    } else {
        const std::shared_ptr<const Command> source = m_Product->GetCommand(*m_Item);
        const std::shared_ptr<Command> copy = m_Product->AddCommand();
        copy->Clone(source);
        if (!source->GetName().Empty())
            copy->SetName(source->GetName() + " (Copy)");
    }
    ShowLastItem();
}

void ProductDlg::DeleteItem()
{
    // The button is disabled a moment after a press, and a second one can come before.
    if (!HasCurrent())
        return;
    const int row = m_List->GetSingleSelection();
    switch (m_Level) {
    case Level::Products:
        m_Edits.Remove(m_Product->GetType());
        m_Product.reset();
        break;
    case Level::Parameters:
        if (m_Groups.empty())
            m_Product->DeleteParam(*m_Item);
        else
            GetGroup().DeleteParam(*m_Item);
        break;
    case Level::Commands: m_Product->DeleteCommand(*m_Item); break;
    }
    m_Item.reset();
    FillList();
    m_List->EnsureVisible(std::min(row, int(m_List->GetCount()) - 1));
    m_List->SetFocus(); // without a selection, the pressed button is disabled and loses it
}

/// Moves the item to the place of its neighbour in the list, past those that the filter hides.
void ProductDlg::MoveItem(MoveTo place)
{
    const int row = m_List->GetSingleSelection();
    if (row < 0)
        return;
    StorePage();
    size_t target = m_Rows[row];
    switch (place) {
    case MoveTo::First: target = 0; break;
    case MoveTo::Previous: target = m_Rows[std::max(row - 1, 0)]; break;
    case MoveTo::Next: target = m_Rows[std::min<size_t>(row + 1, m_Rows.size() - 1)]; break;
    case MoveTo::Last: target = CountItems() - 1; break;
    }
    if (m_Level == Level::Commands)
        m_Product->MoveCommand(m_Rows[row], target);
    else if (m_Groups.empty())
        m_Product->MoveParam(m_Rows[row], target);
    else
        GetGroup().MoveParam(m_Rows[row], target);
    m_Item = target;
    FillList();
}

void ProductDlg::ChangeClass()
{
    if (!m_Product || m_ProductPage->GetClass() == m_Product->Class())
        return;
    const std::shared_ptr<Product> changed =
        wxConfirmDlg(this,
                     _("Changing the class will reset all parameters and commands to the defaults"),
                     "ChangeClass", /*withCancel=*/true)
            .Confirm()
        ? CreateProduct(this, m_ProductPage->GetClass())
        : nullptr;
    if (changed) {
        changed->SetType(m_Product->GetType());
        m_ProductPage->StoreAll(*changed);
        ShowNewProduct(changed);
    } else {
        StorePage();
        FillPage(); // shows the old class again
    }
}

void ProductDlg::Export()
{
    StorePage();
    const Path file = AskForProductFile(
        this, FilePurpose::Save, _("Please supply a filename to export the selected Product"));
    if (file.Empty())
        return;
    try {
        ReplaceFile(file, [this](OutFile& out) {
            out.Put(SSaveProduct(*CopyToExchange(*m_Product), /*readable=*/false));
        });
    } catch (const Exception& e) {
        LogWarning("May not have successfully written Product file: " + file);
        wxPlonixMessageBox(_("There was a problem saving the product:\n") + ToWx(e.Message()),
                           /*key=*/String(), this);
    }
}

void ProductDlg::Import()
{
    StorePage();
    const Path file =
        AskForProductFile(this, FilePurpose::Open, _("Please supply a Product JSON file to load"));
    if (file.Empty())
        return;
    const std::shared_ptr<Product> product = SLoadProductFile(file);
    if (!product) {
        LogWarning("May not have successfully loaded Product file: " + file);
        wxMessageBox(_("This file does not contain a product:") + "\n" + ToWx(file),
                     _("Invalid Product"), wxOK | wxCENTRE, this);
        return;
    }
    product->ExpandHelp();
    m_Filter->ChangeValue("");
    ShowNewProduct(product);
}

}
