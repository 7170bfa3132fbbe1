#include "properties/propertygrid.h"

#include <algorithm>
#include <optional>
#include <utility>

#include <wx/dcclient.h>
#include <wx/intl.h>
#include <wx/menu.h>
#include <wx/renderer.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/engine.h>
#include <plonix/enginenames.h>
#include <plonix/groupvalues.h>
#include <plonix/job.h>
#include <plonix/plonixapp.h>
#include <plonix/product.h>
#include <plonix/secrets.h>
#include <wx/listfilter.h>
#include <wx/windowhelpers.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpdrawing.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

#include "farm/mastersettings.h"
#include "properties/propertydisplay.h"
#include "properties/propertyeditor.h"

namespace plonix {
namespace {

constexpr const char* o_Filter = "Filter";
constexpr const char* o_ShowAdvanced = "ShowAdvanced";
constexpr const char* o_ShowRaw = "ShowRaw";

constexpr int k_ValueColumn = 1;

wxFont HeadingFont(const wxFont& font)
{
    return font.Bold().Italic();
}

String GetVisibleValue(const PropertyGrid::Row& row)
{
    return row.value.Empty() || !IsSecret(*row.param) ? row.value : k_SecretMask;
}

/// An empty value looks like the first choice, or like a switch that is off.
String GetShownValue(const PropertyGrid::Row& row)
{
    if (!row.value.Empty())
        return row.param->FromDisplay(row.value); // a default can be the name of a choice
    switch (row.param->GetType()) {
    case Parameter::Choice: return row.param->GetChoice(row.display);
    case Parameter::Bool: return row.param->Bool_GetValue(false);
    default: return {};
    }
}

bool IsEnter(const wxKeyEvent& event)
{
    return event.GetKeyCode() == WXK_RETURN || event.GetKeyCode() == WXK_NUMPAD_ENTER;
}

}

wxDEFINE_EVENT(PROPERTY_CHANGED_EVENT, PropertyChangedEvent);

PropertyChangedEvent::PropertyChangedEvent(const String& name, const String& value, bool isEmptied)
    : wxEvent(0, PROPERTY_CHANGED_EVENT),
      m_Name(name),
      m_Value(value),
      m_IsEmptied(isEmptied)
{
    m_propagationLevel = wxEVENT_PROPAGATE_MAX;
}

PropertyGrid::PropertyGrid(wxWindow* parent, const String& name, long style)
    : wxDBTreeListCtrl(parent, wxID_ANY, style | k_NoHeader | k_SingleSelection,
                       /*extraHeight=*/25),
      m_OptionsSection(name),
      m_GridStyle(style),
      m_CellEditor(*this)
{
    SetBGColor(ColorName::WindowBGLighter);
    SetFGColor(ColorName::Text);
    // With the width of its columns, which follow that of the grid, each new dialog would be wider.
    SetMinSize(wxSize(50, 150));
    // UpdateColumns fits them to the window, so they never need a scroll bar.
    AddColumn(/*type=*/0, "Name", /*width=*/0, Align::Right);
    AddColumn(/*type=*/0, "Value", /*width=*/0);
    BuildFilterRow();

    // The width also changes when the scroll bar appears.
    GetBody()->Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
        event.Skip();
        CallAfter([this] { UpdateColumns(/*redraw=*/true); });
    });
    if (style & k_OutputDisplay) {
        Bind(wxEVT_LIST_ITEM_RIGHT_CLICK,
             [this](wxListEvent& event) { ShowContextMenu(event.GetIndex(), event.GetPoint()); });
    } else {
        Bind(wxEVT_LIST_ITEM_SELECTED, &PropertyGrid::OnSelected, this);
        GetBody()->Bind(wxEVT_SET_FOCUS, &PropertyGrid::OnFocus, this);
        GetBody()->Bind(wxEVT_KEY_DOWN, &PropertyGrid::OnKeyDown, this);
        GetBody()->Bind(wxEVT_CHAR_HOOK, &PropertyGrid::OnEnter, this);
        // Enter edits the first match. It must not press the default button of the dialog.
        m_FilterBox->Bind(wxEVT_CHAR_HOOK, [this](wxKeyEvent& event) {
            event.Skip(!IsEnter(event));
            if (IsEnter(event))
                EditFirst();
        });
    }
}

PropertyGrid::~PropertyGrid() = default;

