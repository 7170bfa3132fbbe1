#include <algorithm>

#include <wx/dateevt.h>
#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/slider.h>

#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <wx/productchoice.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpdatepickerctrl.h>
#include <wx/wxpnotebook.h>
#include <wx/wxpscrolledwindow.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/optionsfile.h>

#include "farm/enginelist.h"
#include "farm/mastersettings.h"
#include "farm/mergeedits.h"
#include "properties/propertygrid.h"
#include "settings/enginedlg.h"
#include "settings/optionform.h"
#include "settings/poollist.h"
#include "settings/productlistbox.h"

namespace plonix {
namespace {

constexpr const char* o_EngineDlg = "EngineDlg";

struct EventCommand {
    const char* event;
    const char* label;
};

constexpr EventCommand k_EventCommands[] = {
    {p_WorkAssignedEvt, wxTRANSLATE("Work Assigned (S)")},
    {p_FirstWorkEvt, wxTRANSLATE("First Work (S)")},
    {p_WorkStartedEvt, wxTRANSLATE("Work Started (S)")},
    {p_WorkParameterChangedEvt, wxTRANSLATE("Work Parameter Changed (A)")},
    {p_WorkPostExecuteEvt, wxTRANSLATE("Post-Execute (S)")},
    {p_WorkPostExecuteSuccessfulEvt, wxTRANSLATE("Post-Execute Successful (S)")},
    {p_WorkPostExecuteUnsuccessfulEvt, wxTRANSLATE("Post-Execute Unsuccessful (S)")},
    {p_WorkFinishedEvt, wxTRANSLATE("Work Finished (A)")},
    {p_WorkFinishedSuccessfulEvt, wxTRANSLATE("Work Finished Successfully (A)")},
    {p_WorkFinishedUnsuccessfulEvt, wxTRANSLATE("Work Finished Unsuccessfully (A)")},
    {p_FinishedJobEvt, wxTRANSLATE("Engine Cleanup Finished Job (A)")},
};

/// Returns what the list of parameters says of a setting.
wxString GetHelp(const char* parameter)
{
    return wxGetTranslation(ToWx(Engine::TypeInfo()->FindParam(parameter)->GetHelp()));
}

/// A time of day as the engine stores it.
Time ToTimeOfDay(const wxpTimePickerCtrl& picker)
{
    int hour = 0;
    int minute = 0;
    int second = 0;
    picker.GetTime(&hour, &minute, &second);
    using namespace std::chrono;
    return Time(hours(hour) + minutes(minute) + milliseconds(1));
}

void ShowTimeOfDay(wxpTimePickerCtrl& picker, Time time)
{
    const auto minutes = static_cast<int>(time.TotalMilliseconds() / 60'000);
    picker.SetTime(minutes / 60 % 24, minutes % 60, 0);
}

}

// The window

wxSizer* EngineDlg::CreateHeading()
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(NewStaticLine(_("Show Settings for Engine")), wxSizerFlags().Expand());
    if (m_Engines.size() == 1) {
        auto* const row = new wxBoxSizer(wxHORIZONTAL);
        row->Add(NewStatic(wxControl::EscapeMnemonics(ToWx(GetEngineName(Shown()))), /*bold=*/true,
                           /*italic=*/false,
                           /*sizeChange=*/1));
        row->AddSpacer(15);
        row->Add(NewStatic(_("To configure more than one Engine at a time, select all the\nEngines "
                             "you wish to configure before opening this dialog box.")));
        sizer->Add(row);
    } else {
        const wxString text = wxString::Format(_("%zu Engines available for editing. Select an "
                                                 "Engine from this list to display its settings."),
                                               m_Engines.size());
        auto* const choice = new wxpChoice(this, wxID_ANY);
        for (const UID& engine : m_Engines)
            choice->Append(ToWx(GetEngineName(engine)));
        choice->SetSelection(0);
        choice->SetToolTip(text
                           + _(" Changes will not be applied to any of these Engines until you "
                               "use one of the 'Apply' buttons."));
        choice->Bind(wxEVT_COMBOBOX, [this, choice](wxCommandEvent&) {
            FinishTyping();
            m_Shown = choice->GetSelection();
            ShowEngine();
        });
        sizer->Add(NewStatic(text));
        sizer->Add(choice, wxSizerFlags().Expand());
    }

