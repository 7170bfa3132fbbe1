#pragma once

#include <vector>

#include <plonix/parameter.h>

class wxColour;
class wxDC;
class wxRect;
class wxString;
class wxWindow;

namespace plonix {

/// How the value of a parameter is shown: what the user reads instead of the stored string.
struct PropertyDisplay {
    String text; ///< Empty if the value itself is shown.
    bool withValue = false; ///< The value is shown beside the text.
};

/// `readOnly` is true in grids that only show values.
PropertyDisplay GetPropertyDisplay(const Parameter& parameter, const String& value, bool readOnly);

/// Parameters whose value is the ID of a pool, or one of a few statuses
bool IsPoolParameter(const Parameter& parameter);
bool IsStatusParameter(const Parameter& parameter);

/// Headings, which have no value.
bool IsGroup(const Parameter& parameter);

/// The places of the labels and boxes of a parameter with several fields.
struct MultiLayout {
    MultiLayout(const wxWindow& window, const vector<String>& fields, int width, int padding);

    static constexpr int k_Gap = 5;
    std::vector<int> labels; // their widths
    int box;
};

/// Draws a value the way its editor looks. Returns false if the caller has to draw the value as text,
/// in what is left of `cell`.
bool DrawPropertyValue(wxWindow& window, wxDC& dc, wxRect& cell, const Parameter& parameter,
                       const String& value, const wxString& display, bool plainOverride,
                       const wxColour& background);

}
