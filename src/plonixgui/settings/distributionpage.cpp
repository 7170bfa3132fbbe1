#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/distributionoptions.h>
#include <plonix/messenger.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpradiobutton.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "farm/mastersettings.h"
#include "settings/masterpages.h"

namespace plonix {
namespace {

/// -1 means no limit. An earlier master would give no engine any work with 0.
constexpr NumberRule k_FailureLimit{.lowest = -1, .zero = false};
constexpr NumberRule k_Seconds{.fractions = true};
constexpr NumberRule k_OneOrMore{.lowest = 1};

/// The master's options, with the defaults of those that it has not sent.
OptionMap GetMasterOptions()
{
    OptionMap options = MasterSettings::Distribution();
    options.merge(DistributionOptions().ForClients());
    return options;
}

void AddCentred(wxSizer& row, wxWindow* parent, const wxString& label)
{
    row.Add(new wxpStaticText(parent, wxID_ANY, label),
            wxSizerFlags().CentreVertical().Border(wxLEFT | wxRIGHT));
}

}

struct DistributionPage::Row {
    RowLabel Label() const { return {wxGetTranslation(label), wxGetTranslation(help)}; }

    const char* key;
    const char* label;
    const char* help;
    void (DistributionPage::*add)(const Row&) = &DistributionPage::AddCheckBox;
    const char* texts[3] = {}; ///< The entries of a choice, or what else the row shows.
    NumberRule rule{};
};

const DistributionPage::Row DistributionPage::k_Rows[] = {
    {.key = "FIFO",
     .label = wxTRANSLATE("If work priority is the same"),
     .help = wxTRANSLATE("How to handle jobs that would have identical priority"),
     .add = &DistributionPage::AddChoice,
     .texts = {wxTRANSLATE("Round-Robin"), wxTRANSLATE("First In, First Out")}},
    {.key = "AutoDelete",
     .label = wxTRANSLATE("When a Job finishes"),
     .help = wxTRANSLATE("What happens when a job finishes"),
     .add = &DistributionPage::AddFinishedJobs},
    {.key = "ArchiveOnDelete",
     .label = wxTRANSLATE("Archive Jobs on Delete"),
     .help = wxTRANSLATE("Request that the master keep an archived copy of deleted jobs to be able "
                         "to restore them later"),
     .add = &DistributionPage::AddArchive},
    {.key = "AllowDynamicPackSize",
     .label = wxTRANSLATE("Allow Variable Packet Size"),
     .help = wxTRANSLATE("Enable the variable packet size option, which uses the Engine priority "
                         "to scale the packet size")},
    {.key = "GlobalPriorityBoost",
     .label = wxTRANSLATE("Global Priority Boost"),
     .help = wxTRANSLATE("Set a number of work units to get a priority boost for new jobs which "
                         "applies globally to all jobs of all products"),
     .add = &DistributionPage::AddNumber,
     .texts = {wxTRANSLATE("packets")}},
    {.key = "AllowJobFailureDeleteReset",
     .label = wxTRANSLATE("When a Job is deleted, reset Job failure count"),
     .help = wxTRANSLATE("When enabled, the Master will automatically reset Job failure counts "
                         "when a job is deleted. If disabled, you will have to manually resest "
                         "failure counts even after a failed job has been deleted and removed from "
                         "the system")},
    {.key = "MaxJobFailures",
     .label = wxTRANSLATE("Maximum times an Engine can fail on a Job"),
     .help = wxTRANSLATE("Maximum number of times a single Job can fail on a single Engine before "
                         "the Master won't try to send work from that Job to that Engine anymore "
                         "(until you reset the failure counts)"),
     .add = &DistributionPage::AddNumber,
     .rule = k_FailureLimit},
    {.key = "MaxTypeFailures",
     .label = wxTRANSLATE("Maximum times an Engine can fail on a Product"),
     .help = wxTRANSLATE("Maximum number of Jobs that a single Engine can fail on from a single "
                         "Product before the Master won't try to send work from any Job of that "
                         "Product to that Engine anymore (until you reset the failure counts)"),
     .add = &DistributionPage::AddNumber,
     .rule = k_FailureLimit},
    {.key = "MaxTotalJobFailures",
     .label = wxTRANSLATE("Maximum times a Job can fail"),
     .help = wxTRANSLATE("Maximum number of times a single Job can fail (on any Engines) before "
                         "the Master won't try to send work from that Job to any Engine anymore "
                         "(until you reset the failure counts)"),
     .add = &DistributionPage::AddNumber},
    {.key = "PackEngine",
     .label = wxTRANSLATE("Pack Engine"),
     .help = wxTRANSLATE(
         "When checked, the Master will try to pack an Engine with as much work as possible before "
         "moving on to distribute work to the next Engine, which can start more work more quickly "
         "but may not use all available Engines. When unchecked, the Master will only allocate a "
         "single worker to an available Engine during a dispatch loop, which may start work more "
         "slowly, but will be better to ensure every Engine is doing something."),
     .add = &DistributionPage::AddChoice,
     .texts = {wxTRANSLATE("Send no more than one work at a time"),
               wxTRANSLATE("Send as many workers as the Engine can take")}},
    {.key = "AllowFewerCPUs",
     .label = wxTRANSLATE("If fewer CPUs are available than requested"),
     .help = wxTRANSLATE("Options for what to do when an engine has fewer cores available than "
                         "requested by the work"),
     .add = &DistributionPage::AddFewerCores},
    {.key = "StartWorkTimeout",
     .label = wxTRANSLATE("Requeue work if it fails to start in"),
     .help = wxTRANSLATE("Set the timeout period for an Engine to start work that has been "
                         "assigned to it"),
     .add = &DistributionPage::AddNumber,
     .texts = {wxTRANSLATE("seconds")},
     .rule = {.lowest = 1, .fractions = true}},
    {.key = "LostWorkTimeout",
     .label = wxTRANSLATE("Requeue work on disconnected Engine after"),
     .help = wxTRANSLATE("Set the timeout period for considering work as 'lost' and needing to be "
                         "requeued in case of an unexpected Engine disconnect"),
     .add = &DistributionPage::AddNumber,
     .texts = {wxTRANSLATE("seconds")}},
    {.key = "DistributeFrequency",
     .label = wxTRANSLATE("Try to distribute work every"),
     .help = wxTRANSLATE("How often the Master tries to send out work to the Engines"),
     .add = &DistributionPage::AddNumber,
     .texts = {wxTRANSLATE("seconds")},
     .rule = k_Seconds},
    {.key = "OutputFileCleanup",
     .label = wxTRANSLATE("Output File Cleanup"),
     .help = wxTRANSLATE("Set how long to keep output file log files available"),
     .add = &DistributionPage::AddNumber,
     .texts = {wxTRANSLATE("days")}},
    {.key = "UseWholeSystem",
     .label = wxTRANSLATE("Allow 'Whole System' pool"),
     .help = wxTRANSLATE("Allow you to disable the 'Whole System' pool, so that Jobs that are not "
                         "assigned to a specific existing pool will not run")},
    {.key = "PriorityZeroIsPaused",
     .label = wxTRANSLATE("Priority 0 is Paused"),
     .help = wxTRANSLATE("Option to have the Master not send work from any job that has a priority "
                         "value of 0")},
    {.key = "IgnorePoolPriority",
     .label = wxTRANSLATE("Pool Priority"),
     .help = wxTRANSLATE("When checked, the Master will ignore the pool priorities for assigning "
                         "work to Engines, making pools more like simple groups of machines"),
     .add = &DistributionPage::AddChoice,
     .texts = {wxTRANSLATE("Allow Engines to prioritize their pools"),
               wxTRANSLATE("Always use the job priority only, ignoring pool priority")}},
    {.key = "ResetCreationTime",
     .label = wxTRANSLATE("Master resets Job creation time"),
     .help = wxTRANSLATE("When checked, the Master will always update the Job 'Created' time based "
                         "on its own processing and ignore any supplied value for the Created "
                         "time")},
    {.key = "GlobalStagger",
     .label = wxTRANSLATE("Global Stagger Start"),
     .help = wxTRANSLATE("Enable a global stagger start for all jobs of all products on all "
                         "engines"),
     .add = &DistributionPage::AddStagger,
     .texts = {wxTRANSLATE("Disable work staggering"),
               wxTRANSLATE("Start at most this many work units in one stagger period"),
               wxTRANSLATE("Limit the number of work units started within this many secionds "
                           "(floating point)")}},
    {.key = "WOLStagger",
     .label = wxTRANSLATE("Wake-On-Lan Thread"),
     .help = wxTRANSLATE("Configure how the Master tries to wake sleeping engines if needed for "
                         "work"),
     .add = &DistributionPage::AddStagger,
     .texts = {wxTRANSLATE("Disable Wake-On-Lan Thread"),
               wxTRANSLATE("Try to wake this many engines at one time, if there is work available"),
               wxTRANSLATE("The time delay in seconds before trying to wake more engines, if there "
                           "is work available")}},
    {.key = "MinOnlineEngines",
     .label = wxTRANSLATE("Minimum Idle Engines"),
     .help = wxTRANSLATE("Configure the minimum number of available engines allowed when putting "
                         "engines to sleep if they are idle"),
     .add = &DistributionPage::AddNumber},
    {.key = "AllowMirrors",
     .label = wxTRANSLATE("Allow Mirrors"),
     .help = wxTRANSLATE("When checked, the Master will allow redundant mirror masters to connect "
                         "and clone the data. When unchecked, the mirror system is disabled and "
                         "redundant masters will disconnect automatically"),
     .add = &DistributionPage::AddMirrors},
    {.key = "CreatorMode",
     .label = wxTRANSLATE("Default Creator String"),
     .help = wxTRANSLATE("Options for how the default Creator string is generated"),
     .add = &DistributionPage::AddChoice,
     .texts = {wxTRANSLATE("Current User Name"), wxTRANSLATE("Local Machine Name"),
               wxTRANSLATE("User@Machine")}},
};

DistributionPage::DistributionPage(wxWindow* parent)
    : wxpScrolledWindow(parent),
      m_Current(GetMasterOptions()),
      m_Form(this)
{
    SetScrollRate(0, 10);
    for (const Row& row : k_Rows)
        (this->*row.add)(row);
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_Form.GetSizer(), wxSizerFlags(1).Expand().Border());
    SetSizer(sizer);
}

