#pragma once

#include <zelk/path.h>
#include <zelk/time.h>
#include <zelk/uid.h>

#include <ostream>

// How tests show our values.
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

// Failed expectations would take these for lists of characters.

inline void PrintTo(const String& text, std::ostream* out)
{
    *out << '"' << text << '"';
}

inline void PrintTo(const Path& path, std::ostream* out)
{
    *out << '"' << path << '"';
}

}
