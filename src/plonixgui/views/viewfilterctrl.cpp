#include "views/viewfilterctrl.h"

#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <wx/wxpchoice.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

namespace plonix {

namespace {

constexpr int k_TextID = 13401;
constexpr int k_TypeID = 13402;

}

ViewFilterCtrl::ViewFilterCtrl(wxWindow* parent, const ViewFilter& filter, const String& section,
                               Changed changed)
    : wxExpandablePanel(parent, wxHORIZONTAL),
      m_Changed(std::move(changed))
{
    const wxWindowUpdateLocker freeze(this);
    m_OptionSection = section;
    m_OptionKey = "Expand Filter";
    SetClosedLabel("Click to filter what is shown in this view");
    SetOpenLabel("Apply Filter:");
    CreateInfrastructure("Filter the view contents", /*withButton=*/!section.Empty());
    AddControls(filter);
    Layout();
    Expand();

    const auto notify = [this](wxCommandEvent&) { m_Changed(*this); };
    m_Text->Bind(wxEVT_TEXT, notify);
    m_Type->Bind(wxEVT_COMBOBOX, notify);
    Bind(
        wxEVT_BUTTON,
        [this](wxCommandEvent& event) {
            OnExpand(event);
            if (IsExpanded())
                m_Text->SetFocus();
            else
                Navigate(); // a window without a focus would ignore the keys of its menus
            m_Changed(*this);
        },
        k_ExpandID);
}

void ViewFilterCtrl::AddControls(const ViewFilter& filter)
{
    m_Text = new wxpTextCtrl(this, k_TextID, ToWx(filter.Text()), wxDefaultPosition, wxDefaultSize,
                             wxTE_RICH);
    m_Text->EmptyWithEscape();
    m_Text->SetToolTip(
        "Type to search by name. Each word you type must be found.\n"
        "\tfoo bar\t\tfinds items with both 'foo' and 'bar' in the name\n"
        "\tfoo !bar\tfinds items with 'foo' but not 'bar'\n"
        "To search other parameters, type the name and a colon then the term(s) you want to find "
        "in "
        "that parameter value.\n"
        "\tcreator: foo\tfinds items with 'foo' in the creator\n"
        "You can also use <, <=, >, >= and similar to do greater than or less than filtering on a "
        "paremeter.\n"
        "\tpriority > 75\tfinds items with priority above 75");

    wxArrayString types;
    for (const char* const type :
         {"All By Parameter", "Filter Engines By Work", "Filter Work By Engine"})
        types.Add(type);
    m_Type = new wxpChoice(this, k_TypeID, wxDefaultPosition, wxDefaultSize, types);
    m_Type->SetSelection(filter.GetType());
    m_Type->SetToolTip(
        "When showing the work or engine lists, these options let you select how you want the "
        "filter applied.\n"
        "\t- Apply by parameter name for all lists\n"
        "\t- Engine items are filtered by whether any work running on them passes\n"
        "\t- Work items are filtered by whether the engine they are running on passes\n");

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(m_Text, wxSizerFlags(1).CentreVertical());
    row->AddSpacer(5);
    row->Add(m_Type, wxSizerFlags().CentreVertical());
    ExpandableSizer()->Add(row, wxSizerFlags(1).Expand());
}

ViewFilter ViewFilterCtrl::GetFilter() const
{
    return ViewFilter(FromWx(m_Text->GetValue()),
                      static_cast<ViewFilter::Type>(std::max(m_Type->GetSelection(), 0)));
}

}