void DistributionPage::GetChanges(OptionMap& changes)
{
    m_Changes.clear();
    m_Form.Save();
    changes.insert(m_Changes.begin(), m_Changes.end());
}

String DistributionPage::Current(const String& key) const
{
    const auto found = m_Current.find(key);
    return found == m_Current.end() ? String() : found->second;
}

OptionForm::Store DistributionPage::Store(const String& key)
{
    return [this, key](const String& value) { m_Changes[key] = value; };
}

OptionForm::Store DistributionPage::StoreBool(const String& key)
{
    return [this, key](const String& value) { m_Changes[key] = value == "1" ? k_Yes : k_No; };
}

void DistributionPage::WatchTogether(const Row& row, ReadOptions read)
{
    m_Form.Watch(
        row.Label().text,
        [read] {
            const std::optional<OptionMap> options = read();
            return options ? OptionsToString(*options) : String();
        },
        [this, read](const String&) {
            const OptionMap options = read().value();
            for (const auto& [key, value] : options)
                m_Changes[key] = value;
        },
        [](const String& options) { return !options.Empty(); });
}

// Rows

void DistributionPage::AddCheckBox(const Row& row)
{
    m_Form.AddCheckBox(row.Label(), Current(row.key).Bool(), StoreBool(row.key));
}