void PropertyGrid::BuildFilterRow()
{
    OptionsFile& options = PlonixApp::GetOptions();
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(new wxpStaticText(GetParent(), wxID_ANY, _("Filter:")),
             wxSizerFlags().CentreVertical().Border(wxLEFT | wxRIGHT));
    m_FilterBox = new wxpTextCtrl(GetParent(), wxID_ANY,
                                  ToWx(options.GetValue(m_OptionsSection, o_Filter, String())),
                                  wxDefaultPosition, wxDefaultSize, wxTE_RICH);
    m_FilterBox->EmptyWithEscape();
    m_FilterBox->SetToolTip(_("Type a parameter name or value to filter the list below and find "
                              "what you are looking for"));
    m_FilterBox->MoveBeforeInTabOrder(this);
    row->Add(m_FilterBox, wxSizerFlags(1).CentreVertical());
    m_Layout = new wxBoxSizer(wxVERTICAL);
    m_Layout->Add(row, wxSizerFlags().Expand().Border());

    const auto refill = [this](wxCommandEvent&) { Refill(); };
    m_FilterBox->Bind(wxEVT_TEXT, refill);
    if (m_GridStyle & k_OutputDisplay) {
        // In a row of their own, because the info pane can be narrow.
        auto* const switches = new wxBoxSizer(wxHORIZONTAL);
        const auto add = [&](const wxString& label, const char* option) {
            auto* const box = new wxpCheckBox(GetParent(), wxID_ANY, label);
            box->SetValue(options.GetValue(m_OptionsSection, option, false));
            box->Bind(wxEVT_CHECKBOX, refill);
            switches->Add(box, wxSizerFlags().Border(wxLEFT));
            return box;
        };
        m_AdvancedBox = add(_("Advanced"), o_ShowAdvanced);
        m_RawBox = add(_("Raw"), o_ShowRaw);
        m_Layout->Add(switches, wxSizerFlags().Border(wxBOTTOM));
    }
    m_Layout->Add(this, wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT | wxBOTTOM));
}

// Rows

void PropertyGrid::FillParameters(const std::shared_ptr<const Product>& product, unsigned flags)
{
    if (!product)
        return;

    while (HaveSavedExpandState())
        PopExpandState(/*redraw=*/false);
    m_FillFlags = flags;
    const int required = static_cast<int>(flags & ~k_NoAdvanced);
    const bool readOnly = m_GridStyle & k_OutputDisplay;
    const bool withoutCommands =
        (required & Parameter::Advanced) && !(required & Parameter::Command);
    for (size_t i = 0; i < product->GetParamCount(); i++) {
        const std::shared_ptr<const Parameter> parameter = product->GetParam(i);
        const bool hidden =
            readOnly ? parameter->HasNoOutputDisplay() : parameter->HasNoInputDisplay();
        if (!hidden && (readOnly || parameter->GetType() != Parameter::Parameters)
            && !((flags & k_NoAdvanced) && parameter->IsAdvanced())
            && !(withoutCommands && parameter->IsCommand())
            && (parameter->GetFlags() & required) == required)
            m_Rows.push_back({.param = parameter, .value = {}, .display = {}});
    }
    DoRefill();
}

void PropertyGrid::FillParameters(const std::shared_ptr<const Parameter>& group, unsigned flags)
{
    while (HaveSavedExpandState())
        PopExpandState(/*redraw=*/false);
    m_FillFlags = flags;
    for (size_t i = 0; i < group->GetSubParamCount(); i++) {
        const std::shared_ptr<const Parameter> parameter = group->GetSubParam(i);
        if (parameter && (parameter->GetFlags() == 0 || (parameter->GetFlags() & flags)))
            m_Rows.push_back({.param = parameter, .value = {}, .display = {}});
    }
    FromMap({});
    DoRefill();
}

void PropertyGrid::RemoveAllRows()
{
    m_CellEditor.End(CellEditor::Result::Cancel);
    Clear();
    m_Rows.clear();
    m_Drawn = nullptr;
}

void PropertyGrid::Refill()
{
    const bool filtering = !m_FilterBox->IsEmpty();
    m_CellEditor.End(CellEditor::Result::Cancel);
    if (filtering && !HaveSavedExpandState())
        PushExpandState();
    DoRefill();
    if (!filtering && HaveSavedExpandState())
        PopExpandState(/*redraw=*/true);
}