    auto* const facts = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/3, /*hgap=*/3);
    facts->AddGrowableCol(1);
    const wxString labels[] = {_("Note:"), _("Operating System:"), _("Hardware:"), _("Memory:")};
    for (size_t i = 0; i < m_Facts.size(); i++) {
        facts->Add(NewStatic(labels[i]), wxSizerFlags().Right());
        m_Facts[i] = NewStatic("");
        facts->Add(m_Facts[i], wxSizerFlags().Expand());
    }
    sizer->Add(facts, wxSizerFlags().Expand().Border(wxTOP));
    return sizer;
}

wxSizer* EngineDlg::CreateButtons()
{
    auto* const column = new wxBoxSizer(wxVERTICAL);
    const auto add = [&](int id, const wxString& label, const wxString& help,
                         std::function<void(EngineDlg*)> command = {}) {
        auto* const button = new wxpButton(this, id, label);
        button->SetToolTip(help);
        if (command)
            button->Bind(wxEVT_BUTTON, [this, command](wxCommandEvent&) { command(this); });
        column->Add(button, wxSizerFlags().Expand().Border(wxBOTTOM));
        return button;
    };

    // The base class handles the first button and "Close".
    add(wxID_OK, _("Apply and Close"), _("Apply the current settings and close the window"))
        ->SetDefault();
    add(wxID_ANY, _("Apply"), _("Apply the current settings bu tleave the window open"),
        &EngineDlg::TransferDataFromWindow);
    add(wxID_CANCEL, _("Close"), _("Close the window without changing any Engine settings"));
    column->AddStretchSpacer();
    if (m_Engines.size() > 1) {
        m_CopyNow = add(wxID_ANY, _("Copy Current to All"),
                        _("Copy all settings from the currently shown Engine to all of the engines "
                          "selected when you opened the window. Note settings applied by using one "
                          "of the 'Apply' buttons."),
                        &EngineDlg::CopyToAll);
        m_CopyAll = new wxpCheckBox(this, wxID_ANY, _("Auto Copy to All"));
        m_CopyAll->SetToolTip(_("When checked, any value you change is automatically copied to all "
                                "of the engines that were selected when you opened the window. Any "
                                "other settings are preserved, even if each selected engine has "
                                "different settings. Note settings applied by using one of the "
                                "'Apply' buttons."));
        m_CopyAll->SetValue(PlonixApp::GetOptions().GetValue(o_EngineDlg, "CopyAll", true));
        m_CopyAll->Bind(wxEVT_CHECKBOX, [this](wxCommandEvent&) {
            PlonixApp::GetOptions().SetValue(o_EngineDlg, "CopyAll", m_CopyAll->GetValue());
            UpdateButtons();
        });
        column->Add(m_CopyAll, wxSizerFlags().Expand());
        column->AddStretchSpacer();
    }
    add(wxID_ANY, _("Presets"),
        _("Create presets using the currently shown engine or load the settings from a previously "
          "created preset"),
        &EngineDlg::ShowPresets);
    add(wxID_ANY, _("Load from File"), _("Load the settings from an Engine file"),
        &EngineDlg::LoadFile);
    add(wxID_ANY, _("Save to File"),
        _("Save the currently shown Engine settings to an Engine file"), &EngineDlg::SaveFile);
    column->AddSpacer(15);
    m_Reset = add(wxID_ANY, _("Reset to Default"),
                  _("Reset to the current default Engine settings"), &EngineDlg::ResetToDefault);
    if (!IsRestricted("Save Default Engine")) {
        add(wxID_ANY, _("Save as Default"),
            _("Save the currently shown Engine settings as the default"),
            &EngineDlg::SaveAsDefault);
    }
    return column;
}

void EngineDlg::AddPage(wxWindow* page, const wxString& title, const wxString& help)
{
    m_Book->AddPage(page, title);
    m_Book->SetPageToolTip(m_Book->GetPageCount() - 1, help);
}

// Rows

void EngineDlg::AddHeading(wxWindow* page, wxSizer& sizer, const wxString& label)
{
    sizer.Add(NewStaticLine(label, page), wxSizerFlags().Expand().Border(wxTOP | wxBOTTOM, 8));
}

