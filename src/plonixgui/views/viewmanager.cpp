#include "views/viewmanager.h"

#include <algorithm>

#include <wx/app.h>
#include <wx/intl.h>
#include <wx/wupdlock.h>

#include <plonix/messagefactory.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpstring.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "farm/mastersettings.h"
#include "farm/windows.h"
#include "views/customizepage.h"
#include "views/viewpage.h"
#include "views/viewsections.h"

namespace plonix {

namespace {

constexpr int k_WindowID = 2000;
constexpr const char* o_Window = "Window";
constexpr const char* o_ViewCount = "ViewCount";
constexpr const char* o_View = "View";
constexpr const char* o_ViewPresets = "ViewPresets";
constexpr const char* o_Default = "Default";
constexpr const char* o_Creator = "MyJobsCreator";

std::unique_ptr<View> NewView(const wxString& name, int lists)
{
    return std::make_unique<View>(FromWx(name), lists);
}

/// Returns the name as one value of a filter.
String QuoteForFilter(const String& name)
{
    String value;
    for (const char c : name) {
        if (std::string_view(":=<>\\").find(c) != std::string_view::npos)
            value += '\\';
        value += c;
    }
    return value.Contains(" ") ? '"' + value + '"' : value;
}

ViewFilter FilterByCreator(const String& creator, ViewFilter::Type type)
{
    return ViewFilter("Creator:" + QuoteForFilter(creator), type);
}

/// True for the view "My Jobs" unless the user has given it a filter of another kind.
bool ShowsOneCreator(const View& view)
{
    return view.Name() == FromWx(_("My Jobs")) && view.MainFilter().GetOnlyCreator();
}

ViewManager::Views DefaultViews(const String& creator)
{
    ViewManager::Views views;
    views.push_back(NewView(_("Overview"), View::k_AllLists));
    views.push_back(NewView(_("My Jobs"), View::Work | View::Jobs));
    views.back()->SetMainFilter(FilterByCreator(creator, ViewFilter::EnginesByWork));
    views.push_back(NewView(_("Engines"), View::Engines));
    views.push_back(NewView(_("Jobs"), View::Jobs));
    views.push_back(NewView(_("Work"), View::Work));
    return views;
}

ViewManager::Views StoredViews(const String& creator)
{
    OptionsFile& options = PlonixApp::GetOptions();
    const int count = options.GetValue(o_Window, o_ViewCount, 0);
    ViewManager::Views views;
    // In a damaged file, views can be missing, and their number can be huge.
    for (int i = 0; i < count && options.HasSection(View::SectionOf(i)); ++i)
        views.push_back(std::make_unique<View>(View::Load(i)));
    return views.empty() ? DefaultViews(creator) : std::move(views);
}

}

ViewManager::ViewManager(wxWindow* parent)
    : wxpNotebook(parent, k_WindowID, "ViewManager"),
      m_Creator(PlonixApp::GetOptions().GetValue(o_Window, o_Creator, GetCreator())),
      m_Views(StoredViews(m_Creator))
{
    UpdatePages(0);
    LoadLayout();
    SelectView(PlonixApp::GetOptions().GetValue(o_Window, o_View, 0u));

    Bind(wxEVT_AUINOTEBOOK_PAGE_CHANGED, &ViewManager::OnPageChanged, this);
    Bind(wxEVT_IDLE, &ViewManager::OnIdle, this);
    SetMasterOptionsMsg::s_Signal.Connect(this, &ViewManager::OnMasterOptions);
}

ViewManager::~ViewManager()
{
    DisconnectAll();
    m_Building = true;
    DeleteAllPages(); // the pages refer to the views
}

void ViewManager::SelectView(size_t index)
{
    if (static_cast<int>(index) == GetSelection() && wxPlonixFrame::SIsGuiBuilt())
        return FocusView(); // the toolkit would give the focus to the tab
    if (GetPageCount() > 0)
        SetSelection(std::min(index, GetPageCount() - 1));
}

void ViewManager::FocusView()
{
    if (ViewPage* const page = GetViewPage(GetSelection()))
        page->Awake();
}

void ViewManager::ShowCustomize(bool show)
{
    if (show == IsCustomizeShown())
        return;

    if (show) {
        m_Customize = new CustomizePage(this, *this);
        AddPage(m_Customize, _("Customize"), /*select=*/true);
    } else {
        m_Customize = nullptr;
        DeletePage(GetPageCount() - 1);
    }
}

void ViewManager::AddView()
{
    ChangeLater(m_Views.size(), [this] {
        ViewSections().Write(m_Views.size());
        m_Views.push_back(NewView(_("New View"), View::k_AllLists));
    });
}

void ViewManager::RemoveView(size_t index)
{
    ChangeLater(index, [this, index] {
        if (index >= m_Views.size())
            return;
        DeletePage(index);
        m_Views.erase(m_Views.begin() + index);
        for (size_t i = index; i < m_Views.size(); ++i)
            ViewSections::Read(i + 1).Write(i);
    });
}

void ViewManager::MoveViewUp(size_t index)
{
    ChangeLater(index - 1, [this, index] {
        if (index >= m_Views.size())
            return;
        std::swap(m_Views[index - 1], m_Views[index]);
        const ViewSections moved = ViewSections::Read(index);
        ViewSections::Read(index - 1).Write(index);
        moved.Write(index - 1);
    });
}

void ViewManager::RestoreDefaultViews()
{
    ChangeLater(0, [this] { ReplaceViews(DefaultViews(m_Creator)); });
}

void ViewManager::ApplyPreset(const String& name)
{
    Views views = m_Presets.Find(name);
    if (views.empty()) {
        LogWarning("There is no view preset \"" + name + "\", or it has no views");
        return;
    }
    // The preset contains the name of the user who has saved it.
    for (const std::unique_ptr<View>& view : views) {
        if (ShowsOneCreator(*view))
            view->SetMainFilter(FilterByCreator(m_Creator, view->MainFilter().GetType()));
    }
    // std::function requires a copyable closure.
    const auto shared = std::make_shared<Views>(std::move(views));
    ChangeLater(0, [this, shared] { ReplaceViews(std::move(*shared)); });
}

/// A view keeps the layout of the former one with its name.
void ViewManager::ReplaceViews(Views views)
{
    vector<ViewSections> sections;
    for (const std::unique_ptr<View>& view : views) {
        const auto former = std::ranges::find(m_Views, view->Name(), &View::Name);
        sections.push_back(former == m_Views.end() ? ViewSections()
                                                   : ViewSections::Read(former - m_Views.begin()));
    }
    for (size_t i = 0; i < sections.size(); ++i)
        sections[i].Write(i);

    for (size_t i = 0; i < m_Views.size(); ++i)
        DeletePage(0); // which refers to its view
    m_Views = std::move(views);
}

void ViewManager::ChangeLater(size_t first, std::function<void()> change)
{
    m_Changes.push_back([this, first, change] {
        const OptionsFile::PauseAutoWrite pause(PlonixApp::GetOptions());
        const wxWindowUpdateLocker freeze(GetParent());
        const int selected = std::max(GetSelection(), 0);
        const wxWindow* const page = GetCurrentPage();
        m_Building = true;
        change();
        UpdatePages(first);
        if (m_Customize)
            m_Customize->Rebuild();
        if (const int found = FindPage(page); found != GetSelection()) // or the tab gets the focus
            SelectView(found == wxNOT_FOUND ? selected : found);
        m_Building = false;
        SaveViews();
        RebuildMenus();
    });
    wxWakeUpIdle();
}

void ViewManager::OnIdle(wxIdleEvent& event)
{
    event.Skip();
    // Reading the user's name can take long.
    const uint64 options = PlonixApp::GetOptions().ChangeCount();
    if (std::exchange(m_SeenOptions, options) != options)
        FollowCreator();
    if (wxPlonixFrame::IsMenuOpen() || wxPlonixDlg::IsModalShown())
        return;
    if (IsRestricted("Customize Views"))
        ShowCustomize(false);
    for (const std::function<void()>& change : std::exchange(m_Changes, {}))
        change();
}

void ViewManager::UpdatePages(size_t first)
{
    const size_t count = GetPageCount() - IsCustomizeShown();
    for (size_t i = std::min(first, count); i < m_Views.size(); ++i) {
        const wxString name = ToWx(m_Views[i]->Name());
        if (i < count) {
            GetViewPage(i)->SetTo(*m_Views[i], i);
            SetPageText(i, name);
        } else {
            InsertPage(i, new ViewPage(this, *m_Views[i], i, [this] { SaveViews(); }), name);
        }
    }
}

ViewPage* ViewManager::GetViewPage(size_t index) const
{
    return index < m_Views.size() ? static_cast<ViewPage*>(GetPage(index)) : nullptr;
}

/// Without their number, the next start would ignore the stored views.
void ViewManager::SaveViews()
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    for (size_t i = 0; i < m_Views.size(); ++i)
        m_Views[i]->Save(i);
    options.SetValue(o_Window, o_ViewCount, static_cast<unsigned int>(m_Views.size()));
    SaveLayout();
}

