#include "statusline.h"

#include <utility>

namespace plonix {

void StatusLine::Show(const String& text)
{
    if (text == m_Text)
        return;
    m_Text = text;

    const int width = std::exchange(m_Width, 0);
    const std::string back(width, '\b');
    try {
        m_Console.Put(String(back + std::string(width, ' ') + back) + text);
        m_Width = text.Length();
    } catch (const Exception&) {
        // The worker does not need its console.
    }
}

}
