#include <plonix/datetext.h>

#include <boost/regex.hpp>

namespace plonix {

std::optional<Time> (*ReadWrittenTime)(const String& text) = nullptr;

std::optional<Time> ReadDate(const String& text)
{
    static const boost::regex s_Form(
        R"((\d{4})([-/])(\d\d?)\2(\d\d?))"
        R"((?:[ tT]+([01]?\d|2[0-3]):([0-5]\d)(?::([0-5]\d)(?:\.(\d{3})\d*)?)?)?)");

    boost::smatch parts;
    if (!boost::regex_match(static_cast<const std::string&>(text), parts, s_Form))
        return {};

    const auto number = [&](int group) {
        return parts[group].matched ? std::stoi(parts[group]) : 0;
    };
    const int year = number(1), month = number(3), day = number(4);
    if (day < 1 || day > Time::DaysInMonth(year, month))
        return {};
    return Time(year, month, day, number(5), number(6), number(7), number(8)).ConvertToUTC();
}

}
