#pragma once

#include <functional>

#include <plonix/stringhelpers.h>

class wxSizer;
class wxString;
class wxWindow;

namespace plonix {

/// Returns a row with a text box, whose words are passed to `changed` after each key stroke.
wxSizer* NewFilterRow(wxWindow* parent, const wxString& tooltip,
                      std::function<void(const vector<String>& words)> changed);

}
