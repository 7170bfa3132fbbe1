#include "dispatch/userlimits.h"

#include <optional>

#include <boost/regex.hpp>

#include <plonix/masteroptions.h>
#include <zelk/log.h>

namespace plonix {
namespace {

std::optional<boost::regex> CompileCreatorPattern(const String& pattern)
{
    try {
        boost::regex regex;
        regex.imbue(std::locale::classic());
        regex.assign(pattern.begin(), pattern.end());
        return regex;
    } catch (const std::runtime_error& e) {
        LogWarning("The pattern '" + pattern
                   + "' in UserLimits is malformed, and is compared as a plain name: " + e.what());
        return std::nullopt;
    }
}

}

struct UserLimits::Entry {
    String pattern;
    std::optional<boost::regex> regex;
    int limit;

    bool Matches(const String& creator) const
    {
        if (creator == pattern)
            return true;
        try {
            return regex && boost::regex_match(creator.begin(), creator.end(), *regex);
        } catch (const std::runtime_error&) {
            return false; // the match exceeded Boost's complexity limit
        }
    }
};

UserLimits::UserLimits() = default;
UserLimits::~UserLimits() = default;

void UserLimits::Update(const String& option)
{
    if (option == m_Option)
        return;

    map<String, int> limits; // patterns distinguish case
    for (const auto& [pattern, limit] : ParseUserLimits(option))
        limits[pattern] = limit;

    m_Option = option;
    m_Entries.clear();
    for (const auto& [pattern, limit] : limits) {
        if (limit != 0)
            m_Entries.push_back({pattern, CompileCreatorPattern(pattern), limit});
    }
}

vector<int> UserLimits::Of(const String& creator) const
{
    vector<int> limits;
    for (const Entry& entry : m_Entries) {
        if (entry.Matches(creator))
            limits.push_back(entry.limit);
    }
    return limits;
}

}
