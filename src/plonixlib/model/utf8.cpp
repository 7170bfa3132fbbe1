#include <plonix/utf8.h>

#include <boost/locale/utf.hpp>

namespace plonix {

String ReplaceLatin1(const String& text, String (*replacement)(unsigned char character))
{
    namespace utf = boost::locale::utf;

    String result;
    for (auto next = text.begin(); next != text.end();) {
        const auto start = next;
        if (utf::is_valid_codepoint(utf::utf_traits<char>::decode(next, text.end()))) {
            result.append(start, next);
        } else {
            result += replacement(*start);
            next = start + 1;
        }
    }
    return result;
}

}