void PropertyGrid::DoRefill()
{
    const String filter = FromWx(m_FilterBox->GetValue());
    const vector<String> words = filter.Empty() ? vector<String>() : StringToStrings(filter);
    const bool advanced = !m_AdvancedBox || m_AdvancedBox->GetValue();
    {
        OptionsFile& options = PlonixApp::GetOptions();
        const OptionsFile::PauseAutoWrite pause(options);
        options.SetValue(m_OptionsSection, o_Filter, filter);
        if (m_AdvancedBox) {
            options.SetValue(m_OptionsSection, o_ShowAdvanced, advanced);
            options.SetValue(m_OptionsSection, o_ShowRaw, ShowsRaw());
        }
    }

    const wxWindowUpdateLocker freeze(this);
    const int position = GetScrollPos(wxVERTICAL);
    Clear();
    m_EditedLine = -1;
    m_AlwaysInsert = !words.empty();
    m_Group = nullptr;
    m_NameWidth = 0;
    std::optional<size_t> heading;
    for (size_t i = 0; i < m_Rows.size(); i++) {
        if (!IsShown(m_Rows[i], words, advanced))
            continue;
        // A heading appears only with the first row below it.
        if (m_Rows[i].param->GetType() == Parameter::Separator) {
            heading = i;
            continue;
        }
        if (heading)
            AppendRow(*std::exchange(heading, std::nullopt));
        AppendRow(i);
    }
    SetScrollPos(wxVERTICAL, position, /*refresh=*/false);
    UpdateColumns(/*redraw=*/false);
    Redraw();
}

bool PropertyGrid::IsShown(const Row& row, const vector<String>& words, bool advanced) const
{
    if ((!advanced && row.param->IsAdvanced()) || IsRestricted(row.param->GetRestriction()))
        return false;
    return IsGroup(*row.param)
        || ListItemPassesFilter(
               {row.param->GetName(), row.param->GetNiceName(), GetVisibleValue(row)}, words);
}

/// The key of a tree item is the index of its row.
void PropertyGrid::AppendRow(size_t index)
{
    const Row& row = m_Rows[index];
    const auto text = [this](const wxDBTreeListCtrl&, const wxDBTreeListItem& item, int column) {
        const size_t shown = item.GetKey().Uint();
        return shown < m_Rows.size() ? GetCellText(m_Rows[shown], column) : String();
    };
    const bool isGroup = IsGroup(*row.param);
    wxDBTreeListItem* const item = AppendItem(
        wxDBTreeListItem(std::to_string(index), text, /*color=*/{}, isGroup ? nullptr : m_Group));
    if (isGroup)
        m_Group = item;

    m_NameWidth = std::max(m_NameWidth, GetNameWidth(*row.param));
}

int PropertyGrid::GetNameWidth(const Parameter& parameter) const
{
    const bool isGroup = IsGroup(parameter);
    const wxFont font = isGroup ? HeadingFont(GetFont()) : GetFont();
    int width = 0;
    GetTextExtent(ToWx(parameter.GetNiceName()), &width, nullptr, nullptr, nullptr, &font);
    return width + IndentMargin() + (isGroup ? GetRowHeight() : 5) + 10;
}

bool PropertyGrid::ShowsRaw() const
{
    return m_RawBox && m_RawBox->GetValue();
}

String PropertyGrid::GetCellText(const Row& row, int column) const
{
    if (column != k_ValueColumn)
        return ShowsRaw() ? row.param->GetName() : row.param->GetNiceName();
    return row.raw || row.display.Empty() || ShowsRaw() ? GetVisibleValue(row) : row.display;
}

PropertyGrid::Row* PropertyGrid::FindRow(const String& name)
{
    const auto found = std::ranges::find_if(
        m_Rows, [&name](const Row& row) { return row.param->GetName() %= name; });
    return found == m_Rows.end() ? nullptr : &*found;
}

PropertyGrid::Row* PropertyGrid::RowOnLine(int line)
{
    const wxDBTreeListItem* const item = ItemAtRow(line);
    const size_t index = item ? item->GetKey().Uint() : m_Rows.size();
    return index < m_Rows.size() ? &m_Rows[index] : nullptr;
}

// Values

bool PropertyGrid::AllowDefault(const Row& row) const
{
    const bool ofJob =
        (m_FillFlags & Parameter::JobParameter) && !(m_FillFlags & Parameter::Option);
    return !ofJob || !row.param->HasNoParamDefault();
}

