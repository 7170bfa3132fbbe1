#include <wx/wxpstring.h>

#include <wx/strconv.h>

namespace plonix {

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

}
