#include "system/systemfile.h"

#include <fcntl.h>
#include <unistd.h>

#include <zelk/autohandle.h>

namespace zelk {

String ReadSystemFile(const char* path)
{
    const _AutoHandle file(open(path, O_RDONLY | O_CLOEXEC));
    String text;
    char buffer[4096];
    ssize_t count;
    while (file && (count = read(file.Get(), buffer, sizeof buffer)) > 0)
        text += std::string_view(buffer, count);
    return text;
}

String FindSystemField(const String& text, const String& name)
{
    // The leading newline lets the first line match like any other.
    const int line = ('\n' + text).Find('\n' + name);
    return line < 0 ? String() : text.Mid(line + name.Length()).LeftFirst("\n").Trim();
}

}
