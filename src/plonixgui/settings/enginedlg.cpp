#include "settings/enginedlg.h"

#include <algorithm>
#include <utility>

#include <wx/app.h>
#include <wx/intl.h>
#include <wx/menu.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>
#include <wx/slider.h>

#include <plonix/engineevents.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/poolmessages.h>
#include <plonix/product.h>
#include <plonix/settingevents.h>
#include <wx/openwindows.h>
#include <wx/productchoice.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpgettextfromuser.h>
#include <wx/wxplonixapp.h>
#include <wx/wxpnotebook.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/filefinder.h>
#include <zelk/optionsfile.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/mergeedits.h"
#include "farm/pools.h"
#include "farm/windows.h"
#include "lists/selection.h"
#include "properties/propertygrid.h"
#include "settings/optionform.h"
#include "settings/poollist.h"

namespace plonix {
namespace {

constexpr const char* o_EngineDlg = "EngineDlg";
constexpr const char* o_DefaultDir = "DefaultDir";
constexpr const char* o_Product = "Product";

Path PresetDirectory()
{
    return Path(File::GetUserDir()) / "EnginePresets";
}

/// The toolkit leaves a window without a focus when it disables the focused button. The window would
/// then ignore all keys.
void EnableButton(wxWindow& button, bool enable)
{
    if (!enable && button.HasFocus())
        button.Navigate(wxNavigationKeyEvent::IsBackward);
    button.Enable(enable);
}

}

void EngineDlg::Open(Page page)
{
    std::multimap<String, UID> byName;
    OperateOnEngines([&byName](const std::shared_ptr<EngineInfo>& engine) {
        byName.emplace(engine->Name(), engine->ID());
    });
    vector<UID> engines;
    for (const auto& [name, id] : byName)
        engines.push_back(id);
    if (engines.empty())
        wxMessageBox(_("Please select at least one Engine to configure."),
                     _("No Engine to Configure"), wxOK | wxCENTRE);
    else
        new EngineDlg(std::move(engines), page);
}

EngineDlg::EngineDlg(vector<UID> engines, Page page)
    : wxPlonixDlg(nullptr, _("Configure Engines"), o_EngineDlg, /*modal=*/false),
      m_Engines(std::move(engines)),
      m_Book(new wxpNotebook(this))
{
    for (const UID& engine : m_Engines)
        m_Names[engine] = GetEngineName(engine);

    auto* const column = new wxBoxSizer(wxVERTICAL);
    column->Add(CreateHeading(), wxSizerFlags().Expand());
    column->AddSpacer(10);
    column->Add(m_Book, wxSizerFlags(1).Expand());
    auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(column, wxSizerFlags(1).Expand().Border(wxALL, 10));
    AddSettingsPage();
    AddProductsPage();
    AddPoolsPage();
    AddEventsPage();
    sizer->Add(CreateButtons(), wxSizerFlags().Expand().Border(wxRIGHT | wxTOP | wxBOTTOM, 10));
    sizer->SetMinSize(850, 600);
    SetSizer(sizer);

    if (static_cast<size_t>(page) < m_Book->GetPageCount())
        m_Book->SetSelection(page);
    ChangePoolEvt::AddHandler(this, [this](ChangePoolEvt&) { ShowPools(); });
    DeletePoolEvt::AddHandler(this, [this](DeletePoolEvt& event) {
        m_Edits.RemovePool(event.poolID);
        ShowPools();
    });
    EngineDefaultChangedEvt::AddHandler(this,
                                        [this](EngineDefaultChangedEvt&) { m_IsOutdated = true; });
    // A field that was left out can be shown when the focus leaves it.
    Bind(wxEVT_CHILD_FOCUS, [this](wxChildFocusEvent& event) {
        event.Skip();
        if (m_IsOutdated)
            MarkForUpdate();
    });
    wxTheApp->Bind(wxPLONIX_DISCONNECT_EVENT, &EngineDlg::OnDisconnected, this);
    ShowEngine();
    Show();
    wxOpenUserWindow(this, "Configure Engine");
}

EngineDlg::~EngineDlg()
{
    DisconnectAll();
}

// Editing

vector<UID> EngineDlg::Targets() const
{
    return m_CopyAll && m_CopyAll->GetValue() ? m_Engines : vector<UID>{Shown()};
}

void EngineDlg::ChangeEngines(const Change& change)
{
    if (m_Showing)
        return;
    const Engine shown = m_ShownEngine;
    change(m_ShownEngine);
    for (const UID& engine : Targets()) {
        if (engine == Shown())
            m_Edits.Change(engine, change, shown);
        else
            m_Edits.Change(engine, change);
    }
    UpdateButtons();
}

void EngineDlg::ShowEngine()
{
    SetTo(EngineList::FindEngine(Shown()));
    ShowSettings(/*typing=*/nullptr);
    ShowProduct();
    wxString title = _("Configure Engine: ") + ToWx(m_ShownEngine.Name());
    if (m_Engines.size() > 1)
        title += wxString::Format(_(" and %zu more"), m_Engines.size() - 1);
    SetTitle(title);
}

void EngineDlg::OnUpdate()
{
    if (!EngineList::FindEngine(Shown()))
        return; // keep showing what it was
    const Values current = m_Edits.GetEngine(Shown()).GetValues();
    if (m_IsOutdated || !std::ranges::equal(current, m_ShownEngine.GetValues()))
        ShowSettings(FindFocus());
    if (!m_Grid->IsEditing()
        && m_ShownOptions != m_Edits.GetOptions(Shown(), m_Product->GetSelectedProduct()))
        ShowOptions();
    UpdateButtons();
}

void EngineDlg::ShowSettings(wxWindow* typing)
{
    m_ShownEngine = m_Edits.GetEngine(Shown());
    const String facts[] = {m_ShownEngine.Note(), m_ShownEngine.OperatingSystem(),
                            m_ShownEngine.Hardware(), m_ShownEngine.Memory()};
    for (size_t i = 0; i < m_Facts.size(); i++)
        m_Facts[i]->SetLabelText(ToWx(facts[i]));

    m_Showing = true;
    m_IsOutdated = false;
    for (const Display& display : m_Displays) {
        if (typing && display.field && display.field->IsDescendant(typing))
            m_IsOutdated = true;
        else
            display.show(m_ShownEngine);
    }
    m_Showing = false;
    ShowPools();
}

void EngineDlg::ShowProduct()
{
    m_Grid->RemoveAllRows();
    m_Grid->FillParameters(JobFactory::GetProduct(m_Product->GetSelectedProduct()),
                           Parameter::Engine | Parameter::Option);
    ShowOptions();
}

void EngineDlg::ShowOptions()
{
    m_ShownOptions = m_Edits.GetOptions(Shown(), m_Product->GetSelectedProduct());
    m_Grid->FromMap(m_ShownOptions);
}

void EngineDlg::OnDisconnected(wxCommandEvent& event)
{
    event.Skip();
    m_Edits.OnDisconnected();
}

void EngineDlg::OnPropertyChanged(PropertyChangedEvent& event)
{
    for (const UID& engine : Targets())
        m_Edits.SetOption(engine, m_Product->GetSelectedProduct(), event.m_Name, event.m_Value);
    m_ShownOptions = m_Edits.GetOptions(Shown(), m_Product->GetSelectedProduct());
    UpdateButtons();
}

void EngineDlg::UpdateButtons()
{
    EnableButton(*m_Reset, !m_Edits.IsDefault(Shown()));
    if (m_CopyNow)
        m_CopyNow->Enable(!m_CopyAll->GetValue());
    for (const auto& [button, isEnabled] : m_PoolButtons)
        EnableButton(*button, isEnabled());
}

// Pools

void EngineDlg::ShowPools()
{
    const vector<UID> assigned = m_ShownEngine.GetAllPools();
    std::multimap<String, UID> others;
    for (const auto& [id, name] : Pools::GetAll()) {
        if (std::ranges::find(assigned, id) == assigned.end())
            others.emplace(name, id);
    }
    vector<UID> sorted;
    for (const auto& [name, id] : others)
        sorted.push_back(id);
    m_Assigned->SetPools(assigned);
    m_Others->SetPools(sorted);
    UpdateButtons();
}

void EngineDlg::SetPools(const vector<UID>& pools)
{
    ChangeEngines([&, shown = m_ShownEngine.GetAllPools()](Engine& engine) {
        engine.SetPools(MergeEdits(shown, pools, engine.GetAllPools()));
    });
    ShowPools();
}

/// The highest or lowest pool of the shown engine becomes that of all, because the others can lack the
/// pools that it has passed.
void EngineDlg::MovePool(int offset)
{
    vector<UID> pools = m_Assigned->GetPools();
    const int from = m_Assigned->GetSingleSelection();
    if (from < 0)
        return;
    const UID moved = pools[from];
    const int last = static_cast<int>(pools.size()) - 1;
    const int to = std::clamp(from + offset, 0, last);
    std::swap(pools[from], pools[to]);
    SetPools(pools);
    if (to > 0 && to < last)
        return;
    ChangeEngines([&](Engine& engine) {
        vector<UID> own = engine.GetAllPools();
        if (std::erase(own, moved) > 0) {
            own.insert(offset < 0 ? own.begin() : own.end(), moved);
            engine.SetPools(own);
        }
    });
}

void EngineDlg::RenamePool(const UID& pool)
{
    if (!ConfirmConnected(this))
        return;
    const bool isNew = !Pools::GetAll().contains(pool);
    const wxString before = isNew ? wxString() : ToWx(GetPoolName(pool));
    const wxString name = wxpGetTextFromUser(
        isNew ? _("Please type a name for the new Pool") : _("Please type a new name for the Pool"),
        isNew ? _("New Pool") : _("Rename Pool"), before, this);
    Raise();
    if (name.empty() || name == before)
        return;
    if (!isNew && !Pools::GetAll().contains(pool)) {
        wxMessageBox(_("Somebody has deleted this Pool meanwhile:") + "\n" + before,
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
        return;
    }
    const auto message = PoolMsg::Create();
    message->m_Pools[pool] = FromWx(name);
    Messenger::Send(message);
}

void EngineDlg::DeletePool(const UID& pool)
{
    const wxString question = wxString::Format(
        _("Are you sure you want to delete the Pool '%s'?\nJobs that use it will not run until "
          "they are given another one."),
        ToWx(GetPoolName(pool)));
    if (wxConfirmDlg(this, question, "DeletePool", /*withCancel=*/true).Confirm()
        && ConfirmConnected(this))
        Messenger::Send(DeletePoolMsg::Create(pool));
}

// Commands

bool EngineDlg::TransferDataFromWindow()
{
    if (!ConfirmTyped() || !ConfirmConnected(this))
        return false;
    ReportRemoved(m_Edits.Send(m_Engines));
    PlonixApp::GetOptions().SetValue(o_EngineDlg, o_Product, m_Product->GetSelectedProduct());
    RestartEngineModeTimeout();
    return true;
}

void EngineDlg::ReportRemoved(const vector<UID>& engines)
{
    if (engines.empty())
        return;
    wxString names;
    for (const UID& engine : engines)
        names += "\n" + ToWx(m_Names[engine]);
    wxMessageBox(_("These Engines were removed from the farm, so your changes to them are lost:")
                     + names,
                 wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
}

void EngineDlg::FinishTyping()
{
    OptionMap unused;
    m_Grid->ToMap(unused);
    for (const auto& store : m_TypedSettings)
        store();
}

bool EngineDlg::ConfirmTyped()
{
    FinishTyping();
    return ConfirmUnusable(this, std::exchange(m_Refused, {}));
}

void EngineDlg::CopyToAll()
{
    if (!ConfirmTyped())
        return;
    for (const UID& engine : m_Engines) {
        if (engine != Shown())
            m_Edits.Copy(Shown(), engine);
    }
}

void EngineDlg::ResetToDefault()
{
    for (const UID& engine : Targets())
        m_Edits.Reset(engine);
    ShowEngine();
}

void EngineDlg::SaveAsDefault()
{
    const wxString question = _(
        "The Engine settings for the currently displayed Engine will be saved\nas the default for "
        "any new Engines. The default settings for all\nengines, both new and currently known, "
        "will be updated, though any\npreviously customized settings will be preserved.");
    if (ConfirmTyped()
        && wxConfirmDlg(this, question, "Save Default Engine", /*withCancel=*/true).Confirm()
        && ConfirmConnected(this)) {
        SendDefaultEngine(m_Edits.GetEngine(Shown()), m_Edits.GetAllOptions(Shown()));
        m_Reset->Disable();
    }
}

// Files

void EngineDlg::ShowFileProblem(const wxString& problem, const Path& path)
{
    wxMessageBox(problem + "\n" + ToWx(path), wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
}

void EngineDlg::Save(const Path& path)
{
    if (!ConfirmTyped())
        return;
    try {
        path.Branch().MakeDir(); // that of the presets may be missing
        SaveEngineFile(path, m_Edits.GetEngine(Shown()), m_Edits.GetAllOptions(Shown()));
    } catch (const Exception& e) {
        ShowFileProblem(_("The Engine file could not be written:") + "\n" + ToWx(e.Message()),
                        path);
    }
}

/// Reads settings and options, but neither the identity nor the facts of the machine it was saved on.
void EngineDlg::Load(const Path& path)
{
    CommonEngine loaded;
    ProductOptions options;
    try {
        IniFile file(path);
        if (!file.HasSection("Engine"))
            return ShowFileProblem(_("This file does not contain Engine settings:"), path);
        file.ResetCurrentSection();
        loaded.FromEngineINI(file, options);
    } catch (const Exception& e) {
        return ShowFileProblem(_("The Engine file could not be read:") + "\n" + ToWx(e.Message()),
                               path);
    }
    for (const UID& engine : Targets()) {
        m_Edits.Reset(engine);
        m_Edits.Change(engine, [&loaded](Engine& changed) {
            for (const String& name : loaded.GetNames()) {
                if (name != p_ID && name != p_Parent)
                    changed.Set(name, loaded.Get(name));
            }
        });
        m_Edits.SetAllOptions(engine, options);
    }
    ShowEngine();
}

Path EngineDlg::AskForEngineFile(FilePurpose purpose, const wxString& prompt)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const Path path =
        AskForFile(this, purpose,
                   {.prompt = prompt,
                    .folder = Path(options.GetValue(o_EngineDlg, o_DefaultDir, String())),
                    .wildcard = _("INI File (*.ini)|*.ini|All Files(*.*)|*.*"),
                    .extension = ".ini"});
    if (!path.Empty())
        options.SetValue(o_EngineDlg, o_DefaultDir, path.Branch());
    return path;
}

void EngineDlg::LoadFile()
{
    const Path path =
        AskForEngineFile(FilePurpose::Open, _("Please select an Engine file to load"));
    if (!path.Empty())
        Load(path);
}

void EngineDlg::SaveFile()
{
    const Path path =
        AskForEngineFile(FilePurpose::Save, _("Please supply a name for this Engine file"));
    if (!path.Empty())
        Save(path);
}

void EngineDlg::ShowPresets()
{
    constexpr int k_Save = 1;
    vector<Path> presets;
    FileFinder finder;
    for (bool found = finder.Find(PresetDirectory() / "*.ini"); found; found = finder.Next())
        presets.push_back(finder.Name());
    std::ranges::sort(presets);

    wxMenu menu;
    menu.Append(k_Save, _("Save as Preset..."));
    menu.AppendSeparator();
    for (size_t i = 0; i < presets.size(); i++)
        menu.Append(k_Save + 1 + static_cast<int>(i),
                    wxControl::EscapeMnemonics(ToWx(presets[i].Leaf(/*withExtension=*/false))));
    const int chosen = GetPopupMenuSelectionFromUser(menu);
    if (chosen > k_Save)
        return Load(presets[chosen - k_Save - 1]);
    if (chosen != k_Save)
        return;

    const String name = FromWx(wxpGetTextFromUser(_("Please supply a name for the new preset"),
                                                  _("New Preset"), "", this));
    Raise();
    if (name.Empty())
        return;
    if (name.ContainsOneOf("/\\")) {
        wxMessageBox(_("The name of a preset cannot contain a slash."),
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
        return;
    }
    Save(PresetDirectory() / (name + ".ini"));
}

}
