#include "properties/propertydisplay.h"

#include <algorithm>

#include <wx/dc.h>
#include <wx/renderer.h>
#include <wx/window.h>

#include <plonix/enginenames.h>
#include <plonix/jobnames.h>
#include <plonix/mergenames.h>
#include <wx/wxpstring.h>
#include <zelk/time.h>

#include "farm/pools.h"

namespace plonix {
namespace {

constexpr int k_TextMargin = 4;

bool IsNegative(const Parameter& parameter, const String& value)
{
    switch (parameter.GetType()) {
    case Parameter::Int: return value.Int64() < 0;
    case Parameter::Float: return value.Float64() < 0;
    default: return false;
    }
}

/// Numbers can have names for some of their values, and one for all others. A missing one that has
/// no name is 0.
PropertyDisplay DisplayNumber(const Parameter& parameter, const String& value, bool readOnly)
{
    const OptionMap names = parameter.Number_GetSpecial();
    if (names.empty())
        return {};
    auto found = names.find(value);
    if (found == names.end() && value.Empty())
        found = names.find("0");
    if (found != names.end())
        return {.text = found->second, .withValue = !readOnly};

    const String label = IsNegative(parameter, value) ? parameter.Number_GetNegativeCustom()
                                                      : parameter.Number_GetCustom();
    return {.text = readOnly ? label + ' ' + value : label, .withValue = !readOnly};
}

/// The first choice stands for a missing value, but a missing status is 0. Nobody can choose that
/// images are being merged.
String GetStatusName(const Parameter& parameter, const String& value)
{
    return value.Int() == RepeatMerge::k_Merging
        ? "Merging"
        : parameter.GetDisplay(value.Empty() ? String("0") : value);
}

void DrawLabel(wxDC& dc, const wxString& text, const wxRect& box)
{
    const wxDCClipper clip(dc, box);
    dc.DrawText(text, box.x + k_TextMargin, box.y + (box.height - dc.GetCharHeight()) / 2);
}

void DrawChoice(wxWindow& window, wxDC& dc, const wxRect& box, const wxString& text)
{
    wxRendererNative::Get().DrawChoice(&window, dc, box, 0);
    DrawLabel(dc, text, box);
}

void DrawCheckMark(wxWindow& window, wxDC& dc, const wxRect& cell, bool checked)
{
    const int side = cell.height - 8;
    wxRendererNative::Get().DrawCheckBox(&window, dc, wxRect(cell.x + 2, cell.y + 4, side, side),
                                         checked ? int(wxCONTROL_CHECKED) : 0);
}

void DrawFields(wxWindow& window, wxDC& dc, const wxRect& cell, const Parameter& parameter,
                const String& value, const wxColour& background)
{
    const vector<String> fields = parameter.Multi_GetFields();
    const vector<String> values = parameter.Multi_Disassemble(value);
    const MultiLayout layout(window, fields, cell.width, k_TextMargin);
    wxRect place = cell;
    for (size_t i = 0; i < fields.size(); i++) {
        place.width = layout.labels[i];
        dc.DrawLabel(ToWx(fields[i]), place, wxALIGN_RIGHT | wxALIGN_CENTRE_VERTICAL);
        place.x += layout.labels[i] + MultiLayout::k_Gap;
        place.width = layout.box;
        const wxDCPenChanger pen(dc, *wxTRANSPARENT_PEN);
        const wxDCBrushChanger brush(dc, background);
        dc.DrawRectangle(place);
        DrawLabel(dc, ToWx(values[i]), place);
        place.x += layout.box + MultiLayout::k_Gap;
    }
}

}

bool IsPoolParameter(const Parameter& parameter)
{
    return parameter.GetName() %= p_Pool;
}

bool IsStatusParameter(const Parameter& parameter)
{
    return parameter.GetName() %= p_Status;
}

bool IsGroup(const Parameter& parameter)
{
    return parameter.GetType() == Parameter::Separator || parameter.GetType() == Parameter::Info;
}

PropertyDisplay GetPropertyDisplay(const Parameter& parameter, const String& value, bool readOnly)
{
    switch (parameter.GetType()) {
    case Parameter::Int:
    case Parameter::Uint:
    case Parameter::Float: return DisplayNumber(parameter, value, readOnly);
    case Parameter::Choice:
        return {.text = IsStatusParameter(parameter) ? GetStatusName(parameter, value)
                                                     : parameter.GetDisplay(value)};
    case Parameter::Time: return {.text = Time(value.Int64()).Format(parameter.Time_Format())};
    case Parameter::BoolOverride:
        return {.text = parameter.BoolOverride_ToString(parameter.BoolOverride_FromString(value))};
    default: break;
    }
    if (IsPoolParameter(parameter))
        return {.text = GetPoolName(UID(value, /*throwOnError=*/false))};
    return {};
}

MultiLayout::MultiLayout(const wxWindow& window, const vector<String>& fields, int width,
                         int padding)
{
    constexpr int k_SmallestBox = 20;
    int rest = width;
    for (const String& field : fields) {
        labels.push_back(window.GetTextExtent(ToWx(field)).x + padding);
        rest -= labels.back() + 2 * k_Gap;
    }
    box = std::max(fields.empty() ? 0 : rest / static_cast<int>(fields.size()), k_SmallestBox);
}

bool DrawPropertyValue(wxWindow& window, wxDC& dc, wxRect& cell, const Parameter& parameter,
                       const String& value, const wxString& display, bool plainOverride,
                       const wxColour& background)
{
    if (IsPoolParameter(parameter)) {
        DrawChoice(window, dc, cell, display);
        return true;
    }
    switch (parameter.GetType()) {
    case Parameter::None: return true;
    case Parameter::Int:
    case Parameter::Uint:
    case Parameter::Float:
        if (!display.empty()) { // the name of the number in the left half
            const int half = cell.width / 2;
            DrawChoice(window, dc, wxRect(cell.x, cell.y, half, cell.height), display);
            cell.x += half;
            cell.width -= half;
        }
        return false;
    case Parameter::Multi: DrawFields(window, dc, cell, parameter, value, background); return true;
    case Parameter::Choice: DrawChoice(window, dc, cell, display); return true;
    case Parameter::BoolOverride:
        if (!plainOverride) {
            DrawChoice(window, dc, cell, display);
            return true;
        }
        [[fallthrough]];
    case Parameter::Bool:
        DrawCheckMark(window, dc, cell, parameter.Bool_IsTrue(value));
        return true;
    default: return false;
    }
}

}