void PropertyGrid::SetValue(Row& row, const String& value) const
{
    row.value = value.Empty() && AllowDefault(row) ? row.param->GetDefault() : value;
    Finalize(row);
}

void PropertyGrid::Finalize(Row& row) const
{
    const PropertyDisplay display =
        GetPropertyDisplay(*row.param, row.value, m_GridStyle & k_OutputDisplay);
    row.display = display.text;
    row.raw = display.withValue;
}

void PropertyGrid::Commit()
{
    m_CellEditor.End(CellEditor::Result::Commit);
}

void PropertyGrid::FromJob(const Job& job)
{
    m_CellEditor.End(CellEditor::Result::Cancel);
    const Job::RawValuesScope storedValues;
    for (Row& row : m_Rows) {
        // The job answers with the default if it has no value.
        const String value = job.GetParameterString(row.param->GetName());
        SetValue(row, value == row.param->GetDefault() ? String() : value);
        if (row.param->GetName() %= p_Status)
            row.display = job.StatusAsString(row.value.Int());
    }
    Redraw();
}

void PropertyGrid::FromEngine(const Engine& engine)
{
    m_CellEditor.End(CellEditor::Result::Cancel);
    for (Row& row : m_Rows)
        SetValue(row, row.param->Get(engine));
    Redraw();
}

void PropertyGrid::FromMap(const OptionMap& values)
{
    m_CellEditor.End(CellEditor::Result::Cancel);
    for (Row& row : m_Rows) {
        if (IsGroup(*row.param))
            continue;
        const auto found = values.find(row.param->GetName());
        const bool alternate = found == values.end() && row.param->GetType() == Parameter::Alternate
            && values.contains(row.param->GetAlternate());
        SetValue(row,
                 alternate                   ? row.param->GetAlternate()
                     : found == values.end() ? String()
                                             : found->second);
        row.checked = alternate || found != values.end();
    }
    Redraw();
}

void PropertyGrid::ToMap(OptionMap& values)
{
    Commit();
    AddStoredValues(values);
}

void PropertyGrid::AddStoredValues(OptionMap& values) const
{
    for (const Row& row : m_Rows) {
        const Parameter& parameter = *row.param;
        if (IsGroup(parameter))
            continue;
        if (!(m_GridStyle & k_CheckBoxes)) {
            values[parameter.GetName()] = row.value;
        } else if (!row.checked) {
            continue;
        } else if (parameter.GetType() == Parameter::Alternate) {
            values[row.value.Empty() ? parameter.GetName() : row.value] = String();
        } else if (parameter.GetType() == Parameter::None && row.value.Bool()) {
            values[parameter.GetName()] = String();
        } else if (!parameter.IsRequired() || !row.value.Empty()) {
            values[parameter.GetName()] = row.value;
        }
    }
}

void PropertyGrid::FromParametersString(const Parameter& group, const String& value)
{
    FromMap(group.SubParam_StringToMap(value));
    m_GroupValue = value;
    m_GroupOptions.clear();
    AddStoredValues(m_GroupOptions);
}

String PropertyGrid::ToParametersString(const Parameter& group)
{
    OptionMap options;
    AddStoredValues(options);
    const auto isRemoved = [&, all = options](const Parameter& option, const String& name) {
        const Row* const row = FindRow(option.GetName());
        return (row && !row->checked) || (m_GroupOptions.contains(name) && !all.contains(name));
    };
    std::erase_if(options, [this](const auto& option) {
        const auto before = m_GroupOptions.find(option.first);
        return before != m_GroupOptions.end() && before->second == option.second;
    });

    // A repeated option has the value that was typed last.
    String value = EditGroupValue(group, m_GroupValue,
                                  [&](const Parameter& option, const String& name,
                                      const String& old) -> std::optional<String> {
                                      if (isRemoved(option, name))
                                          return std::nullopt;
                                      const auto changed = options.extract(name);
                                      return changed ? changed.mapped() : old;
                                  });
    if (!options.empty())
        AppendSeparated(value, group.SubParam_GetSeparator(), group.SubParam_MapToString(options));
    return value;
}

bool PropertyGrid::SetParameter(const String& name, const String& value)
{
    Row* const row = FindRow(name);
    if (row && row->value != value) {
        SetValue(*row, value);
        if (m_Editor && row == RowOnLine(m_EditedLine))
            m_Editor->Follow(row->value);
        Redraw();
    }
    return row;
}