void DistributionPage::AddNumber(const Row& row)
{
    m_Form.AddNumber(row.Label(), Current(row.key),
                     row.texts[0] ? wxGetTranslation(row.texts[0]) : wxString(), row.rule,
                     Store(row.key));
}

/// Two entries stand for a switch.
void DistributionPage::AddChoice(const Row& row)
{
    const bool isSwitch = !row.texts[2];
    vector<wxString> entries;
    for (const char* const text : row.texts) {
        if (text)
            entries.push_back(wxGetTranslation(text));
    }
    m_Form.AddChoice(row.Label(), entries,
                     isSwitch ? Current(row.key).Bool() : Current(row.key).Int(),
                     isSwitch ? StoreBool(row.key) : Store(row.key));
}

void DistributionPage::AddFinishedJobs(const Row& row)
{
    enum { k_Keep, k_Delete, k_DeleteLater };

    const String after = Current("DeleteAfter");
    wxpChoice* const choice =
        NewChoice(this,
                  {_("Leave the Job in the system"), _("Delete the Job immediately"),
                   _("Delete the Job after")});
    // The master deletes jobs after this time whatever the other option is.
    choice->SetSelection(after.Int() > 0               ? k_DeleteLater
                             : Current(row.key).Bool() ? k_Delete
                                                       : k_Keep);
    auto* const hours = NewNumber(this, after);
    hours->SetToolTip(
        _("Set the number of hours to keep a job after it finishes before automatically deleting "
          "it"));
    const auto update = [=] { hours->Enable(choice->GetSelection() == k_DeleteLater); };
    choice->Bind(wxEVT_COMBOBOX, [update](wxCommandEvent&) { update(); });
    update();

    auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(choice, wxSizerFlags(1));
    sizer->Add(hours, wxSizerFlags().CentreVertical().Border(wxLEFT));
    AddCentred(*sizer, this, _("hours"));
    m_Form.Add(row.Label(), sizer);

    WatchTogether(row, [=]() -> std::optional<OptionMap> {
        const int selected = choice->GetSelection();
        if (selected == k_Keep)
            return OptionMap{{"AutoDelete", k_No}, {"DeleteAfter", "0"}};
        if (selected == k_Delete)
            return OptionMap{{"AutoDelete", k_Yes}, {"DeleteAfter", "0"}};
        if (!k_OneOrMore.Accepts(ReadText(hours)))
            return std::nullopt; // the jobs would be deleted at once
        return OptionMap{{"AutoDelete", k_Yes}, {"DeleteAfter", ReadText(hours)}};
    });
}