void ViewManager::OnPageChanged(wxAuiNotebookEvent& event)
{
    event.Skip();
    if (m_Building || event.GetEventObject() != this || !wxPlonixFrame::SIsGuiBuilt())
        return;

    PlonixApp::GetOptions().SetValue(o_Window, o_View, event.GetSelection());
    FocusView();
}

void ViewManager::RenameView(size_t index, const String& name)
{
    if (name.Empty())
        return;
    m_Views[index]->SetName(name);
    SaveViews();
    SetPageText(index, ToWx(name));
    RebuildMenus();
}

void ViewManager::SetLists(size_t index, int lists)
{
    if (m_Views[index]->Lists() == lists)
        return;

    m_Views[index]->SetLists(lists);
    SaveViews();
    GetViewPage(index)->SetTo(*m_Views[index], index);
}

void ViewManager::SetMainFilter(size_t index, const ViewFilter& filter)
{
    m_Views[index]->SetMainFilter(filter);
    SaveViews();
    GetViewPage(index)->Refilter();
}

void ViewManager::SavePreset(const String& name) const
{
    const auto message = CreateMessage<SetMasterOptionsMsg>();
    message->m_Section = o_ViewPresets;
    message->m_Values = m_Presets.WithPreset(name, m_Views);
    Messenger::Send(message);
}

