#pragma once

#include <zelk/path.h>
#include <zelk/time.h>
#include <zelk/uid.h>

#include <ostream>

// Printers for Zelk types in test failure messages.
namespace zelk {

inline std::ostream& operator<<(std::ostream& out, const String& text)
{
    return out << text.c_str();
}

inline std::ostream& operator<<(std::ostream& out, const UID& id)
{
    return out << id.ToString();
}

inline std::ostream& operator<<(std::ostream& out, const Time& time)
{
    return out << time.Format(k_DefaultDateTime, false, false) << " (" << time.TotalMilliseconds()
               << " ms)";
}

// Without these, GoogleTest prints strings as containers of characters.

inline void PrintTo(const String& text, std::ostream* out)
{
    *out << '"' << text << '"';
}

inline void PrintTo(const Path& path, std::ostream* out)
{
    *out << '"' << path << '"';
}

}
