#include <locale>

#include <boost/iterator/function_output_iterator.hpp>
#include <boost/regex.hpp>

#include <zelk/calltrace.h>
#include <zelk/exception.h>

namespace zelk {
namespace {

boost::regex CompileRegex(const std::string& pattern)
{
    boost::regex regex;
    regex.imbue(std::locale::classic());
    regex.assign(pattern);
    return regex;
}

/// Boost throws if a pattern is malformed or if matching exceeds its complexity limit.
[[noreturn]] void ThrowRegexFailed(const String& method, const String& pattern,
                                   const std::exception& e)
{
    Exception::Throw("String", method, Err::BadArgument,
                     "Unable to use the regular expression " + pattern + ": " + e.what());
}

}

bool String::RegexMatch(const String& pattern) const
{
    _CallEntry here;

    try {
        return boost::regex_match(m_Text, CompileRegex(pattern));
    } catch (const std::runtime_error& e) {
        ThrowRegexFailed("RegexMatch", pattern, e);
    }
}

void String::RegexReplace(const String& pattern, const String& format, size_t maxLength)
{
    _CallEntry here;

    std::string result;
    const auto append = [&](char c) {
        if (result.size() == maxLength)
            throw std::runtime_error("the result is too long");
        result += c;
    };
    try {
        boost::regex_replace(boost::make_function_output_iterator(std::ref(append)),
                             m_Text.cbegin(), m_Text.cend(), CompileRegex(pattern), format.m_Text);
        m_Text = std::move(result);
    } catch (const std::runtime_error& e) {
        ThrowRegexFailed("RegexReplace", pattern, e);
    }
}

}
