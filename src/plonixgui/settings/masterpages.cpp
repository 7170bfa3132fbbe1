#include "settings/masterpages.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>

#include <plonix/masteroptions.h>
#include <plonix/messenger.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <wx/wxpbutton.h>
#include <wx/wxpchoice.h>
#include <wx/wxpcombobox.h>
#include <wx/wxplistbox.h>
#include <wx/wxplistctrl.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/format.h>

#include "farm/mastersettings.h"
#include "farm/mergeedits.h"
#include "farm/pools.h"

namespace plonix {
namespace {

constexpr const char* k_RestrictionNames[] = {"Change Job",
                                              "Configure Connection",
                                              "Configure Connection.ini",
                                              "Core Process Control",
                                              "Customize Views",
                                              "Delete Job",
                                              "Edit Engine",
                                              "Event Commands",
                                              "Execute Job Commands",
                                              "GPU Distribution",
                                              "Job Advanced Info",
                                              "Job Custom Pool",
                                              "Job Pool",
                                              "Job Priority",
                                              "My Jobs Only",
                                              "Process Control",
                                              "RAM Distribution",
                                              "Reset Failures",
                                              "Save Default Engine",
                                              "Save Default Job",
                                              "Stop Work",
                                              "Submit Job",
                                              "VNC"};

String DescribeLimit(int limit)
{
    return limit == 0 ? String("no limit")
                      : SFormat("%d %s", std::abs(limit), limit > 0 ? "workers" : "engines");
}

OptionMap GetPoolInfo(const UID& pool)
{
    const OptionMap& all = MasterSettings::PoolInfo();
    const auto found = all.find(pool.ToString());
    OptionMap info = found == all.end() ? OptionMap() : StringToOptions(found->second);
    info.merge(OptionMap{
        {"StaggerCount", "0"}, {"StaggerStart", "0"}, {"StaggerMode", "0"}, {"Limit", "0"}});
    return info;
}

/// Enter adds what has been typed, and does not close the dialog without it.
void AddOnEnter(wxWindow* field, std::function<bool()> isTyped, std::function<void()> add)
{
    field->Bind(wxEVT_CHAR_HOOK, [=](wxKeyEvent& event) {
        const int key = event.GetKeyCode();
        if ((key == WXK_RETURN || key == WXK_NUMPAD_ENTER) && isTyped())
            add();
        else
            event.Skip();
    });
}

/// Edits the folders that are the same on the three platforms.
class PathTranslationsDlg : public wxPlonixDlg {
public:
    PathTranslationsDlg(wxWindow* parent, const Path::Translation& translation)
        : wxPlonixDlg(parent, _("Path Translation"), "PathTranslation", /*modal=*/true)
    {
        struct Row {
            wxString label;
            wxString help;
        };
        const Row rows[] = {
            {_("Windows:"),
             _("The root path to the shared volume on Windows, usually a drive letter "
               "(X:) or UNC share name (\\\\Server\\Share)")},
            {_("Linux:"),
             _("The root path to the shared volume on Linux, usually a volume mount "
               "point folder (/mnt/Share)")},
            {_("Mac:"),
             _("The root path to the shared volume on Mac, usually a volume mount point "
               "folder (/Volumes/Share)")}};
        auto* const grid = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/3, /*hgap=*/5);
        grid->AddGrowableCol(1);
        for (int i = 0; i < 3; i++) {
            const auto root = translation.find(i);
            m_Roots[i] = new wxpTextCtrl(
                this, wxID_ANY, root == translation.end() ? wxString() : ToWx(root->second));
            m_Roots[i]->SetToolTip(rows[i].help);
            grid->Add(NewStatic(rows[i].label), wxSizerFlags().Right().CentreVertical());
            grid->Add(m_Roots[i], wxSizerFlags().Expand());
        }
        wxBoxSizer* const sizer = StartControls();
        sizer->Add(grid, wxSizerFlags(1).Expand().Border());
        sizer->SetMinSize(450, -1);
        AddButtons(sizer);
    }

    Path::Translation GetTranslation() const
    {
        Path::Translation translation;
        for (int i = 0; i < 3; i++)
            translation[i] = Path(FromWx(m_Roots[i]->GetValue()));
        return translation;
    }

private:
    wxpTextCtrl* m_Roots[3];
};

}

// Restrictions