wxpCheckBox* EngineDlg::AddCheckBox(wxWindow* page, wxSizer& sizer, const wxString& label,
                                    const wxString& help, std::function<bool(const Engine&)> read,
                                    std::function<void(Engine&, bool)> write)
{
    auto* const box = new wxpCheckBox(page, wxID_ANY, label);
    box->SetToolTip(help);
    box->Bind(wxEVT_CHECKBOX, [this, box, write](wxCommandEvent& event) {
        event.Skip();
        ChangeEngines([&](Engine& engine) { write(engine, box->GetValue()); });
    });
    m_Displays.push_back({[box, read](const Engine& engine) { box->SetValue(read(engine)); }});
    sizer.Add(box, wxSizerFlags().Border(wxLEFT | wxRIGHT, 10));
    return box;
}

/// A value beyond the slider's range is still described as it is.
wxSlider* EngineDlg::AddSlider(wxWindow* page, wxSizer& sizer, const wxString& label,
                               const wxString& help, int lowest,
                               std::function<int(const Engine&)> highest,
                               std::function<int(const Engine&)> read,
                               std::function<void(Engine&, int)> write,
                               std::function<wxString(int)> describe)
{
    auto* const value = NewStatic("", page, ColorName::TextOrange);
    auto* const slider = new wxSlider(page, wxID_ANY, lowest, lowest, lowest + 1);
    for (wxWindow* const window : {static_cast<wxWindow*>(value), static_cast<wxWindow*>(slider)})
        window->SetToolTip(help);
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(NewStatic(label, page), wxSizerFlags(1));
    row->Add(value);
    sizer.Add(row, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxTOP, 10));
    sizer.Add(slider, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, 10));

    ScrollPageWithWheel(slider);
    const auto showValue = [value, describe](int number) {
        value->SetLabel(describe(number));
        value->GetParent()->Layout();
    };
    slider->Bind(wxEVT_SLIDER, [this, slider, write, showValue](wxCommandEvent&) {
        showValue(slider->GetValue());
        ChangeEngines([&](Engine& engine) { write(engine, slider->GetValue()); });
    });
    m_Displays.push_back({[=](const Engine& engine) {
        slider->SetRange(lowest, std::max(lowest + 1, highest(engine)));
        slider->SetValue(read(engine));
        showValue(read(engine));
    }});
    return slider;
}

wxpTextCtrl* EngineDlg::AddTypedSetting(wxWindow* page, const String& name)
{
    auto* const text = new wxpTextCtrl(page, wxID_ANY);
    text->Bind(wxEVT_TEXT, [this, text, name](wxCommandEvent&) {
        ChangeEngines([&](Engine& engine) { engine.Set(name, FromWx(text->GetValue())); });
    });
    const auto show = [text, name](const Engine& engine) {
        text->ChangeValue(ToWx(engine.Get(name)));
    };
    m_Displays.push_back({show, text});
    return text;
}

/// A time in minutes that the user can switch off.
void EngineDlg::AddMinutes(wxWindow* page, wxSizer& sizer, const wxString& label,
                           const wxString& help, unsigned (CommonEngine::*read)() const,
                           void (CommonEngine::*write)(unsigned))
{
    auto* const box = new wxpCheckBox(page, wxID_ANY, label);
    wxpTextCtrl* const minutes = NewNumber(page, {});
    box->SetToolTip(help);
    minutes->SetToolTip(help);
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(box, wxSizerFlags(1).CentreVertical());
    row->Add(minutes);
    row->Add(NewStatic(_("min"), page), wxSizerFlags().CentreVertical().Border(wxLEFT));
    sizer.Add(row, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxBOTTOM, 10));

    const auto show = [box, minutes, read](const Engine& engine) {
        const unsigned value = (engine.*read)();
        box->SetValue(value != 0);
        minutes->Enable(value != 0);
        minutes->ChangeValue(wxString() << value);
        minutes->DiscardEdits();
    };
    m_Displays.push_back({show, minutes});
    const auto store = [this, show, write](unsigned value) {
        ChangeEngines([&](Engine& engine) { (engine.*write)(value); });
        show(m_ShownEngine);
    };
    box->Bind(wxEVT_CHECKBOX, [this, box, minutes, label, store](wxCommandEvent&) {
        std::erase(m_Refused, label);
        store(box->GetValue() ? 1 : 0);
        if (box->GetValue()) {
            minutes->SetFocus();
            minutes->SelectAll();
        }
    });
    // Half a number is no setting, so it is stored when the user has finished.
    const auto finish = [this, minutes, label, read, show, store] {
        const String typed = ReadText(minutes);
        const bool isUsable = NumberRule().Accepts(typed);
        if (minutes->IsModified()) {
            std::erase(m_Refused, label);
            if (!isUsable)
                m_Refused.push_back(label);
        }
        if (minutes->IsModified() && isUsable && typed.Uint() != (m_ShownEngine.*read)())
            store(typed.Uint());
        else
            show(m_ShownEngine);
    };
    m_TypedSettings.push_back(finish);
    minutes->Bind(wxEVT_KILL_FOCUS, [minutes, finish](wxFocusEvent& event) {
        event.Skip();
        if (!minutes->IsBeingDeleted())
            finish();
    });
}

