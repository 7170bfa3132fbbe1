#pragma once

#include <clocale>

namespace zelk {

/// The locale that every program begins with: our texts look the same whatever the user's is.
inline locale_t CLocale()
{
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

}