RestrictionsPage::RestrictionsPage(wxWindow* parent) : wxpPanel(parent)
{
    set<String> names(std::begin(k_RestrictionNames), std::end(k_RestrictionNames));
    m_List = new wxpListBox(this);
    m_List->SetToolTip(_("The restrictions currently applied on the system are listed here"));
    for (const auto& [name, restricted] : MasterSettings::GetRestrictions()) {
        names.insert(name);
        if (restricted) {
            m_List->Append(ToWx(name));
            m_Before.insert(name);
        }
    }
    m_Names = new wxpComboBox(this, wxID_ANY);
    m_Names->SetToolTip(_("Select a restriction name to add from this list"));
    for (const String& name : names)
        m_Names->Append(ToWx(name));

    AddOnEnter(
        m_Names, [this] { return !m_Names->IsPopupShown() && !m_Names->GetValue().empty(); },
        [this] { Add(); });

    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_Names, wxSizerFlags().Expand().Border());
    sizer->Add(
        NewButton(this, _("Add Restriction"),
                  _("Press this button to add the restriction to the list of restrictions set "
                    "on the master"),
                  [this] { Add(); }),
        wxSizerFlags().Border(wxLEFT | wxRIGHT));
    sizer->Add(new wxpStaticText(this, wxID_ANY, _("Current Restrictions:")),
               wxSizerFlags().Border());
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT));
    sizer->Add(NewButton(
                   this, _("Remove Restriction"),
                   _("Press this button to remove the selected restriction from the Master"),
                   [this] { Remove(); }, [this] { return m_List->GetSingleSelection() >= 0; }),
               wxSizerFlags().Border());
    SetSizer(sizer);
}

/// A name that differs from an offered one only in case would restrict nothing.
void RestrictionsPage::Add()
{
    wxString name = m_Names->GetValue();
    if (const int offered = m_Names->FindString(name); offered != wxNOT_FOUND)
        name = m_Names->GetString(offered);
    if (!name.empty() && m_List->FindString(name) < 0)
        m_List->Append(name);
    m_Names->SetValue("");
}

void RestrictionsPage::Remove()
{
    for (int selected; (selected = m_List->GetSingleSelection()) >= 0;)
        m_List->Delete(selected);
}

void RestrictionsPage::Send() const
{
    const auto message = SetMasterRestrictionsMsg::Create();
    for (const String& name : m_Before)
        message->m_Restrictions[name] = false;
    for (const wxString& name : m_List->GetStrings()) {
        if (!message->m_Restrictions.erase(FromWx(name)))
            message->m_Restrictions[FromWx(name)] = true;
    }
    if (!message->m_Restrictions.empty())
        Messenger::Send(message);
}

// Path translations

TranslationsPage::TranslationsPage(wxWindow* parent)
    : wxpPanel(parent),
      m_Before(Path::GetAllTranslations()),
      m_Translations(m_Before),
      m_List(new wxpListCtrl(this, wxID_ANY, wxpListCtrl::k_SingleSelection))
{
    for (const char* const platform : {"Windows", "Linux", "Mac"})
        m_List->AddColumn(/*type=*/0, platform, /*width=*/200);
    m_List->SetToolTip(_("This is the current list of all existing path translation sets"));
    m_List->RestoreColumnSizes("MasterOptionsDlg", "Translations");
    m_List->Bind(wxEVT_LIST_COL_END_DRAG, [this](wxListEvent&) {
        m_List->SaveColumnSizes("MasterOptionsDlg", "Translations");
    });
    m_List->Bind(wxEVT_LIST_ITEM_ACTIVATED, [this](wxListEvent& event) { Edit(event.GetIndex()); });
    const auto isSelected = [this] { return m_List->GetNextItem(-1) >= 0; };

    auto* const buttons = new wxBoxSizer(wxVERTICAL);
    const wxSizerFlags flags = wxSizerFlags().Expand().Border(wxBOTTOM);
    buttons->Add(NewButton(this, _("Add"), _("Press this to add a new set of path translations"),
                           [this] { Edit(-1); }),
                 flags);
    buttons->Add(NewButton(
                     this, _("Edit"), _("Press this to modify the selected path translations"),
                     [this] { Edit(m_List->GetNextItem(-1)); }, isSelected),
                 flags);
    buttons->Add(NewButton(
                     this, _("Remove"), _("Press this to remove the selected path translations"),
                     [this] { Remove(); }, isSelected),
                 flags);
    auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border());
    sizer->Add(buttons, wxSizerFlags().Border());
    SetSizer(sizer);
    Fill();
}

void TranslationsPage::Fill()
{
    m_List->Clear();
    for (Path::Translation& translation : m_Translations) {
        const long row = m_List->InsertItem(m_List->GetItemCount(), translation[0]);
        m_List->SetItem(static_cast<int>(row), 1, translation[1]);
        m_List->SetItem(static_cast<int>(row), 2, translation[2]);
    }
}

/// Adds a set if there is no such row.
void TranslationsPage::Edit(int row)
{
    PathTranslationsDlg dialog(this, row < 0 ? Path::Translation() : m_Translations[row]);
    if (!dialog.ShowModal())
        return;
    if (row < 0)
        m_Translations.push_back(dialog.GetTranslation());
    else
        m_Translations[row] = dialog.GetTranslation();
    Fill();
}

