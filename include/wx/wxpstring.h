#pragma once

#include <string_view>

#include <wx/string.h>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Decodes UTF-8. Text that is not valid UTF-8 is read as Latin-1, so nothing is lost on the screen.
wxString ToWx(std::string_view text);
/// Encodes as UTF-8.
String FromWx(const wxString& text);

/// For comparisons. Unlike String::to_lower, converts all letters, alike on all desktops.
String ToLower(const String& text);
/// Unlike String::Contains, ignores the case of all letters.
bool ContainsNoCase(const String& text, std::string_view word);

}
