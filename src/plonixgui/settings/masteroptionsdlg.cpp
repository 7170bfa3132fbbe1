#include "settings/masteroptionsdlg.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <wx/wxpnotebook.h>
#include <zelk/optionsfile.h>

#include "settings/masterpages.h"

namespace plonix {
namespace {

constexpr const char* o_MasterOptionsDlg = "MasterOptionsDlg";
constexpr const char* o_ActiveTab = "ActiveTab";

template <class Page>
void AddPage(wxpNotebook& book, Page*& page, const wxString& title, const wxString& help)
{
    page = new Page(&book);
    book.AddPage(page, title);
    book.SetPageToolTip(book.GetPageCount() - 1, help);
}

}

MasterOptionsDlg::MasterOptionsDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("Master Options"), o_MasterOptionsDlg, /*modal=*/true)
{
    auto* const book = new wxpNotebook(this);
    AddPage(*book, m_Distribution, _("Distribution"),
            _("General options that control the Master distribution and general settings"));
    AddPage(*book, m_Products, _("Product Settings"),
            _("Product specific options for the Master operation of sending work, and the Engine "
              "defaults for the products"));
    AddPage(*book, m_Restrictions, _("Restrictions"),
            _("Add restrictions on what features are availble for normal users"));
    AddPage(*book, m_Translations, _("Path Translations"),
            _("Set up translations that allow you to render the same file on multiple operating "
              "systems"));
    AddPage(*book, m_CreatorLimits, _("Creator Job Limits"),
            _("Limit the amount of resources available based on the Job creator"));
    AddPage(*book, m_Pools, _("Pools"), _("Set up staggering and work limiting for pools"));

    OptionsFile& options = PlonixApp::GetOptions();
    const int page = options.GetValue(o_MasterOptionsDlg, o_ActiveTab, 0);
    if (page >= 0 && page < static_cast<int>(book->GetPageCount()))
        book->SetSelection(page);
    book->Bind(wxEVT_AUINOTEBOOK_PAGE_CHANGED, [book](wxAuiNotebookEvent& event) {
        event.Skip();
        PlonixApp::GetOptions().SetValue(o_MasterOptionsDlg, o_ActiveTab, book->GetSelection());
    });

    wxBoxSizer* const sizer = StartControls();
    sizer->Add(book, wxSizerFlags(1).Expand().Border());
    sizer->SetMinSize(900, 600);
    AddButtons(sizer);
}

bool MasterOptionsDlg::Validate()
{
    vector<wxString> unusable = m_Distribution->GetUnusable();
    for (const vector<wxString>& others : {m_Products->GetUnusable(), m_Pools->GetUnusable()})
        unusable.insert(unusable.end(), others.begin(), others.end());
    return ConfirmConnected(this) && ConfirmUnusable(this, unusable);
}

void MasterOptionsDlg::SendOptions()
{
    const auto distribution = SetMasterOptionsMsg::Create();
    distribution->m_Section = o_Distribution;
    m_Distribution->GetChanges(distribution->m_Values);
    m_CreatorLimits->GetChanges(distribution->m_Values);
    if (!distribution->m_Values.empty())
        Messenger::Send(distribution);
    m_Products->Send();
    m_Restrictions->Send();
    m_Translations->Send();
    m_Pools->Send();
}

}
