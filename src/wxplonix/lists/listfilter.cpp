#include <wx/listfilter.h>

#include <wx/wxpstring.h>

namespace plonix {
namespace {

bool Satisfies(const String& text, std::string_view word)
{
    if (word.starts_with('-') || word.starts_with('!'))
        return !ContainsNoCase(text, word.substr(1));
    if (word.starts_with("\\-") || word.starts_with("\\!"))
        word.remove_prefix(1);
    return ContainsNoCase(text, word);
}

}

bool ListItemPassesFilter(const std::vector<String>& texts, const std::vector<String>& words)
{
    return words.empty() || std::ranges::any_of(texts, [&words](const String& text) {
               return std::ranges::all_of(
                   words, [&text](const String& word) { return Satisfies(text, word); });
           });
}

}
