#pragma once

#include <clocale>

namespace zelk {

/// The "C" locale, for formatting and parsing that must not depend on the user's locale.
inline locale_t CLocale()
{
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

/// Switches this thread to the "C" locale until the end of the scope.
class CLocaleScope {
public:
    [[nodiscard]] CLocaleScope() : m_Before(uselocale(CLocale())) {}
    ~CLocaleScope() { uselocale(m_Before); }
    CLocaleScope(const CLocaleScope&) = delete;
    CLocaleScope& operator=(const CLocaleScope&) = delete;

private:
    const locale_t m_Before;
};

}