// The pages

void EngineDlg::AddSettingsPage()
{
    auto* const page = new wxpPanel(m_Book);
    auto* const scrolled = new wxpScrolledWindow(page);
    scrolled->SetScrollRate(0, 10);
    auto* const settings = new wxBoxSizer(wxVERTICAL);
    AddCoreSettings(scrolled, *settings);
    AddRestrictions(scrolled, *settings);
    AddPowerSettings(scrolled, *settings);
    scrolled->SetSizer(settings);

    m_Enabled = new ProductListBox(page, /*parameter=*/{}, /*showHidden=*/false);
    m_Enabled->SetToolTip(_("Check the products that this engine is allowed to perform work for"));
    m_Enabled->Bind(wxEVT_CHECKLISTBOX, [this](wxCommandEvent& event) {
        const bool changedAll = event.GetInt() < 0; // by "Check All" or "Check None"
        const set<UID> before = m_ShownEngine.DisabledProducts();
        const set<UID> after = m_Enabled->GetUnchecked(before);
        ChangeEngines([&](Engine& engine) {
            const set<UID> disabled = engine.DisabledProducts();
            engine.DisableProducts(changedAll ? m_Enabled->GetUnchecked(disabled)
                                              : MergeEdits(before, after, disabled));
        });
    });
    m_Displays.push_back(
        {[this](const Engine& engine) { m_Enabled->UncheckProducts(engine.DisabledProducts()); }});
    auto* const products = new wxBoxSizer(wxVERTICAL);
    AddHeading(page, *products, _("Enabled Products"));
    products->Add(m_Enabled, wxSizerFlags(1).Expand());

    auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(scrolled, wxSizerFlags(1).Expand().Border(wxALL, 10));
    sizer->Add(products, wxSizerFlags(1).Expand().Border(wxALL, 10));
    page->SetSizer(sizer);
    AddPage(page, _("Engine Settings"),
            _("Settings that apply to the engine utilization of the machine"));
}

void EngineDlg::AddCoreSettings(wxWindow* page, wxSizer& sizer)
{
    AddHeading(page, sizer, _("Status"));
    AddCheckBox(
        page, sizer, _("Enabled to work"), GetHelp(p_Enabled),
        [](const Engine& engine) { return engine.Enabled(); },
        [](Engine& engine, bool enabled) { engine.SetEnabled(enabled); });
    const auto cores = [](const Engine& engine) { return static_cast<int>(engine.MaxCores()); };
    AddSlider(
        page, sizer, _("Cores available for work:"), GetHelp(p_UseCores), 0, cores,
        [](const Engine& engine) { return static_cast<int>(engine.UseCores()); },
        [](Engine& engine, int value) { engine.SetUseCores(value); },
        [](int value) { return value == 0 ? _("all") : wxString() << value; });
    AddSlider(
        page, sizer, _("Engine Priority:"), GetHelp(p_Priority), 0,
        [](const Engine&) { return 100; }, [](const Engine& engine) { return engine.Priority(); },
        [](Engine& engine, int value) { engine.SetPriority(static_cast<signed char>(value)); },
        [](int value) { return wxString() << value; });
    AddSlider(
        page, sizer, _("Override work cores:"), GetHelp(p_ForceCores), -1, cores,
        [](const Engine& engine) { return engine.ForceCores(); },
        [](Engine& engine, int value) { engine.SetForceCores(value); },
        [](int value) {
            return value < 0 ? _("Use job settings")
                : value == 0
                ? _("Always use all cores")
                : wxString::Format(value == 1 ? _("Use %d core") : _("Use %d cores"), value);
        });
    if (IsRestricted("GPU Distribution"))
        return;

    wxpTextCtrl* const devices = AddTypedSetting(page, p_UseGPUs);
    UseASCIIDigits(devices);
    devices->SetToolTip(GetHelp(p_UseGPUs));
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(NewStatic(_("Use GPUs:"), page), wxSizerFlags().CentreVertical().Border(wxRIGHT));
    row->Add(devices, wxSizerFlags(1));
    sizer.Add(row, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, 10));
}