void TranslationsPage::Remove()
{
    m_Translations.erase(m_Translations.begin() + m_List->GetNextItem(-1));
    Fill();
}

void TranslationsPage::Send() const
{
    const auto withoutEmptyRoots = [](vector<Path::Translation> translations) {
        for (Path::Translation& translation : translations)
            std::erase_if(translation, [](const auto& root) { return root.second.Empty(); });
        return translations;
    };
    const vector<Path::Translation> current = withoutEmptyRoots(Path::GetAllTranslations());
    const auto message = PathTranslationsMsg::Create();
    message->m_Translations =
        MergeEdits(withoutEmptyRoots(m_Before), withoutEmptyRoots(m_Translations), current);
    if (message->m_Translations != current)
        Messenger::Send(message);
}

// Limits of creators

CreatorLimitsPage::Limits CreatorLimitsPage::GetCurrent()
{
    Limits limits;
    for (const auto& [pattern, limit] : ParseUserLimits(GetMasterOption(o_UserLimits)))
        limits[pattern] = limit;
    return limits;
}

CreatorLimitsPage::CreatorLimitsPage(wxWindow* parent)
    : wxpPanel(parent),
      m_Before(GetCurrent()),
      m_Limits(m_Before)
{
    m_Creator = new wxpTextCtrl(this, wxID_ANY);
    m_Creator->SetToolTip(_("This string will be regular expression matched against the Creator "
                            "value of the job to determine if the limit applies"));
    m_Limit = NewNumber(this, {});
    m_Limit->SetToolTip(_("The limit value that will be applied to matching jobs"));
    for (wxpTextCtrl* const text : {m_Creator, m_Limit})
        AddOnEnter(text, [this] { return !m_Creator->IsEmpty(); }, [this] { Add(); });
    m_Unit = NewChoice(this, {_("workers"), _("engines")});
    m_Unit->SetSelection(0);
    m_List = new wxpListCtrl(this);
    m_List->AddColumn(/*type=*/0, "User", /*width=*/250);
    m_List->AddColumn(/*type=*/0, "Limit");

    const auto label = [this](const wxString& text) {
        return new wxpStaticText(this, wxID_ANY, text);
    };
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    const wxSizerFlags centred = wxSizerFlags().CentreVertical().Border(wxRIGHT);
    row->Add(label(_("Creator: ")), centred);
    row->Add(m_Creator, wxSizerFlags(2).Border(wxRIGHT));
    row->Add(label(_("Limit: ")), centred);
    row->Add(m_Limit, wxSizerFlags(1).Border(wxRIGHT));
    row->Add(m_Unit);
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(label(_("Enter the name of the creator/user you wish to limit and the number\nof "
                       "outstanding workers you want to limit the creator to:")),
               wxSizerFlags().Border());
    sizer->Add(row, wxSizerFlags().Expand().Border());
    sizer->Add(NewButton(this, _("Add/Update Limit"),
                         _("Press this to add the values set above to the list. If the Creator "
                           "string you have supplied already exists in the list, it will be "
                           "updated"),
                         [this] { Add(); }),
               wxSizerFlags().Border());
    sizer->Add(label(_("Current Creator Limits:")), wxSizerFlags().Border(wxLEFT | wxRIGHT));
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border());
    sizer->Add(NewButton(
                   this, _("Remove this creator's limits"),
                   _("Press this to remove the selected creator limit"), [this] { Remove(); },
                   [this] { return m_List->GetNextItem(-1) >= 0; }),
               wxSizerFlags().Border());
    SetSizer(sizer);
    Fill();
}

void CreatorLimitsPage::Fill()
{
    m_List->Clear();
    for (const auto& [creator, limit] : m_Limits) {
        const long row = m_List->InsertItem(m_List->GetItemCount(), creator);
        m_List->SetItem(static_cast<int>(row), 1, DescribeLimit(limit));
    }
}

