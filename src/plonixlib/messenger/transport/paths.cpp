#include <plonix/paths.h>

#include <zelk/tokenizer.h>

namespace plonix {

void Paths::from_string(const String& text, char separator)
{
    for (String& item : StringTokenizer(text, separator).GetAll()) {
        if (!item.Trim().Empty())
            emplace_back(std::move(item));
    }
}

String Paths::to_string(char separator) const
{
    String text;
    for (const Path& path : *this) {
        if (&path != &front())
            text += separator;
        text += path.Enquote();
    }
    return text;
}

}