void EngineDlg::AddRestrictions(wxWindow* page, wxSizer& sizer)
{
    AddHeading(page, sizer, _("Restricted Times"));
    wxpCheckBox* const restricted = AddCheckBox(
        page, sizer, _("Restrict Engine availability"), GetHelp(p_Restricted),
        [](const Engine& engine) { return engine.Restricted(); },
        [](Engine& engine, bool restricted) { engine.Restrict(restricted); });

    sizer.Add(NewStatic(_("Days to apply the restrictions:"), page),
              wxSizerFlags().Centre().Border(wxTOP));
    vector<wxWindow*> dependent;
    auto* const days = new wxBoxSizer(wxHORIZONTAL);
    const wxString names[] = {_("Monday"), _("Tuesday"),  _("Wednesday"), _("Thursday"),
                              _("Friday"), _("Saturday"), _("Sunday")};
    for (int i = 0; i < 7; i++) {
        const auto bit = static_cast<unsigned char>(1 << (i + 1) % 7); // Sunday is the first bit
        dependent.push_back(AddCheckBox(
            page, *days, names[i].Left(1),
            wxString::Format(_("Enable restrictions on %ss"), names[i]),
            [bit](const Engine& engine) { return engine.RestrictedDays() & bit; },
            [bit](Engine& engine, bool restricted) {
                const int others = engine.RestrictedDays() & ~bit;
                engine.RestrictDays(static_cast<unsigned char>(restricted ? others | bit : others));
            }));
    }
    sizer.Add(days, wxSizerFlags().Centre());

    wxpTimePickerCtrl* pickers[2];
    const struct {
        wxString label;
        wxString help;
    } times[] = {
        {_("Allow all cores before"),
         _("On restricted days, before this time, all cores are allowed to be used. After this "
           "time, the restriction will apply.")},
        {_("Allow all cores after"),
         _("On restricted days, after this time, all cores are allowed to be used. Before this "
           "time, the restriction will apply.")},
    };
    for (int i = 0; i < 2; i++) {
        pickers[i] = new wxpTimePickerCtrl(page);
        pickers[i]->SetToolTip(times[i].help);
        dependent.push_back(pickers[i]);
        auto* const row = new wxBoxSizer(wxHORIZONTAL);
        row->Add(NewStatic(times[i].label, page), wxSizerFlags().CentreVertical().Border(wxRIGHT));
        row->Add(pickers[i]);
        sizer.Add(row, wxSizerFlags().Right().Border(wxLEFT | wxRIGHT | wxTOP, 10));
    }
    for (wxpTimePickerCtrl* const picker : pickers) {
        picker->Bind(wxEVT_TIME_CHANGED, [this, pickers](wxDateEvent&) {
            ChangeEngines([&](Engine& engine) {
                engine.RestrictTimes(ToTimeOfDay(*pickers[0]), ToTimeOfDay(*pickers[1]));
            });
        });
    }
    for (const int i : {0, 1}) {
        const auto show = [picker = pickers[i], i](const Engine& engine) {
            Time times[2];
            engine.RestrictedTimes(times[0], times[1]);
            ShowTimeOfDay(*picker, times[i]);
        };
        m_Displays.push_back({show, pickers[i]});
    }
    dependent.push_back(AddSlider(
        page, sizer, _("Restrict cores to:"), GetHelp(p_RestrictedCores), 0,
        [](const Engine& engine) { return static_cast<int>(engine.MaxCores()) - 1; },
        [](const Engine& engine) { return static_cast<int>(engine.RestrictedCores()); },
        [](Engine& engine, int value) { engine.RestrictCores(value); },
        [](int value) { return value == 0 ? _("none") : wxString() << value; }));

    const auto enable = [dependent](bool on) {
        for (wxWindow* const window : dependent)
            window->Enable(on);
    };
    restricted->Bind(wxEVT_CHECKBOX, [restricted, enable](wxCommandEvent& event) {
        event.Skip();
        enable(restricted->GetValue());
    });
    m_Displays.push_back({[enable](const Engine& engine) { enable(engine.Restricted()); }});
}

