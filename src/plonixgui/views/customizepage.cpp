#include "views/customizepage.h"

#include <array>
#include <utility>

#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpgettextfromuser.h>
#include <wx/wxpscrolledwindow.h>
#include <wx/wxpstaticbox.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "farm/mastersettings.h"
#include "views/viewfilterctrl.h"
#include "views/viewmanager.h"

namespace plonix {

namespace {

constexpr int k_FirstPreset = 2; // after the prompt and an empty entry

/// Buttons are clicked with functions, because each belongs to one view.
wxpButton* NewButton(wxWindow* parent, const wxString& label, std::function<void()> onClick)
{
    auto* const button = new wxpButton(parent, wxID_ANY, label);
    button->Bind(wxEVT_BUTTON, [onClick](wxCommandEvent&) { onClick(); });
    return button;
}

}

CustomizePage::CustomizePage(wxWindow* parent, ViewManager& views)
    : wxpPanel(parent),
      m_Views(views)
{
    SetBGColor(ColorName::WindowBG);
    SetSizer(new wxBoxSizer(wxVERTICAL));
    Rebuild();
    Bind(wxEVT_IDLE, &CustomizePage::OnIdle, this);
}

void CustomizePage::Rebuild()
{
    const wxWindowUpdateLocker freeze(this);
    const bool hadFocus = IsDescendant(FindFocus());
    if (m_Rows)
        m_ScrollTo = m_Rows->GetViewStart(); // later, because the new rows have no size yet
    GetSizer()->Clear(/*delete_windows=*/true);
    GetSizer()->Add(BuildTopRow(), wxSizerFlags().Expand().Border(wxALL, 10));
    m_Rows = BuildRows();
    GetSizer()->Add(m_Rows, wxSizerFlags(1).Expand().Border(wxLEFT | wxBOTTOM, 10));
    Layout();
    if (hadFocus)
        SetFocus();
}

void CustomizePage::OnIdle(wxIdleEvent& event)
{
    event.Skip();
    if (m_SavePreset->Show(IsAdministratorMode()))
        Layout();
    // The vertical scroll bar appears after the layout and takes a part of the width.
    if (m_Rows->GetVirtualSize() != m_Rows->GetBestVirtualSize())
        m_Rows->FitInside();
    if (m_ScrollTo != wxPoint())
        m_Rows->Scroll(std::exchange(m_ScrollTo, {}));
}

wxSizer* CustomizePage::BuildTopRow()
{
    auto* const row = new wxpStaticBoxSizer(wxHORIZONTAL, this);
    wxStaticBox* const box = row->GetStaticBox();
    const wxSizerFlags flags = wxSizerFlags().CentreVertical().Border();
    row->Add(NewButton(box, _("Add a new view"), [this] { m_Views.AddView(); }), flags);
    row->AddStretchSpacer();

    wxArrayString presets;
    presets.Add(_("Select a Preset"));
    presets.Add("");
    for (const String& name : m_Views.GetPresets().Names())
        presets.Add(ToWx(name));
    auto* const choice = new wxpChoice(box, wxID_ANY, wxDefaultPosition, wxDefaultSize, presets);
    choice->SetSelection(0);
    choice->Bind(wxEVT_COMBOBOX, [this, choice](wxCommandEvent&) { ChoosePreset(*choice); });
    row->Add(choice, flags);

    row->AddSpacer(10);
    m_SavePreset = NewButton(box, _("Save Preset"), [this] { SavePreset(); });
    row->Add(m_SavePreset, flags);
    row->AddStretchSpacer();
    row->Add(NewButton(box, _("Reset to default"), [this] { ResetViews(); }), flags);
    return row;
}

void CustomizePage::ResetViews()
{
    const wxString question =
        _("This replaces all your views, with their filters, by the default ones.");
    if (wxConfirmDlg(this, question, "ResetViews", /*withCancel=*/true).Confirm())
        m_Views.RestoreDefaultViews();
}

/// The arrow keys choose a preset too, perhaps by mistake.
void CustomizePage::ChoosePreset(wxpChoice& choice)
{
    if (choice.GetSelection() < k_FirstPreset)
        return;
    const wxString name = choice.GetStringSelection();
    choice.SetSelection(0);
    const wxString question = wxString::Format(
        _("This replaces all your views, with their filters, by the preset \"%s\"."), name);
    if (wxConfirmDlg(this, question, "ApplyPreset", /*withCancel=*/true).Confirm())
        m_Views.ApplyPreset(FromWx(name));
}

void CustomizePage::SavePreset()
{
    const wxString name =
        wxpGetTextFromUser(_("Please supply a name for this preset"), _("Save Preset"));
    if (!name.empty())
        m_Views.SavePreset(FromWx(name));
}

wxScrolledWindow* CustomizePage::BuildRows()
{
    auto* const window = new wxpScrolledWindow(this, wxID_ANY, wxDefaultPosition, wxDefaultSize,
                                               wxTAB_TRAVERSAL, "scrolledWindow");
    window->SetScrollRate(10, 10);
    auto* const rows = new wxBoxSizer(wxVERTICAL);
    for (size_t i = 0; i < m_Views.GetViews().size(); ++i) {
        if (i > 0)
            rows->AddSpacer(15);
        rows->Add(BuildRow(window, i), wxSizerFlags().Expand().Border(wxRIGHT, 10));
    }
    window->SetSizer(rows);
    return window;
}

wxSizer* CustomizePage::BuildRow(wxWindow* parent, size_t index)
{
    const View& view = *m_Views.GetViews()[index];
    auto* const group = new wxpStaticBoxSizer(wxVERTICAL, parent);
    wxStaticBox* const box = group->GetStaticBox();
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    const auto border = [](int direction, int width) {
        return wxSizerFlags().CentreVertical().Border(direction, width);
    };

    row->Add(new wxpStaticText(box, wxID_ANY, "View Name:"), border(wxRIGHT, 5));
    auto* const name = new wxpTextCtrl(box, wxID_ANY, ToWx(view.Name()));
    name->SetMinSize(wxSize(50, -1)); // so that the row fits beside the info pane
    name->Bind(wxEVT_TEXT, [this, index](wxCommandEvent& event) {
        m_Views.RenameView(index, FromWx(event.GetString()));
    });
    row->Add(name, wxSizerFlags(1).CentreVertical().Border(wxRIGHT, 15));

    row->Add(NewButton(box, _(" Move Up "),
                       [this, index] {
                           if (index > 0)
                               m_Views.MoveViewUp(index);
                       }),
             wxSizerFlags().CentreVertical());
    row->Add(NewButton(box, _("Move Down"),
                       [this, index] {
                           if (index + 1 < m_Views.GetViews().size())
                               m_Views.MoveViewUp(index + 1);
                       }),
             border(wxLEFT, 5));
    row->AddSpacer(15);
    row->Add(NewButton(box, _("Remove"), [this, index] { m_Views.RemoveView(index); }),
             wxSizerFlags().CentreVertical());
    group->Add(row, wxSizerFlags().Expand().Border());

    auto* const listRow = new wxBoxSizer(wxHORIZONTAL);
    listRow->Add(new wxpStaticText(box, wxID_ANY, "Show Lists:"), border(wxRIGHT, 10));
    struct ListBox {
        const char* label;
        View::Flag list;
        wxpCheckBox* control = nullptr;
    };
    auto lists = std::make_shared<std::array<ListBox, 3>>(std::array<ListBox, 3>{
        {{"Engines", View::Engines}, {"Jobs", View::Jobs}, {"Work", View::Work}}});
    for (ListBox& list : *lists) {
        list.control = new wxpCheckBox(box, wxID_ANY, list.label);
        list.control->SetValue(view.Has(list.list));
        list.control->Bind(wxEVT_CHECKBOX, [this, index, lists](wxCommandEvent&) {
            int shown = 0;
            for (const ListBox& other : *lists)
                shown |= other.control->GetValue() ? other.list : 0;
            m_Views.SetLists(index, shown);
        });
        listRow->Add(list.control, border(wxRIGHT, 10));
    }
    group->Add(listRow, wxSizerFlags().Border());

    const auto onFilter = [this, index](const ViewFilterCtrl& bar) {
        m_Views.SetMainFilter(index, bar.GetFilter());
    };
    group->Add(new ViewFilterCtrl(box, view.MainFilter(), /*section=*/String(), onFilter),
               wxSizerFlags().Expand().Border());
    return group;
}

}
