#pragma once

#include <zelk/outstream.h>

namespace plonix {
using namespace zelk;

/// A line on the console that is overwritten in place. Not thread-safe.
class StatusLine {
public:
    explicit StatusLine(OutStream& console) : m_Console(console) {}

    /// Writes only if the text has changed. Ignores write errors.
    void Show(const String& text);

private:
    OutStream& m_Console;
    String m_Text;
    int m_Width = 0; // of what is on the console
};

}
