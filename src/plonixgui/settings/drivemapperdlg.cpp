#include "settings/drivemapperdlg.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>

#include <plonix/processnames.h>
#include <wx/wxpbutton.h>
#include <wx/wxpchecklistbox.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/mount.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "settings/optionform.h"
#include "settings/productlistbox.h"

namespace plonix {

DriveMapperDlg::DriveMapperDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("Mapped Drive Wizard"), "DriveMapperDlg", /*modal=*/true)
{
    auto* const grid = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/3, /*hgap=*/3);
    grid->AddGrowableCol(1);
    const auto addText = [&](const wxString& label, const char* option, long style = 0) {
        auto* const text =
            new wxpTextCtrl(this, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, style);
        text->Bind(wxEVT_TEXT, [this, option](wxCommandEvent& event) {
            event.Skip();
            m_Edited[option] = FromWx(event.GetString());
        });
        grid->Add(NewStatic(label), wxSizerFlags().CentreVertical());
        grid->Add(text, wxSizerFlags().Expand());
        return text;
    };
    m_Resources = addText(_("Resources"), p_Resources);
    addText(_("Username"), p_Username);
    addText(_("Password"), p_Password, wxTE_PASSWORD);

    m_Products = new ProductListBox(this, p_Resources, /*showHidden=*/false);
    m_Engines = new wxpCheckListBox(this, wxID_ANY);
    std::multimap<String, UID, String::ciless> engines;
    for (const auto& [id, engine] : EngineList::GetAllEngines()) {
        if (engine->Online())
            engines.emplace(engine->Name(), id);
    }
    for (const auto& [name, id] : engines) {
        m_Engines->Append(ToWx(name));
        m_EngineIDs.push_back(id);
    }
    m_Products->CheckAll();
    m_Engines->CheckAll();

    wxBoxSizer* const sizer = StartControls();
    sizer->Add(NewStaticLine(_("Resource Parameters")), wxSizerFlags().Expand().Border(wxALL, 10));
    sizer->Add(grid, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, 15));
    auto* const lists = new wxBoxSizer(wxHORIZONTAL);
    lists->Add(AddColumn(_("Products"), m_Products), wxSizerFlags(1).Expand());
    lists->AddSpacer(10);
    lists->Add(AddColumn(_("Engines"), m_Engines), wxSizerFlags(1).Expand());
    sizer->Add(lists, wxSizerFlags(1).Expand().Border(wxALL, 10));
    auto* const buttons = new wxBoxSizer(wxHORIZONTAL);
    auto* const detect = new wxpButton(this, wxID_ANY, _("Detect Mapped Drives"));
    detect->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { DetectShares(); });
    buttons->Add(detect, wxSizerFlags().CentreVertical().Border());
    AddButtons(buttons);
    sizer->Add(buttons, wxSizerFlags().Expand());
    sizer->SetMinSize(580, 450);
}

bool DriveMapperDlg::Validate()
{
    bool anyEngine = false;
    for (unsigned i = 0; i < m_Engines->GetCount(); i++)
        anyEngine |= m_Engines->IsChecked(i);
    if (!m_Edited.empty() && (!anyEngine || m_Products->GetChecked().empty())) {
        wxMessageBox(_("Please check the Products and the Engines that need these resources."),
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK, this);
        return false;
    }
    return ConfirmConnected(this);
}

wxSizer* DriveMapperDlg::AddColumn(const wxString& heading, wxpCheckListBox* list)
{
    auto* const buttons = new wxBoxSizer(wxHORIZONTAL);
    const auto add = [&](const wxString& label, void (wxpCheckListBox::*check)()) {
        auto* const button = new wxpButton(this, wxID_ANY, label);
        button->Bind(wxEVT_BUTTON, [list, check](wxCommandEvent&) {
            (list->*check)();
            list->wxWindow::Refresh();
        });
        buttons->Add(button, wxSizerFlags(1).Border(wxLEFT | wxRIGHT));
    };
    add(_("None"), &wxpCheckListBox::CheckNone);
    add(_("All"), &wxpCheckListBox::CheckAll);

    auto* const column = new wxBoxSizer(wxVERTICAL);
    column->Add(NewStaticLine(heading), wxSizerFlags().Expand());
    column->Add(list, wxSizerFlags(1).Expand().Border());
    column->Add(buttons, wxSizerFlags().Expand());
    return column;
}

void DriveMapperDlg::DetectShares()
{
    String resources;
    for (const MountedShare& mounted : GetMountedShares())
        AppendSeparated(resources, " ; ", mounted.directory + " = " + mounted.share);
    if (resources != FromWx(m_Resources->GetValue())) // otherwise it is no edit
        m_Resources->SetValue(ToWx(resources));
}

void DriveMapperDlg::SendAll() const
{
    if (m_Edited.empty())
        return;
    for (const UID& product : m_Products->GetChecked()) {
        // Engines with equal options share a message.
        map<OptionMap, set<UID>> engines;
        for (unsigned i = 0; i < m_Engines->GetCount(); i++) {
            const auto engine = EngineList::FindEngine(m_EngineIDs[i]);
            if (!engine || !m_Engines->IsChecked(i))
                continue;
            OptionMap options = engine->GetLatestOptions()[product];
            for (const auto& [name, value] : m_Edited)
                options[name] = value;
            engines[options].insert(engine->ID());
        }
        for (const auto& [options, ids] : engines)
            EngineList::SendOptions(ids, product, options);
    }
}

}
