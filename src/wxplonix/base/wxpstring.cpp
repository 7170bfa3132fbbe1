#include <wx/wxpstring.h>

#include <algorithm>

#include <glib.h>
#include <wx/strconv.h>

namespace plonix {
namespace {

/// Changing the case of other letters takes much longer.
bool IsASCII(std::string_view text)
{
    return std::ranges::none_of(text, [](char c) { return c & 0x80; });
}

}

wxString ToWx(std::string_view text)
{
    const wxString decoded = wxString::FromUTF8(text.data(), text.size());
    if (decoded.empty() && !text.empty())
        return wxString(text.data(), wxConvISO8859_1, text.size());
    return decoded;
}

String FromWx(const wxString& text)
{
    const wxScopedCharBuffer encoded = text.utf8_str();
    return String(encoded.data(), encoded.length());
}

String ToLower(const String& text)
{
    if (IsASCII(text))
        return text.to_lower();
    // The toolkit follows the desktop's language: in Turkish, "I" does not belong to "i".
    wxString lower = ToWx(text);
    for (wxUniCharRef letter : lower)
        letter = g_unichar_tolower(g_unichar_toupper(letter));
    return FromWx(lower);
}

bool ContainsNoCase(const String& text, std::string_view word)
{
    return IsASCII(word) ? text.Contains(word, /*exact=*/false)
                         : ToLower(text).Contains(ToLower(word));
}

}