String ViewManager::DefaultPreset()
{
    return PlonixApp::GetOptions().GetValue(o_ViewPresets, o_Default, String());
}

/// The user's name depends on the options of this program and of the master. When it changes, the view
/// "My Jobs" shows the jobs under the new one.
void ViewManager::FollowCreator()
{
    if (!IsCreatorKnown())
        return;
    const String creator = GetCreator();
    if (creator == m_Creator)
        return;

    const String former = std::exchange(m_Creator, creator);
    const OptionsFile::PauseAutoWrite pause(PlonixApp::GetOptions());
    PlonixApp::GetOptions().SetValue(o_Window, o_Creator, creator);
    for (size_t i = 0; i < m_Views.size(); ++i) {
        const View& view = *m_Views[i];
        if (ShowsOneCreator(view) && (*view.MainFilter().GetOnlyCreator() %= former))
            SetMainFilter(i, FilterByCreator(creator, view.MainFilter().GetType()));
    }
    if (IsCustomizeShown())
        ChangeLater(m_Views.size(), [] {}); // shows the new filter
}

void ViewManager::OnMasterOptions(const std::shared_ptr<SetMasterOptionsMsg>& message)
{
    if (message->m_Section == o_Distribution)
        FollowCreator();
    if (message->m_Section != o_ViewPresets)
        return;

    const vector<String> names = m_Presets.Names();
    m_Presets.Read(message->m_Values);
    if (IsCustomizeShown() && m_Presets.Names() != names)
        ChangeLater(m_Views.size(), [] {}); // shows the new names

    const auto prescribed = message->m_Values.find(o_Default);
    if (prescribed != message->m_Values.end())
        ApplyDefaultPreset(prescribed->second);
}

/// The master sends its default at every refresh. It is applied once, so that the user can change the
/// views afterwards.
void ViewManager::ApplyDefaultPreset(const String& name)
{
    if (name == DefaultPreset())
        return;

    PlonixApp::GetOptions().SetValue(o_ViewPresets, o_Default, name);
    if (name == k_DefaultViews) {
        LogSystem("The Master requested to return to the system default view set");
        RestoreDefaultViews();
    } else if (!name.Empty()) {
        LogSystem("The Master sent a new default view preset: " + name);
        ApplyPreset(name);
    }
}

}
