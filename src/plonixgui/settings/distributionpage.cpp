#include <algorithm>

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/distributionoptions.h>
#include <plonix/messenger.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "farm/mastersettings.h"
#include "settings/masterpages.h"

namespace plonix {
namespace {

bool IsNumber(const String& text)
{
    const std::string_view digits(text);
    return !digits.empty() && digits.front() != '.' && std::ranges::count(digits, '.') <= 1
        && digits.find_first_not_of("0123456789.") == std::string_view::npos;
}

/// The master's options, with the defaults of those that it has not sent.
OptionMap GetMasterOptions()
{
    OptionMap options = MasterSettings::Distribution();
    options.merge(DistributionOptions().ForClients());
    return options;
}

wxpTextCtrl* NewNumber(wxWindow* parent, const String& value)
{
    return new wxpTextCtrl(parent, wxID_ANY, ToWx(value), wxDefaultPosition, wxSize(70, -1),
                           wxTE_RICH2);
}

String ReadText(const wxpTextCtrl* text)
{
    return FromWx(text->GetValue()).Trim();
}

}

DistributionPage::DistributionPage(wxWindow* parent)
    : wxpScrolledWindow(parent),
      m_Current(GetMasterOptions()),
      m_Form(this)
{
    SetScrollRate(0, 10);
    AddChoice("FIFO", _("If work priority is the same"),
              _("How to handle jobs that would have identical priority"),
              {_("Round-Robin"), _("First In, First Out")});
    AddFinishedJobs();
    AddCheckBox("ArchiveOnDelete", _("Archive Jobs on Delete"),
                _("Request that the master keep an archived copy of deleted jobs to be able to "
                  "restore them later"));
    m_Form.AddText(_("Archive Folder"), Current("ArchiveFolder"), Store("ArchiveFolder"));
    AddCheckBox("AllowDynamicPackSize", _("Allow Variable Packet Size"),
                _("Enable the variable packet size option, which uses the Engine priority to scale "
                  "the packet size"));
    AddNumber("GlobalPriorityBoost", _("Global Priority Boost"),
              _("Set a number of work units to get a priority boost for new jobs which applies "
                "globally to all jobs of all products"));
    AddCheckBox("AllowJobFailureDeleteReset", _("When a Job is deleted, reset Job failure count"),
                _("When enabled, the Master will automatically reset Job failure counts when a job "
                  "is deleted."));
    AddNumber(
        "MaxJobFailures", _("Maximum times an Engine can fail on a Job"),
        _("Maximum number of times a single Job can fail on a single Engine before the Master "
          "won't try to send work from that Job to that Engine anymore (until you reset the "
          "failure counts)"));
    AddNumber("MaxTypeFailures", _("Maximum times an Engine can fail on a Product"),
              _("Maximum number of Jobs that a single Engine can fail on from a single Product "
                "before the Master won't try to send work from any Job of that Product to that "
                "Engine anymore (until you reset the failure counts)"));
    AddNumber("MaxTotalJobFailures", _("Maximum times a Job can fail"),
              _("Maximum number of times a single Job can fail (on any Engines) before the Master "
                "won't try to send work from that Job to any Engine anymore (until you reset the "
                "failure counts)"));
    AddChoice("PackEngine", _("Pack Engine"),
              _("Whether an Engine gets as much work as possible before the next Engine gets any"),
              {_("Send no more than one work at a time"),
               _("Send as many workers as the Engine can take")});
    AddFewerCores();
    AddNumber("StartWorkTimeout", _("Requeue work if it fails to start in (seconds)"),
              _("Set the timeout period for an Engine to start work that has been assigned to it"));
    AddNumber(
        "LostWorkTimeout", _("Requeue work on disconnected Engine after (seconds)"),
        _("Set the timeout period for considering work as 'lost' and needing to be requeued in "
          "case of an unexpected Engine disconnect"));
    AddNumber("DistributeFrequency", _("Try to distribute work every (seconds)"),
              _("How often the Master tries to send out work to the Engines"));
    AddNumber("OutputFileCleanup", _("Output File Cleanup (days)"),
              _("Set how long to keep output file log files available"));
    AddCheckBox(
        "UseWholeSystem", _("Allow 'Whole System' pool"),
        _("Allow you to disable the 'Whole System' pool, so that Jobs that are not assigned "
          "to a specific existing pool will not run"));
    AddCheckBox("PriorityZeroIsPaused", _("Priority 0 is Paused"),
                _("Option to have the Master not send work from any job that has a priority value "
                  "of 0"));
    AddChoice("IgnorePoolPriority", _("Pool Priority"),
              _("Whether the pool priorities of Engines matter, or pools are simple groups of "
                "machines"),
              {_("Allow Engines to prioritize their pools"),
               _("Always use the job priority only, ignoring pool priority")});
    AddCheckBox("ResetCreationTime", _("Master resets Job creation time"),
                _("When checked, the Master will always update the Job 'Created' time based on its "
                  "own processing and ignore any supplied value for the Created time"));
    AddStagger(_("Global Stagger Start"),
               _("Enable a global stagger start for all jobs of all products on all engines"),
               _("Disable work staggering"), "GlobalStaggerCount", "GlobalStaggerDelay");
    AddStagger(_("Wake-On-Lan Thread"),
               _("Configure how the Master tries to wake sleeping engines if needed for work"),
               _("Disable Wake-On-Lan Thread"), "WOLStaggerCount", "WOLStaggerDelay");
    AddNumber("MinOnlineEngines", _("Minimum Idle Engines"),
              _("Configure the minimum number of available engines allowed when putting engines to "
                "sleep if they are idle"));
    AddMirrors();
    AddChoice("CreatorMode", _("Default Creator String"),
              _("Options for how the default Creator string is generated"),
              {_("Current User Name"), _("Local Machine Name"), _("User@Machine")});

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

String DistributionPage::Current(const char* key) const
{
    const auto found = m_Current.find(key);
    return found == m_Current.end() ? String() : found->second;
}

OptionForm::Store DistributionPage::Store(const char* key)
{
    return [this, key](const String& value) { m_Changes[key] = value; };
}

OptionForm::Store DistributionPage::StoreNumber(const char* key)
{
    return [this, key](String value) {
        if (IsNumber(value.Trim()))
            m_Changes[key] = value;
    };
}

wxpCheckBox* DistributionPage::AddCheckBox(const char* key, const wxString& label,
                                           const wxString& help)
{
    wxpCheckBox* const box =
        m_Form.AddCheckBox(label, Current(key).Bool(), [this, key](const String& value) {
            m_Changes[key] = value == "1" ? k_Yes : k_No;
        });
    box->SetToolTip(help);
    return box;
}

void DistributionPage::AddNumber(const char* key, const wxString& label, const wxString& help)
{
    m_Form.AddText(label, Current(key), StoreNumber(key))->SetToolTip(help);
}

/// Two entries stand for a switch.
void DistributionPage::AddChoice(const char* key, const wxString& label, const wxString& help,
                                 const vector<wxString>& entries)
{
    const bool isSwitch = entries.size() == 2;
    const int selected = isSwitch ? Current(key).Bool() : Current(key).Int();
    m_Form
        .AddChoice(label, entries, selected,
                   [this, key, isSwitch](const String& value) {
                       m_Changes[key] = !isSwitch ? value : value == "1" ? k_Yes : k_No;
                   })
        ->SetToolTip(help);
}

/// The current master stays an exception, so that it can become a mirror when another one takes over.
void DistributionPage::AddMirrors()
{
    wxpCheckBox* const allow = AddCheckBox(
        "AllowMirrors", _("Allow Mirrors"),
        _("When checked, the Master will allow redundant mirror masters to connect and clone "
          "the data."));
    wxpTextCtrl* const except =
        m_Form.AddText(_("Except Mirrors"), Current("ExceptMirrors"), Store("ExceptMirrors"));
    except->SetToolTip(_("If 'Allow Mirrors' is unchecked, you can provide a comma separated list "
                         "of exceptions: machines that are still allowed to mirror the master "
                         "anyway"));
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

void DistributionPage::AddFinishedJobs()
{
    enum { k_Keep, k_Delete, k_DeleteLater };

    wxpChoice* const choice =
        NewChoice(this,
                  {_("Leave the Job in the system"), _("Delete the Job immediately"),
                   _("Delete the Job after")});
    choice->SetToolTip(_("What happens when a job finishes"));
    const int after = Current("DeleteAfter").Int();
    choice->SetSelection(!Current("AutoDelete").Bool() ? k_Keep
                             : after < 1               ? k_Delete
                                                       : k_DeleteLater);
    auto* const hours = NewNumber(this, Current("DeleteAfter"));
    const auto update = [choice, hours] { hours->Enable(choice->GetSelection() == k_DeleteLater); };
    choice->Bind(wxEVT_COMBOBOX, [update](wxCommandEvent&) { update(); });
    update();

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(choice, wxSizerFlags(1));
    row->Add(hours);
    row->Add(new wxpStaticText(this, wxID_ANY, _("hours")),
             wxSizerFlags().CentreVertical().Border(wxLEFT));
    m_Form.Add(_("When a Job finishes"), row);
    m_Form.Watch([choice] { return String(choice->GetSelection() == k_Keep ? k_No : k_Yes); },
                 Store("AutoDelete"));
    m_Form.Watch(
        [this, choice, hours] {
            switch (choice->GetSelection()) {
            case k_Keep: return Current("DeleteAfter"); // does not matter
            case k_Delete: return String("0");
            default: return ReadText(hours);
            }
        },
        [this, choice](const String& value) {
            // A mistyped time must not delete the jobs at once.
            if (IsNumber(value))
                m_Changes["DeleteAfter"] = value;
            else
                m_Changes.erase("AutoDelete");
        });
}

void DistributionPage::AddFewerCores()
{
    const bool fewer = Current("AllowFewerCPUs").Bool();
    m_Form
        .AddChoice(_("If fewer CPUs are available than requested"),
                   {_("Do not start Work"), _("Start Work with available CPUs"),
                    _("Start Work with requested CPUs")},
                   !fewer                                 ? 0
                       : Current("OverloadEngine").Bool() ? 2
                                                          : 1,
                   [this](const String& value) {
                       m_Changes["AllowFewerCPUs"] = value == "0" ? k_No : k_Yes;
                       if (value != "0")
                           m_Changes["OverloadEngine"] = value == "2" ? k_Yes : k_No;
                   })
        ->SetToolTip(_("Options for what to do when an engine has fewer cores available than "
                       "requested by the work"));
}

void DistributionPage::AddStagger(const wxString& label, const wxString& help, const wxString& off,
                                  const char* count, const char* delay)
{
    wxpChoice* const choice = NewChoice(this, {off, _("Start no more than")});
    choice->SetSelection(Current(count).Int() > 0);
    choice->SetToolTip(help);
    auto* const counts = NewNumber(this, Current(count));
    auto* const delays = NewNumber(this, Current(delay));
    const auto update = [=] {
        for (wxpTextCtrl* const box : {counts, delays})
            box->Enable(choice->GetSelection() == 1);
    };
    choice->Bind(wxEVT_COMBOBOX, [update](wxCommandEvent&) { update(); });
    update();

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(choice, wxSizerFlags(1));
    row->Add(counts);
    row->Add(new wxpStaticText(this, wxID_ANY, _("every")),
             wxSizerFlags().CentreVertical().Border(wxLEFT | wxRIGHT));
    row->Add(delays);
    row->Add(new wxpStaticText(this, wxID_ANY, _("seconds")),
             wxSizerFlags().CentreVertical().Border(wxLEFT));
    m_Form.Add(label, row);
    for (const auto& [key, box] : {std::pair(count, counts), std::pair(delay, delays)}) {
        m_Form.Watch(
            [choice, box = box] {
                return choice->GetSelection() == 1 ? ReadText(box) : String("0");
            },
            StoreNumber(key));
    }
}

}
