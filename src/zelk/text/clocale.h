#pragma once

#include <clocale>

namespace zelk {

/// The "C" locale, for formatting and parsing that must not depend on the user's locale.
inline locale_t CLocale()
{
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

}
