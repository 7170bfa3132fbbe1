#include <memory>
#include <optional>

#include <wx/menu.h>
#include <wx/sizer.h>
#include <wx/translation.h>
#include <wx/weakref.h>

#include <wx/wxplonixdlg.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "lists/listctrlbase.h"
#include "menus/listmenus.h"

namespace plonix {
namespace {

enum Choice {
    k_FarLeft = 1,
    k_Left,
    k_Right,
    k_FarRight,
    k_Remove,
    k_RestoreDefaults,
    k_AddCustom,
    k_FirstType = 1000, ///< Shows or hides a column of a type.
    k_FirstCustom = 2000 ///< Removes a custom column.
};

class CustomColumnDlg : public wxPlonixDlg {
public:
    explicit CustomColumnDlg(wxWindow* parent)
        : wxPlonixDlg(parent, _("Custom Column"), "CustomColumn", /*modal=*/true)
    {
        wxBoxSizer* const sizer = StartControls();
        sizer->Add(
            NewStatic(_("Format the output display of this column using an input string with\n"
                        "the syntax: \"$(ParameterName)\".  The entire $() sequence is "
                        "replaced\nwith the current Job Object's value for the parameter "
                        "name.\n")),
            wxSizerFlags().Border(wxALL, 8));
        m_Name = AddRow(*sizer, _("Customized Column Name:"), _("Custom"));
        m_Template = AddRow(*sizer, _("Command:"), {});
        AddButtons(sizer);
    }

    String GetTitleText() const { return FromWx(m_Name->GetValue()); }
    String GetTemplate() const { return FromWx(m_Template->GetValue()); }

private:
    wxpTextCtrl* AddRow(wxBoxSizer& sizer, const wxString& label, const wxString& value)
    {
        auto* const row = new wxBoxSizer(wxHORIZONTAL);
        row->Add(NewStatic(label), wxSizerFlags().CenterVertical().Border(wxRIGHT, 8));
        auto* const box = new wxpTextCtrl(this, wxID_ANY, value);
        box->SetMinSize({180, -1});
        row->Add(box, wxSizerFlags(1));
        sizer.Add(row, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxBOTTOM, 8));
        return box;
    }

    wxpTextCtrl* m_Name;
    wxpTextCtrl* m_Template;
};

void AppendMoves(wxMenu& menu, const ListCtrlBase& list, int column)
{
    const bool isFirst = column == 0;
    const bool isLast = column == list.GetColumnCount() - 1;
    menu.Append(k_FarLeft, _("|<<    (Move Far Left)"))->Enable(!isFirst);
    menu.Append(k_Left, _("  <      (Move Left)"))->Enable(!isFirst);
    menu.Append(k_Right, _("  >      (Move Right)"))->Enable(!isLast);
    menu.Append(k_FarRight, _(">>|    (Move Far Right)"))->Enable(!isLast);
    menu.Append(k_Remove, _("Remove"))->Enable(list.GetColumnCount() > 1);
}

void AppendCustomColumns(wxMenu& menu, const ListCtrlBase& list)
{
    auto submenu = std::make_unique<wxMenu>();
    submenu->Append(k_AddCustom, _("Add New Custom..."));
    submenu->AppendSeparator();
    for (int column = 0; column < list.GetColumnCount(); column++) {
        if (list.GetColumnType(column) != k_CustomColumn)
            continue;
        const wxString label = wxControl::EscapeMnemonics(ToWx(list.GetColumnName(column)));
        wxMenuItem* const item = submenu->AppendCheckItem(k_FirstCustom + column, label);
        item->Check();
        item->Enable(list.GetColumnCount() > 1);
    }
    menu.AppendSubMenu(submenu.release(), _("Custom Columns"));
}

void AppendTypes(wxMenu& menu, const ListCtrlBase& list)
{
    for (const ColumnType& type : list.GetColumnTypes()) {
        const bool isShown = list.FindColumnByType(type.type) >= 0;
        wxMenuItem* const item =
            menu.AppendCheckItem(k_FirstType + type.type, wxGetTranslation(type.menuLabel));
        item->Check(isShown);
        item->Enable(!isShown || list.GetColumnCount() > 1);
    }
}

void ToggleType(ListCtrlBase& list, int column, int type)
{
    if (const int shown = list.FindColumnByType(type); shown >= 0)
        return list.RemoveColumn(shown);
    const vector<ColumnType> types = list.GetColumnTypes();
    const auto found = std::ranges::find(types, type, &ColumnType::type);
    list.InsertColumn(column, type, FromWx(wxGetTranslation(found->title)));
}

void AddCustomColumn(const wxWeakRef<ListCtrlBase>& list, int column)
{
    CustomColumnDlg dialog(wxPlonixFrame::s_Frame);
    const bool accepted = dialog.ShowModal() == wxID_OK;
    if (accepted && list && !dialog.GetTitleText().Empty() && !dialog.GetTemplate().Empty())
        list->InsertColumn(column, k_CustomColumn, dialog.GetTitleText(), dialog.GetTemplate());
}

void Apply(const wxWeakRef<ListCtrlBase>& list, int column, int choice)
{
    const int count = list->GetColumnCount();
    switch (choice) {
    case k_FarLeft: return list->MoveColumn(column, -column);
    case k_Left: return list->MoveColumn(column, -1);
    case k_Right: return list->MoveColumn(column, 1);
    case k_FarRight: return list->MoveColumn(column, count - column);
    case k_Remove: return list->RemoveColumn(column);
    case k_RestoreDefaults: return list->SetDefaultColumns();
    case k_AddCustom: return AddCustomColumn(list, column);
    }
    if (choice >= k_FirstCustom)
        list->RemoveColumn(choice - k_FirstCustom);
    else if (choice >= k_FirstType)
        ToggleType(*list, column, choice - k_FirstType);
}

}

void ShowColumnMenu(ListCtrlBase& list, int column)
{
    if (column < 0)
        return;

    wxMenu menu;
    const wxString label = wxControl::EscapeMnemonics(ToWx(list.GetColumnName(column)));
    menu.Append(wxID_ANY, "   " + label)->Enable(false);
    menu.AppendSeparator();
    AppendMoves(menu, list, column);
    menu.AppendSeparator();
    menu.AppendSeparator();
    menu.Append(wxID_ANY, _("   Available Columns"))->Enable(false);
    menu.AppendSeparator();
    if (list.AllowsCustomColumns())
        AppendCustomColumns(menu, list);
    AppendTypes(menu, list);
    menu.AppendSeparator();
    menu.Append(k_RestoreDefaults, _("Restore Defaults"));

    // Messages are handled while the menu is open, so the list can close.
    const wxWeakRef<ListCtrlBase> target(&list);
    const int choice = wxPlonixFrame::s_Frame->GetPopupMenuSelectionFromUser(menu);
    if (choice != wxID_NONE && target && column < target->GetColumnCount())
        Apply(target, column, choice);
}

}