void EngineDlg::AddPowerSettings(wxWindow* page, wxSizer& sizer)
{
    AddHeading(page, sizer, _("Power Options"));
    AddMinutes(page, sizer, _("Sleep if idle for:"), GetHelp(p_IdleSleepTime),
               &CommonEngine::GetIdleSleepTime, &CommonEngine::SetIdleSleepTime);
    AddMinutes(page, sizer, _("Enable Waking after:"), GetHelp(p_MinSleepTime),
               &CommonEngine::GetMinSleepTime, &CommonEngine::SetMinSleepTime);
}

void EngineDlg::AddProductsPage()
{
    auto* const page = new wxpPanel(m_Book);
    m_Product = new ProductChoice(page, wxID_ANY);
    m_Product->SetToolTip(_("Select a product from this list to modify the Engine options for Jobs "
                            "of that type that run on this engine"));
    m_Product->SetSelectedProduct(
        PlonixApp::GetOptions().GetValue(o_EngineDlg, "Product", UID::Null));
    m_Product->Bind(wxEVT_COMBOBOX, [this](wxCommandEvent&) { ShowProduct(); });
    m_Grid = new PropertyGrid(page, "Engine Properties");
    m_Grid->Bind(PROPERTY_CHANGED_EVENT, &EngineDlg::OnPropertyChanged, this);

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(NewStatic(_("Product"), page), wxSizerFlags().CentreVertical().Border(wxRIGHT));
    row->Add(m_Product, wxSizerFlags(1));
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(row, wxSizerFlags().Expand().Border(wxALL, 10));
    sizer->Add(m_Grid->GetLayout(), wxSizerFlags(1).Expand());
    page->SetSizer(sizer);
    AddPage(page, _("Product Options"),
            _("Product specific settings that can be configured at the Engine level, common to all "
              "of those types of jobs"));
}

void EngineDlg::AddPoolsPage()
{
    auto* const page = new wxpPanel(m_Book);
    const auto addList = [&](const wxString& label, const wxString& help) {
        auto* const list = new PoolList(page);
        list->SetToolTip(help);
        return std::pair(NewStatic(label, page, ColorName::TextGrey), list);
    };
    const auto [assignedLabel, assigned] = addList(
        _("Assigned Pools"),
        _("The pools this engine is a member of, ordered from high to low priority. The "
          "Engine is always a member of the pool consisting of only itself, which is always "
          "the highest priority pool, and of the default 'Whole System' pool which is "
          "always the lowest priority pool (if enabled)."));
    const auto [othersLabel, others] = addList(
        _("All Pools"),
        _("This is a list of all pools in the system, as provided by the master. You can "
          "create, rename or delete pools using the buttons. Pools must exist in the system "
          "and have a unique ID before they can be added to an Engine. Any changes you make "
          "to the list of available pools happen immediately and are reflected in the whole "
          "system. However, those changes will not affect any engine, either currently "
          "being edited, or any other engine (other than whatever change you have made to "
          "the pool)."));
    m_Assigned = assigned;
    m_Others = others;
    const auto select = [this](PoolList* list, PoolList* other) {
        list->Bind(wxEVT_LISTBOX, [this, other](wxCommandEvent& event) {
            if (event.GetInt() >= 0)
                other->SetSelection(-1);
            UpdateButtons();
        });
    };
    select(m_Assigned, m_Others);
    select(m_Others, m_Assigned);

    auto* const left = new wxBoxSizer(wxVERTICAL);
    left->Add(assignedLabel, wxSizerFlags().Centre());
    left->Add(NewStatic(_("Highest Priority"), page), wxSizerFlags().Centre());
    left->Add(m_Assigned, wxSizerFlags(1).Expand());
    left->Add(NewStatic(_("Lowest Priority"), page), wxSizerFlags().Centre());
    auto* const right = new wxBoxSizer(wxVERTICAL);
    right->Add(othersLabel, wxSizerFlags().Centre());
    right->Add(m_Others, wxSizerFlags(1).Expand());
    auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(left, wxSizerFlags(1).Expand().Border());
    sizer->Add(CreatePoolButtons(page), wxSizerFlags().Expand().Border());
    sizer->Add(right, wxSizerFlags(1).Expand().Border());
    page->SetSizer(sizer);
    AddPage(page, _("Pools"), _("Settings that apply to the engine utilization of the machine"));
}

