#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Replaces each byte that is not part of a UTF-8 character. Files of old versions can hold Latin-1, in
/// which such a byte is the number of the character.
String ReplaceLatin1(const String& text, String (*replacement)(unsigned char character));

/// Converts these bytes to UTF-8. Those that are no characters of Latin-1 are read as Windows-1252.
String ConvertLatin1(const String& text);

}