void PropertyGrid::AddMissing(vector<String>& names) const
{
    for (const Row& row : m_Rows) {
        const Parameter& parameter = *row.param;
        // An empty choice or switch stands for one of its values.
        if (parameter.IsRequired() && !IsGroup(parameter) && parameter.GetType() != Parameter::Bool
            && row.value.Empty() && row.display.Empty())
            names.push_back(parameter.GetNiceName());
    }
}

void PropertyGrid::ResetToDefault()
{
    m_CellEditor.End(CellEditor::Result::Cancel);
    for (Row& row : m_Rows)
        SetValue(row, String());
    Redraw();
}

bool PropertyGrid::IsAtDefault() const
{
    return std::ranges::all_of(m_Rows, [](const Row& row) {
        const Parameter& parameter = *row.param;
        if (parameter.IsAlwaysDefault() || IsGroup(parameter))
            return true;
        if (parameter.GetType() == Parameter::BoolOverride)
            return parameter.BoolOverride_FromString(row.value) == BoolOverride::UseOverride;
        // Every new job without a creator gets this one.
        if ((parameter.GetName() %= p_Creator) && row.value == GetCreator())
            return true;
        return row.value == (parameter.HasNoParamDefault() ? String() : parameter.GetDefault());
    });
}

void PropertyGrid::SendChangeEvent(const Row& row, bool isEmptied)
{
    PropertyChangedEvent event(row.param->GetName(), row.value, isEmptied);
    event.SetEventObject(this);
    HandleWindowEvent(event);
}

// Drawing

void PropertyGrid::UpdateColumns(bool redraw)
{
    const int width = GetBody()->GetClientSize().x;
    const bool unlimited = std::ranges::all_of(
        m_Rows, [](const Row& row) { return row.param->GetType() == Parameter::None; });
    int names = m_NameWidth + (m_GridStyle & k_CheckBoxes ? 2 * GetRowHeight() : 0);
    if (!unlimited)
        names = std::min(names, width / 2);
    SetColumnWidth(0, names, /*redraw=*/false);
    SetColumnWidth(k_ValueColumn, std::max(width - names, 0), redraw);
}

void PropertyGrid::PrepareToDraw(int line)
{
    m_Drawn = RowOnLine(line);
}

void PropertyGrid::PrepareColors(int line, int, int, wxColour& text, wxColour& back)
{
    text = wxpGetColor(ColorName::Text);
    back = wxpGetColor(ColorName::WindowBGLighter);
    if (m_Drawn && IsRowSelected(line))
        back = Blend(back, wxpGetColor(ColorName::Selected), 0.35);
}

void PropertyGrid::DrawCell(wxDC& dc, int line, int column, wxRect rect, bool hot)
{
    if (!m_Drawn)
        return;

    const int padding = GetCellPadding();
    rect.y += padding / 2;
    rect.width -= padding;
    rect.height -= padding;
    const Parameter& parameter = *m_Drawn->param;
    const wxDCFontChanger font(dc, dc.GetFont());
    const wxDCTextColourChanger color(dc, dc.GetTextForeground());

    if (parameter.GetType() == Parameter::Separator)
        return DrawHeading(dc, line, column, rect, hot);
    if (column == k_ValueColumn) {
        const wxColour back =
            wxpGetColor(IsRowSelected(line) ? ColorName::WindowBGDarker : ColorName::WindowBG);
        if (!ShowsRaw() && !(m_GridStyle & k_OutputDisplay)
            && DrawPropertyValue(*this, dc, rect, parameter, m_Drawn->value, ToWx(m_Drawn->display),
                                 m_GridStyle & k_NoOverride, back))
            return;
        const wxDCPenChanger pen(dc, *wxTRANSPARENT_PEN);
        const wxDCBrushChanger brush(dc, back);
        dc.DrawRectangle(rect);
    } else if (m_GridStyle & k_CheckBoxes) {
        const int side = rect.height;
        const wxRect box = wxRect(rect.x + side, rect.y, side, side).Deflate(padding / 2);
        wxRendererNative::Get().DrawCheckBox(this, dc, box,
                                             m_Drawn->checked ? int(wxCONTROL_CHECKED) : 0);
        rect.x += 2 * side;
        rect.width -= 2 * side;
        if (!m_Drawn->checked) {
            dc.SetTextForeground(
                Blend(wxpGetColor(ColorName::Text), wxpGetColor(ColorName::WindowBG), 0.4));
        }
    } else if (!(m_GridStyle & k_OutputDisplay) && parameter.IsRequired()) {
        dc.SetFont(dc.GetFont().Bold());
    }
    wxDBTreeListCtrl::DrawCell(dc, line, column, rect, hot);
}