void DistributionPage::AddArchive(const Row& row)
{
    auto* const archives = new wxpCheckBox(this, wxID_ANY, "");
    archives->SetValue(Current(row.key).Bool());
    auto* const folder = new wxpTextCtrl(this, wxID_ANY, ToWx(Current("ArchiveFolder")));
    folder->SetToolTip(
        _("Set the folder where the archived job files will be saved. Leave blank to use the "
          "default, which saves the archived job files in the Master Data folder"));
    auto* const sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(archives, wxSizerFlags().CentreVertical());
    AddCentred(*sizer, this, _("to"));
    sizer->Add(folder, wxSizerFlags(1));
    m_Form.Add(row.Label(), sizer);
    m_Form.Watch(
        row.Label().text, [=] { return String(archives->GetValue() ? "1" : "0"); },
        StoreBool(row.key));
    m_Form.Watch(row.Label().text, [=] { return ReadText(folder); }, Store("ArchiveFolder"));
}

void DistributionPage::AddFewerCores(const Row& row)
{
    const bool fewer = Current(row.key).Bool();
    m_Form.AddChoice(row.Label(),
                     {_("Do not start Work"), _("Start Work with available CPUs"),
                      _("Start Work with requested CPUs")},
                     !fewer                                 ? 0
                         : Current("OverloadEngine").Bool() ? 2
                                                            : 1,
                     [this, &row](const String& value) {
                         m_Changes[row.key] = value == "0" ? k_No : k_Yes;
                         if (value != "0")
                             m_Changes["OverloadEngine"] = value == "2" ? k_Yes : k_No;
                     });
}

void DistributionPage::AddStagger(const Row& row)
{
    const String countKey = String(row.key) + "Count";
    const String delayKey = String(row.key) + "Delay";
    auto* const off = new wxpRadioButton(this, wxID_ANY, wxGetTranslation(row.texts[0]),
                                         wxDefaultPosition, wxDefaultSize, wxRB_GROUP);
    auto* const on = new wxpRadioButton(this, wxID_ANY, _("Start no more than"));
    const bool isOn = Current(countKey).Int() > 0;
    off->SetValue(!isOn);
    on->SetValue(isOn);
    auto* const count = NewNumber(this, Current(countKey));
    count->SetToolTip(wxGetTranslation(row.texts[1]));
    auto* const delay = NewNumber(this, Current(delayKey));
    delay->SetToolTip(wxGetTranslation(row.texts[2]));
    const auto update = [=] {
        count->Enable(on->GetValue());
        delay->Enable(on->GetValue());
    };
    for (wxpRadioButton* const button : {off, on})
        button->Bind(wxEVT_RADIOBUTTON, [update](wxCommandEvent&) { update(); });
    update();

    auto* const limits = new wxBoxSizer(wxHORIZONTAL);
    limits->Add(on, wxSizerFlags().CentreVertical().Border(wxRIGHT));
    limits->Add(count, wxSizerFlags(1));
    AddCentred(*limits, this, _("every"));
    limits->Add(delay, wxSizerFlags(1));
    AddCentred(*limits, this, _("seconds"));
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(off, wxSizerFlags().Expand().Border(wxBOTTOM, 3));
    sizer->Add(limits, wxSizerFlags().Expand());
    m_Form.Add(row.Label(), sizer);

    WatchTogether(row, [=]() -> std::optional<OptionMap> {
        if (!on->GetValue())
            return OptionMap{{countKey, "0"}, {delayKey, "0"}};
        if (!k_OneOrMore.Accepts(ReadText(count)) || !k_Seconds.Accepts(ReadText(delay)))
            return std::nullopt;
        return OptionMap{{countKey, ReadText(count)}, {delayKey, ReadText(delay)}};
    });
}

/// The current master stays an exception, so that it can become a mirror when another one takes over.
void DistributionPage::AddMirrors(const Row& row)
{
    wxpCheckBox* const allow =
        m_Form.AddCheckBox(row.Label(), Current(row.key).Bool(), StoreBool(row.key));
    wxpTextCtrl* const except = m_Form.AddText(
        {_("Except Mirrors"),
         _("If 'Allow Mirrors' is unchecked, you can provide a comma separated list of exceptions: "
           "machines that are still allowed to mirror the master anyway")},
        Current("ExceptMirrors"), Store("ExceptMirrors"));
    except->Enable(!allow->GetValue());
    allow->Bind(wxEVT_CHECKBOX, [allow, except](wxCommandEvent& event) {
        event.Skip();
        except->Enable(!allow->GetValue());
        const wxString master = ToWx(Messenger::MasterMachineName());
        const wxString machines = except->GetValue();
        if (!allow->GetValue() && !master.empty() && !machines.Contains(master))
            except->SetValue(machines.empty() ? master : machines + "," + master);
    });
}

}