void CreatorLimitsPage::Add()
{
    const String creator = FromWx(m_Creator->GetValue()).Trim();
    if (creator.Empty())
        return;
    if (!FitsUserLimits(creator)) {
        wxMessageBox(_("This creator cannot be stored:") + "\n" + ToWx(creator),
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
        return;
    }
    const String typed = ReadText(m_Limit);
    if (!NumberRule().Accepts(typed)) {
        wxMessageBox(_("The limit must be a whole number."), wxASCII_STR(wxMessageBoxCaptionStr),
                     wxOK, this);
        return m_Limit->SetFocus();
    }
    m_Limits[creator] = m_Unit->GetSelection() == 1 ? -typed.Int() : typed.Int();
    Fill();
    m_Creator->Clear();
    m_Limit->Clear();
    m_Creator->SetFocus();
}

void CreatorLimitsPage::Remove()
{
    for (const int row : m_List->GetSelection())
        m_Limits.erase(m_List->GetDisplayText(row, 0));
    Fill();
}

void CreatorLimitsPage::GetChanges(OptionMap& changes) const
{
    if (m_Limits == m_Before)
        return;
    // Others may have changed the limits of other creators meanwhile.
    Limits limits = GetCurrent();
    for (const auto& [creator, limit] : m_Before) {
        if (!m_Limits.contains(creator))
            limits.erase(creator);
    }
    for (const auto& [creator, limit] : m_Limits) {
        const auto before = m_Before.find(creator);
        if (before == m_Before.end() || before->second != limit)
            limits[creator] = limit;
    }
    String option;
    for (const auto& [creator, limit] : limits)
        option += creator + SFormat("=%d;", limit);
    changes[o_UserLimits] = option;
}

// Pools

PoolSettingsPage::PoolSettingsPage(wxWindow* parent) : wxpScrolledWindow(parent)
{
    SetScrollRate(10, 10);
    auto* const grid = new wxFlexGridSizer(/*cols=*/8, /*vgap=*/2, /*hgap=*/5);
    grid->AddGrowableCol(0);
    for (const auto& [pool, name] : Pools::GetAll())
        AddPool(*grid, pool, name);

    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(new wxpStaticText(this, wxID_ANY,
                                 _("This panel sets stagger start and usage limits for pools\nUse "
                                   "the Configure Pools command to create pools and add Engines")),
               wxSizerFlags().Border());
    sizer->Add(grid, wxSizerFlags(1).Expand().Border());
    SetSizer(sizer);
}

void PoolSettingsPage::AddPool(wxSizer& grid, const UID& pool, const String& name)
{
    const OptionMap info = GetPoolInfo(pool);
    const wxString poolName = ToWx(name);
    const wxSizerFlags centred = wxSizerFlags().CentreVertical();
    const auto addLabel = [&](const wxString& text, const wxString& help) {
        auto* const label = new wxpStaticText(this, wxID_ANY, text);
        label->SetToolTip(help + poolName);
        grid.Add(label, centred);
    };
    const auto watch = [&](const char* key, WatchedControls::Read read, NumberRule rule) {
        m_Controls.Watch(
            poolName, std::move(read),
            [this, pool, key](const String& value) { m_Changes[pool][key] = value; },
            [rule](const String& value) { return rule.Accepts(value); });
    };
    const auto addNumber = [&](const char* key, const wxString& help, NumberRule rule) {
        auto* const box = NewNumber(this, info.at(key));
        box->SetToolTip(help + poolName);
        grid.Add(box, centred);
        watch(key, [box] { return ReadText(box); }, rule);
    };

    auto* const heading = new wxpStaticText(this, wxID_ANY, wxControl::EscapeMnemonics(poolName),
                                            wxDefaultPosition, wxDefaultSize, wxST_ELLIPSIZE_END);
    heading->SetFont(heading->GetFont().Bold());
    heading->SetMinSize(wxSize(100, -1));
    heading->SetToolTip(_("Set work staggering and limits for ") + poolName);
    grid.Add(heading, wxSizerFlags().Expand().Border(wxTOP, 5));
    wxpChoice* const mode =
        NewChoice(this,
                  {_("Stagger all work"), _("Stagger Work on an Engine not Engines"),
                   _("Stagger Engines not Work on an Engine")});
    mode->SetSelection(std::clamp(info.at("StaggerMode").Int(), 0, 2));
    mode->SetToolTip(_("Set how the staggering works for ") + poolName);
    grid.Add(mode);
    watch("StaggerMode", [mode] { return String(std::to_string(mode->GetSelection())); }, {});
    addNumber("StaggerCount", _("Limit how many workers start in a given period for "), {});
    const wxString period = _("Time period for staggering startup of work for ");
    addLabel(_("work"), period);
    addNumber("StaggerStart", period, {.fractions = true});
    addLabel(_("seconds"), period);
    const wxString limit =
        _("Set a maximum limit on the number of workers that can be started for ");
    addLabel(_("Work Limit:"), limit);
    addNumber("Limit", limit, {});
}

void PoolSettingsPage::Send()
{
    m_Controls.Save();
    if (m_Changes.empty())
        return;
    const auto message = SetMasterOptionsMsg::Create();
    message->m_Section = "PoolExtInfo";
    for (auto& [pool, info] : std::exchange(m_Changes, {})) {
        info.merge(GetPoolInfo(pool)); // others may have changed the other values meanwhile
        message->m_Values[pool.ToString()] = OptionsToString(info);
    }
    Messenger::Send(message);
}

}
