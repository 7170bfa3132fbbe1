#include "settings/startupoptions.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/components.h>
#include <plonix/messenger.h>
#include <plonix/settingmessages.h>

#include "farm/components.h"
#include "farm/mastersettings.h"

namespace plonix {
namespace {

/// What the master has last sent.
map<int, int> GetCurrentStartup()
{
    const auto current = LocalComponents::GetMasterRequest();
    return (current ? current : MasterDefaultStartupMsg::Create())->m_Startup;
}

}

void AddStartupChoice(OptionForm& form, const wxString& label, int value, bool useDefault,
                      std::function<void(int value)> store)
{
    vector<wxString> entries{_("Do not start it"), _("Start and stop it with PlonixGui"),
                             _("Start it to run until you log out")};
    if (useDefault)
        entries.insert(entries.begin(), _("Use system default"));
    const int offset = useDefault ? 1 : 0;
    form.AddChoice(label, entries, value + offset,
                   [offset, store](const String& selected) { store(selected.Int() - offset); });
}

StartupOptions::StartupOptions(wxWindow* parent)
    : wxPlonixDlg(parent, _("Machine Startup Options"), "StartupOptions", /*modal=*/true),
      m_Form(this)
{
    map<int, int> startup = GetCurrentStartup();
    const auto add = [&, this](const wxString& label, int component) {
        AddStartupChoice(m_Form, label, startup[component], /*useDefault=*/false,
                         [this, component](int value) { m_Changes[component] = value; });
    };
    if (!IsRestricted("Core Process Control")) {
        add(_("Start the Engine on startup"), Components::k_Engine);
        add(_("Start the Master on startup"), Components::k_Master);
    }
    add(_("Start Ramparo on startup"), Components::k_Ramparo);
    add(_("Start Vivizu on startup"), Components::k_Vivizu);
    add(_("Start Vistoral on startup"), Components::k_Vistoral);

    wxBoxSizer* const sizer = StartControls();
    sizer->Add(m_Form.GetSizer(), wxSizerFlags(1).Expand().Border());
    AddButtons(sizer);
}

void StartupOptions::SendChanges()
{
    m_Form.Save();
    if (m_Changes.empty())
        return;
    // The receiver adds its own defaults for the engine and the master if they are missing.
    const auto message = MasterDefaultStartupMsg::Create();
    message->m_Startup = m_Changes;
    message->m_Startup.merge(GetCurrentStartup());
    Messenger::Send(message);
}

}