/// A heading that is wider than the column of the names continues in that of the values.
void PropertyGrid::DrawHeading(wxDC& dc, int line, int column, const wxRect& rect, bool hot)
{
    wxRect heading(GetCellRect(line, 0).x, rect.y, 0, rect.height);
    heading.width = std::max(GetColumnWidth(0) - GetCellPadding(), GetNameWidth(*m_Drawn->param));
    if (column == k_ValueColumn) {
        const int y = rect.y + 3 * rect.height / 5;
        const wxDCPenChanger pen(dc, ThinPen(wxpGetColor(ColorName::TextGrey)));
        dc.DrawLine(std::max(rect.x, heading.GetRight()), y, rect.GetRight(), y);
    }
    dc.SetFont(HeadingFont(dc.GetFont()));
    dc.SetTextForeground(wxpGetColor(ColorName::TextGrey));
    wxDBTreeListCtrl::DrawCell(dc, line, 0, heading, hot);
}

String PropertyGrid::GetCellToolTip(int line, int column) const
{
    const Row* const row = RowOnLine(line);
    if (!row)
        return {};
    const bool required = row->param->IsRequired() && !(m_GridStyle & k_OutputDisplay);
    if (column == k_ValueColumn)
        return (required ? "(required)\n" : "") + row->param->GetHelp();
    return row->param->GetName() + (required ? "\n(required)" : "");
}

void PropertyGrid::ShowContextMenu(int line, const wxPoint& position)
{
    enum { k_Name = 1, k_NiceName, k_Value, k_RawValue };
    const Row* const found = RowOnLine(line);
    if (!found)
        return;

    const Row row = *found; // the rows can change while the menu is open
    wxMenu menu;
    menu.Append(wxID_ANY, wxControl::EscapeMnemonics(ToWx(row.param->GetNiceName())))
        ->Enable(false);
    menu.AppendSeparator();
    menu.Append(k_Name, _("Copy Name"));
    menu.Append(k_NiceName, _("Copy Nice Name"));
    menu.AppendSeparator();
    menu.Append(k_Value, _("Copy Value"));
    menu.Append(k_RawValue, _("Copy Raw Value"));

    // Secrets never reach the clipboard.
    const String value = GetVisibleValue(row);
    switch (GetBody()->GetPopupMenuSelectionFromUser(menu, position)) {
    case k_Name: wxCopyTextToClipboard(ToWx(row.param->GetName())); break;
    case k_NiceName: wxCopyTextToClipboard(ToWx(row.param->GetNiceName())); break;
    case k_Value: wxCopyTextToClipboard(ToWx(row.display.Empty() ? value : row.display)); break;
    case k_RawValue: wxCopyTextToClipboard(ToWx(value)); break;
    default: break;
    }
}

// Editing

void PropertyGrid::OnSelected(wxListEvent& event)
{
    event.Skip();
    const bool pressed = GetBody()->HasCapture(); // see OnCellPressed
    if (!pressed && event.GetColumn() == k_ValueColumn)
        OpenEditor(event.GetIndex());
}

/// Also called for a row that is selected already, for example because its box was just ticked.
void PropertyGrid::OnCellPressed(int row, int column, int x, int y,
                                 const wxKeyboardState& modifiers)
{
    wxDBTreeListCtrl::OnCellPressed(row, column, x, y, modifiers);
    if (m_GridStyle & k_OutputDisplay)
        return;
    if ((m_GridStyle & k_CheckBoxes) && column == 0 && x > GetRowHeight() && x < 2 * GetRowHeight())
        ToggleCheckBox(row);
    if (column != k_ValueColumn)
        return;
    OpenEditor(row); // at once, because the next key already belongs to it
    if (m_Editor && m_EditedLine == row)
        m_Editor->Press(x);
}

void PropertyGrid::ToggleCheckBox(int line)
{
    Commit();
    Row* const row = RowOnLine(line);
    if (!row || IsGroup(*row->param))
        return;
    row->checked = !row->checked;
    if (row->checked)
        SetValue(*row, GetShownValue(*row)); // an empty value would not be passed on
    SendChangeEvent(*row, /*isEmptied=*/false);
    RedrawItem(line);
}