wxSizer* EngineDlg::CreatePoolButtons(wxWindow* page)
{
    auto* const column = new wxBoxSizer(wxVERTICAL);
    const auto add = [&](const wxString& label, const wxString& help, std::function<bool()> enabled,
                         std::function<void()> run) {
        auto* const button = new wxpButton(page, wxID_ANY, label);
        button->SetToolTip(help);
        button->Bind(wxEVT_BUTTON, [run](wxCommandEvent&) { run(); });
        m_PoolButtons.emplace_back(button, std::move(enabled));
        column->Add(button, wxSizerFlags().Expand().Border(wxBOTTOM));
    };
    const auto isAssigned = [this] { return m_Assigned->GetSelectedPool() != UID::Null; };
    const auto isOther = [this] { return m_Others->GetSelectedPool() != UID::Null; };
    const auto isAny = [=] { return isAssigned() || isOther(); };
    const auto selected = [this, isAssigned] {
        return isAssigned() ? m_Assigned->GetSelectedPool() : m_Others->GetSelectedPool();
    };

    const auto addPool = [this] {
        vector<UID> pools = m_Assigned->GetPools();
        const UID pool = m_Others->GetSelectedPool();
        pools.push_back(pool);
        SetPools(pools);
        m_Assigned->SelectPool(pool);
        UpdateButtons();
    };
    const auto removePool = [this] {
        vector<UID> pools = m_Assigned->GetPools();
        const UID pool = m_Assigned->GetSelectedPool();
        std::erase(pools, pool);
        SetPools(pools);
        m_Others->SelectPool(pool);
        UpdateButtons();
    };
    // The list handles the double click to its end before it changes.
    const auto onDoubleClick = [this](PoolList* list, std::function<void()> run) {
        list->Bind(wxEVT_LISTBOX_DCLICK, [this, list, run](wxCommandEvent&) {
            CallAfter([list, run] {
                if (list->GetSelectedPool() != UID::Null)
                    run();
            });
        });
    };
    onDoubleClick(m_Others, addPool);
    onDoubleClick(m_Assigned, removePool);

    column->AddStretchSpacer();
    add(_("<-- Add Pool"), _("Add the selected pool to the engine's pool list"), isOther, addPool);
    add(_("Remove Pool -->"), _("Remove the selected pool from the engine's pool list"), isAssigned,
        removePool);
    add(_("Increase Priority"), _("Increase the priority of the selected pool for this engine"),
        isAssigned, [this] { MovePool(-1); });
    add(_("Decrease Priority"), _("Decrease the priority of the selected pool for this engine"),
        isAssigned, [this] { MovePool(1); });
    column->AddStretchSpacer();
    add(
        _("New Pool"),
        _("Create a new pool in the system. This command creates the pool in the system "
          "immediately. The pool will not have any members by default, and will not be added to "
          "this engine's list of pools until you add it above."),
        [] { return true; }, [this] { RenamePool(UID(true)); });
    add(_("Rename Pool"),
        _("Change the name of an existing pool in the system. This command applies the name change "
          "immediately to the Master for the pool that you rename, but does not change any setting "
          "of any engine (other than update the name of the pool, if that pool has been assigned "
          "to "
          "the engine before)."),
        isAny, [this, selected] { RenamePool(selected()); });
    add(_("Delete Pool"),
        _("Delete a pool from the system. NOTE: This command applies the change immediately by "
          "removing the pool data from the master, but it does not change any setting of any "
          "engine, including any currently being edited in the window."),
        isAny, [this, selected] { DeletePool(selected()); });
    column->AddStretchSpacer();
    return column;
}

void EngineDlg::AddEventsPage()
{
    if (IsRestricted("Event Commands"))
        return;
    auto* const page = new wxpScrolledWindow(m_Book);
    page->SetScrollRate(0, 10);
    auto* const grid = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/2, /*hgap=*/10);
    grid->AddGrowableCol(1);
    for (const EventCommand& row : k_EventCommands) {
        const wxString help = GetHelp(row.event);
        auto* const label = NewStatic(wxGetTranslation(row.label), page);
        wxpTextCtrl* const text = AddTypedSetting(page, row.event);
        label->SetToolTip(help);
        text->SetToolTip(help);
        grid->Add(label, wxSizerFlags().Right().CentreVertical());
        grid->Add(text, wxSizerFlags().Expand());
    }
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(grid, wxSizerFlags().Expand().Border());
    page->SetSizer(sizer);
    AddPage(page, _("Event Commands"), _("Commands that are run at specific events for all jobs"));
}

}
