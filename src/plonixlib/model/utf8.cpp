#include <plonix/utf8.h>

#include <iterator>

#include <boost/locale/utf.hpp>

namespace plonix {
namespace {

String Encode(unsigned char character)
{
    constexpr char16_t k_Windows1252[] =
        u"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ"; // from 0x80 to 0x9F

    std::string encoded;
    boost::locale::utf::utf_traits<char>::encode(character < 0xA0 ? k_Windows1252[character - 0x80]
                                                                  : character,
                                                 std::back_inserter(encoded));
    return encoded;
}

}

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

String ConvertLatin1(const String& text)
{
    return ReplaceLatin1(text, Encode);
}

}