void PropertyGrid::OpenEditor(int line)
{
    Row* const row = RowOnLine(line);
    if (!row || (m_Editor && line == m_EditedLine)
        || ((m_GridStyle & k_CheckBoxes) && !row->checked))
        return;

    Commit();
    const PropertyEditorOptions options{
        .section = m_OptionsSection,
        .plainOverride = (m_GridStyle & k_NoOverride) != 0,
        .commit =
            [this] {
                // After the list of a choice has closed, no window has the focus.
                GetBody()->SetFocus();
                Commit();
            },
        .enter = [this](const String& value) { Enter(*RowOnLine(m_EditedLine), value); }};
    m_EditedLine = line;
    m_Editor = PropertyEditor::Create(GetBody(), row->param, row->value,
                                      GetCellRect(line, k_ValueColumn).width, options);
    if (!m_Editor)
        return;
    Overlay(m_Editor, line, k_ValueColumn);
    const auto next = [this, line](int direction) { EditNext(line, direction); };
    m_CellEditor.Begin(*m_Editor,
                       {.end = [this](CellEditor::Result result) { EndEdit(result); },
                        .next = next,
                        .nextRow = next});
}

void PropertyGrid::EndEdit(CellEditor::Result result)
{
    PropertyEditor* const editor = std::exchange(m_Editor, nullptr);
    Row* const row = RowOnLine(m_EditedLine);
    const bool changed = result == CellEditor::Result::Commit && row && editor->HasChanged();
    const String value = changed ? editor->GetValue() : String();
    Overlay(nullptr);
    DeselectAll();
    if (changed)
        Enter(*row, value);
}

void PropertyGrid::Enter(Row& row, const String& value)
{
    SetValue(row, value);
    Redraw();
    SendChangeEvent(row, value.Empty());
}

/// Opens the editor of the next row that has one. Leaves the grid after the last.
void PropertyGrid::EditNext(int line, int direction)
{
    for (line += direction; line >= 0 && line < GetItemCount(); line += direction) {
        const Row* const row = RowOnLine(line);
        if (!IsGroup(*row->param) && (!(m_GridStyle & k_CheckBoxes) || row->checked))
            return Select(line, k_ValueColumn);
    }
    Navigate(direction > 0 ? wxNavigationKeyEvent::IsForward : wxNavigationKeyEvent::IsBackward);
}

void PropertyGrid::EditFirst()
{
    EditNext(-1, 1);
}

/// When Tab moves the focus into the grid, the user can type or tick at once.
void PropertyGrid::OnFocus(wxFocusEvent& event)
{
    event.Skip();
    wxWindow* const from = event.GetWindow();
    if (!from || IsDescendant(from) || wxGetTopLevelParent(from) != wxGetTopLevelParent(this)
        || GetBody()->HasCapture())
        return;
    if (m_GridStyle & k_CheckBoxes)
        CallAfter([this] { Select(0); });
    else if (wxGetKeyState(WXK_SHIFT))
        CallAfter([this] { EditNext(GetItemCount(), -1); });
    else
        CallAfter([this] { EditFirst(); });
}

/// Tab continues with the next row, also after Enter has closed an editor. Space ticks or edits the
/// row that was selected with the arrow keys.
void PropertyGrid::OnKeyDown(wxKeyEvent& event)
{
    const vector<int> selected = GetSelection();
    const int line = selected.empty() ? m_EditedLine : selected[0];
    if (event.GetKeyCode() == WXK_TAB)
        EditNext(line, event.ShiftDown() ? -1 : 1);
    else if (event.GetKeyCode() != WXK_SPACE || selected.empty())
        event.Skip();
    else if (m_GridStyle & k_CheckBoxes)
        ToggleCheckBox(line);
    else
        OpenEditor(line);
}

/// Enter edits the selected row, or expands its group. Only without one does it press the default
/// button of the dialog.
void PropertyGrid::OnEnter(wxKeyEvent& event)
{
    const vector<int> selected = GetSelection();
    if (!IsEnter(event) || m_Editor || selected.empty())
        return event.Skip();
    const Row* const row = RowOnLine(selected[0]);
    if (row && IsGroup(*row->param))
        Activate(selected[0]);
    else
        OpenEditor(selected[0]);
}

}
